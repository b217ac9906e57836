#include "core/MgErr.h"
#include "support/Places.h"
#include <cstdio>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <sstream>

static std::string Read(const std::string& file)
{
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

// Each error number has one name, for the engine's developers, and one text, for users. None may be missing or stand for two errors.
TEST(MgErr, HasOneNameAndATextForEachNumber)
{
    std::ifstream names(std::string(gSourceFolder) + "/source/core/MgErr.h");
    const std::string file = ERROR_TEXTS + "/English/quormex.err", texts = Read(file);
    std::map<MgErr, std::string> seen;
    for (std::string line; std::getline(names, line);) {
        char name[64];
        MgErr number = 0;
        if (std::sscanf(line.c_str(), " k%63[A-Za-z0-9] = %d", name, &number) != 2)
            continue;
        const auto [other, isNew] = seen.emplace(number, name);
        EXPECT_TRUE(isNew) << "k" << name << " and k" << other->second << " have the same number";
        if (number != kNoErr && number != kCompletedErr) {
            EXPECT_NE(texts.find("code=\"" + std::to_string(number) + "\""), texts.npos) << "k" << name << " has no text. Write one for users into " << file;
        }
    }
    EXPECT_GT(seen.size(), 200u);
    EXPECT_EQ(seen[kArgErr], "ArgErr");
}
