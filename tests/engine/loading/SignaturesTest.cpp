// The signatures in a unit's file. By the first one the engine recognises the units that a host deploys.
#include "engine/support/StartedEngine.h"
#include "loading/KQFileVersion.h"
#include "support/Places.h"
#include "unitfile/UnitFile.h"

namespace {

class Signatures : public StartedEngine {
protected:
    using Both = std::pair<std::string, std::string>;

    static Both Of(const std::string& description, const CodeBlock& code, const std::string& unitsInside = "")
    {
        const UnitResources resources = MakeUnitResources(ReadDescription(description, {}), code, unitsInside);
        const auto header = std::ranges::find(resources, uint32_t(kKQHeaderResource), &UnitResources::value_type::first);
        return {header->second.substr(52, 16), header->second.substr(120, 16)};
    }
};

}  // namespace

TEST_F(Signatures, TellWhetherAnythingInTheFileHasChanged)
{
    const std::string unit = "input left I32\ninput right I32 2\noutput total I32\nkeep runs I32\noutput count I32\nclump Add\n";
    CodeBlock code = CodeBlock::Load(UNIT_FILES + "/sum.code");
    const Both first = Of(unit, code);
    EXPECT_EQ(Of(unit, code), first);
    EXPECT_NE(Of(unit, code, "another unit").first, first.first);
    EXPECT_NE(Of(std::string(unit).replace(unit.find(" 2"), 2, " 3"), code).first, first.first);
    code.code.back() ^= 1;
    const Both changed = Of(unit, code);
    EXPECT_NE(changed.first, first.first);
    EXPECT_EQ(changed.second, first.second) << "callers compare this one, and their terminals still fit";
}
