#include "bank_writer/paths.h"

#include "bank_writer/bytes.h"

#include <algorithm>

namespace
{
// Stored instead of an index or a position that doesn't exist: the root has no parent, and some nodes have no text.
constexpr uint32_t kNoIndex = 0xFFFFFF;

// A path of the bank, and the number of its model.
struct PathEntry
{
    std::string path, lowerCasePath;
    uint32_t number;
};

// A node of the tree. All paths through a node begin with the same characters. The node's text is the part of these
// characters that its parents don't already contain.
struct Node
{
    size_t firstEntry, endEntry; // the paths through this node are the entries from firstEntry up to endEntry - 1
    size_t pathLength;           // number of characters from the start of the path to the end of this node's text
    uint32_t parent;
    std::string text;
    uint32_t firstChild = 0, childCount = 0; // in a leaf, `firstChild` is the index of the ID in entriesByNumber
};

std::string toLowerCase(std::string text)
{
    for (char &c : text)
        c = c >= 'A' && c <= 'Z' ? char(c + 32) : c;
    return text;
}

// Returns the bytes of a list of 24-bit numbers.
std::string packIndices(const std::vector<uint32_t> &values)
{
    std::string all = bytes(uint16_t(values.size()));
    for (uint32_t value : values)
        all += bytes(value).substr(0, 3);
    return all;
}
} // namespace

std::string pathTree(const Paths &paths)
{
    std::vector<PathEntry> entries;
    for (const auto &[path, number] : paths)
        entries.push_back({path, toLowerCase(path), number});
    std::vector<PathEntry> entriesByNumber = entries; // the file sorts IDs by their fields
    std::sort(entriesByNumber.begin(), entriesByNumber.end(),
              [](const PathEntry &a, const PathEntry &b) { return a.number < b.number; });
    std::sort(entries.begin(), entries.end(),
              [](const PathEntry &a, const PathEntry &b) { return a.lowerCasePath < b.lowerCasePath; });

    // Siblings are stored next to each other, and after their parents.
    std::vector<Node> nodes = {{0, entries.size(), 0, kNoIndex, ""}};
    // For each ID, in the order of entriesByNumber: the index of the leaf in which its path ends.
    std::vector<uint32_t> leavesById(entries.size());
    for (size_t nodeIndex = 0; nodeIndex < nodes.size(); ++nodeIndex)
    {
        const Node node = nodes[nodeIndex];
        // Each path ends in a leaf of its own. If the path is also the beginning of a longer path, its leaf has no
        // text.
        const bool isLeaf = node.endEntry - node.firstEntry == 1 &&
                            node.pathLength == entries[node.firstEntry].path.size() && nodeIndex > 0;
        if (isLeaf)
        {
            const auto hasSameNumber = [&](const PathEntry &entry)
            { return entry.number == entries[node.firstEntry].number; };
            nodes[nodeIndex].firstChild = uint32_t(
                std::find_if(entriesByNumber.begin(), entriesByNumber.end(), hasSameNumber) - entriesByNumber.begin());
            leavesById[nodes[nodeIndex].firstChild] = uint32_t(nodeIndex);
            continue;
        }
        nodes[nodeIndex].firstChild = uint32_t(nodes.size());
        for (size_t groupStart = node.firstEntry; groupStart < node.endEntry;)
        {
            const std::string &path = entries[groupStart].lowerCasePath;
            size_t groupEnd = groupStart + 1, commonLength = path.size();
            // Paths with the same next character share a child node. The child's text ends where these paths differ.
            const auto nextCharacter = [&](size_t entry)
            { return entries[entry].lowerCasePath.c_str()[node.pathLength]; };
            for (; groupEnd < node.endEntry && nextCharacter(groupEnd) == nextCharacter(groupStart); ++groupEnd)
            {
                size_t equalLength = node.pathLength;
                while (equalLength < path.size() &&
                       entries[groupEnd].lowerCasePath.c_str()[equalLength] == path[equalLength])
                    ++equalLength;
                commonLength = std::min(commonLength, equalLength);
            }
            nodes.push_back({groupStart, groupEnd, commonLength, uint32_t(nodeIndex),
                             entries[groupStart].path.substr(node.pathLength, commonLength - node.pathLength)});
            ++nodes[nodeIndex].childCount;
            groupStart = groupEnd;
        }
    }

    std::vector<std::string> storedNodes;
    std::vector<uint32_t> parents;
    std::string nodeTexts;
    for (const Node &node : nodes)
    {
        const uint32_t firstCharacter = uint8_t(toLowerCase(node.text).c_str()[0]);
        const uint32_t textOffset = node.text.empty() ? kNoIndex : uint32_t(nodeTexts.size());
        storedNodes.push_back(bytes(textOffset | firstCharacter << 24, node.firstChild | node.childCount << 24));
        parents.push_back(node.parent);
        if (!node.text.empty())
            nodeTexts += node.text + '\0';
    }
    std::vector<std::string> ids;
    for (const PathEntry &entry : entriesByNumber)
        ids.push_back(id(entry.number));
    return bytes(1u, array(storedNodes), array(ids), uint16_t(nodeTexts.size()), nodeTexts, packIndices(leavesById),
                 packIndices(parents));
}
