// The checks of an I/O variable's configuration.
#include "variables/io/IOPack.h"
#include "support/DebugLines.h"
#include <gmock/gmock.h>

using namespace fq::variable;

namespace {

// Gives sets of attributes to the pack's validation and compares the verdict and error code with a
// table. Mode 1 needs a channel index and a direction, mode 2 a project binding that is switched
// on and has a path that isn't empty. Text after the number, as in "1abc", does no harm.
TEST(IndustrialFeaturePack, WantsVariablesToBeBound)
{
    constexpr int32_t kNoChannelErr = int32_t(0x8BBB002C), kNoPathErr = int32_t(0x8BBB001D);
    const struct {
        std::vector<std::pair<const char*, const char*>> attributes;
        int32_t error;
    } cases[] = {
        {{}, 42},
        {{{"Industrial:Mode", "1abc"}, {"Industrial:ChannelIndex", "0"}, {"Industrial:IODirection", "Output"}}, 0},
        {{{"Industrial:Mode", "1"}, {"Industrial:ChannelIndex", "0"}}, kNoChannelErr},
        {{{"Industrial:Mode", "2"}}, kNoPathErr},
        {{{"Industrial:Mode", "2"}, {"Network:ProjectBinding", "true"}, {"Network:ProjectPath", ""}}, kNoPathErr},
        {{{"Industrial:Mode", "2"}, {"Network:ProjectBinding", "true"}, {"Network:ProjectPath", "My Computer/Level"}}, 0},
        {{{"Industrial:Mode", "2"}, {"Network:ProjectBinding", "False"}, {"Network:URL", "\\\\rig\\level"}}, 42},
        {{{"Industrial:Mode", "7"}}, 42},
    };
    DebugLines lines;
    for (const auto& c : cases) {
        Variable variable("Industrial");
        for (const auto& [name, value] : c.attributes)
            variable.setAttribute(name, fq::hyx::String(value));
        // Begins with 99, so a sound configuration passes only if the validation itself writes 0.
        int32_t error = 99;
        // The result must be true exactly when the code is 0.
        EXPECT_EQ(IndustrialFeaturePack().validateAttributes(variable, error), !c.error);
        EXPECT_EQ(error, c.error) << &c - cases;
    }
    // Only the unknown mode 7 may write a line to the log; the other refusals are told by their
    // code alone.
    EXPECT_THAT(lines.Take(), testing::ElementsAre(testing::Field(&DebugLine::text, testing::HasSubstr("Mode is 7"))));
}

}  // namespace
