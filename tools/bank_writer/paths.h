// The paths of a bank: a tree in which each node has a part of a path, and a leaf for each whole one.
#pragma once
#include <cstdint>
#include <map>
#include <string>

// Numbers of models by their paths: {{"event:/Bell", 100}}.
using Paths = std::map<std::string, uint32_t>;

std::string pathTree(const Paths &paths);
