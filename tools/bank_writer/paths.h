// Writes the paths of a bank, which the file stores as a tree: each node is a part of a path, and each path ends at a
// leaf.
#pragma once
#include <cstdint>
#include <map>
#include <string>

// Numbers of models by their paths: {{"event:/Bell", 100}}.
using Paths = std::map<std::string, uint32_t>;

std::string pathTree(const Paths &paths); // returns the bytes of the tree
