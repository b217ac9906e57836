#include "core/MgErr.h"
#include "support/Places.h"
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <regex>
#include <sstream>

static std::string Read(const std::string& file)
{
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

// Users see the text, people who write the engine the name. Neither may be forgotten, or stand for two things.
TEST(MgErr, HasOneNameAndATextForEachNumber)
{
    const std::string names = Read(std::string(gSourceFolder) + "/source/core/MgErr.h");
    const std::string texts = Read(ERROR_TEXTS + "/English/quormex.err");
    const std::regex row(R"(\b(k\w+Err) = (\d+))");
    std::map<MgErr, std::string> seen;
    for (std::sregex_iterator i(names.begin(), names.end(), row), end; i != end; ++i) {
        const std::string name = (*i)[1], number = (*i)[2];
        const auto [other, isNew] = seen.emplace(std::stoi(number), name);
        EXPECT_TRUE(isNew) << name << " and " << other->second;
        if (name != "kNoErr" && name != "kCompletedErr") {
            EXPECT_NE(texts.find("code=\"" + number + "\""), texts.npos) << name;
        }
    }
    EXPECT_EQ(seen[kArgErr], "kArgErr");
}
