// Reads the relocatable objects that the build made for the tests.
#pragma once
#include "support/Places.h"
#include <fstream>
#include <string>
#include <vector>

inline std::vector<char> ReadObject(const std::string& name)
{
    std::ifstream file(std::string(TEST_OBJECTS "/") + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
