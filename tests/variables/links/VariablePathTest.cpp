/*
 * Checks the text that BuildVariablePath makes of a qualified name: each case inserts its parts in
 * order, builds the path and compares it with the expected one.
 */
#include "variables/links/VariablePath.h"
#include <gtest/gtest.h>

struct PathCase {
    const char* name;
    std::vector<std::string> parts;
    bool relative;
    const char* path;
};
class VariablePath : public testing::TestWithParam<PathCase> {};

TEST_P(VariablePath, NamesTheVariable)
{
    QualifiedName name;
    for (const std::string& part : GetParam().parts)
        ASSERT_EQ(name.InsertPart(part, name.GetNumParts()), kNoErr);
    EXPECT_EQ(BuildVariablePath(LinkIdentity::LinkIdentityOrEmptyPath(name, nullptr, nullptr), GetParam().relative), GetParam().path);
}

// A ".jqlib" ending, in capitals or not, is dropped from a part unless it is the last one. A part
// that still holds a dot or an apostrophe is quoted, with the apostrophe doubled, so It's becomes
// 'It''s'.
INSTANTIATE_TEST_SUITE_P(Names, VariablePath, testing::Values(
    PathCase{"Plain",     {"Rack", "Plant.jqlib", "Temp"},       false, R"(\\Rack\Plant\Temp)"},
    PathCase{"Quoted",    {"Rack", "Plant.JQLIB", "Temp.1"},     false, R"(\\Rack\Plant\'Temp.1')"},
    PathCase{"Library",   {"Rack", "It's", "Plant.jqlib"},       false, R"(\\Rack\'It''s'\'Plant.jqlib')"},
    PathCase{"OtherDots", {"Rack", "Plant.old.jqlib", "Temp"},   false, R"(\\Rack\'Plant.old'\Temp)"},
    PathCase{"Relative",  {"Unit.kq", "Plant.jqlib", "Temp"},    true,  R"(\\.\'Unit.kq'\Plant\Temp)"}),
    [](const auto& info) { return info.param.name; });
