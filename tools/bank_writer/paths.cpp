#include "bank_writer/paths.h"

#include "bank_writer/bytes.h"

#include <algorithm>

namespace
{
constexpr uint32_t kNone = 0xFFFFFF;

struct Entry
{
    std::string path, lower;
    uint32_t number;
};

struct Node
{
    size_t first, last; // range of the entries below this node
    size_t depth;       // length of the path up to the end of this node
    uint32_t parent;
    std::string part;
    uint32_t below = 0, children = 0; // `below`: the first child; of a leaf, the index of its ID
};

std::string lowered(std::string text)
{
    for (char &c : text)
        c = c >= 'A' && c <= 'Z' ? char(c + 32) : c;
    return text;
}

std::string indices(const std::vector<uint32_t> &values)
{
    std::string all = bytes(uint16_t(values.size()));
    for (uint32_t value : values)
        all += bytes(value).substr(0, 3);
    return all;
}
} // namespace

std::string pathTree(const Paths &paths)
{
    std::vector<Entry> entries;
    for (const auto &[path, number] : paths)
        entries.push_back({path, lowered(path), number});
    std::vector<Entry> byNumber = entries; // the file sorts IDs by their fields
    std::sort(byNumber.begin(), byNumber.end(), [](const Entry &a, const Entry &b) { return a.number < b.number; });
    std::sort(entries.begin(), entries.end(), [](const Entry &a, const Entry &b) { return a.lower < b.lower; });

    // Siblings are stored next to each other, and after their parents.
    std::vector<Node> nodes = {{0, entries.size(), 0, kNone, ""}};
    std::vector<uint32_t> leaves(entries.size());
    for (size_t at = 0; at < nodes.size(); ++at)
    {
        const Node node = nodes[at];
        const bool isLeaf = node.last - node.first == 1 && node.depth == entries[node.first].path.size() && at > 0;
        if (isLeaf)
        {
            const auto hasSameNumber = [&](const Entry &entry) { return entry.number == entries[node.first].number; };
            nodes[at].below =
                uint32_t(std::find_if(byNumber.begin(), byNumber.end(), hasSameNumber) - byNumber.begin());
            leaves[nodes[at].below] = uint32_t(at);
            continue;
        }
        nodes[at].below = uint32_t(nodes.size());
        for (size_t first = node.first; first < node.last;)
        {
            const std::string &text = entries[first].lower;
            size_t last = first + 1, depth = text.size();
            const auto next = [&](size_t entry) { return entries[entry].lower.c_str()[node.depth]; };
            for (; last < node.last && next(last) == next(first); ++last)
            {
                size_t common = node.depth;
                while (common < text.size() && entries[last].lower.c_str()[common] == text[common])
                    ++common;
                depth = std::min(depth, common);
            }
            nodes.push_back(
                {first, last, depth, uint32_t(at), entries[first].path.substr(node.depth, depth - node.depth)});
            ++nodes[at].children;
            first = last;
        }
    }

    std::vector<std::string> stored;
    std::vector<uint32_t> parents;
    std::string texts;
    for (const Node &node : nodes)
    {
        const uint32_t firstCharacter = uint8_t(lowered(node.part).c_str()[0]);
        const uint32_t textOffset = node.part.empty() ? kNone : uint32_t(texts.size());
        stored.push_back(bytes(textOffset | firstCharacter << 24, node.below | node.children << 24));
        parents.push_back(node.parent);
        if (!node.part.empty())
            texts += node.part + '\0';
    }
    std::vector<std::string> ids;
    for (const Entry &entry : byNumber)
        ids.push_back(id(entry.number));
    return bytes(1u, array(stored), array(ids), uint16_t(texts.size()), texts, indices(leaves), indices(parents));
}
