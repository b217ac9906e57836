// The configuration of network variables.
#include "variables/network/NetworkPack.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/measurement/MeasureServices.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include <gtest/gtest.h>

using namespace fq::variable;
using fq::hyx::String;

namespace {

using Attributes = std::vector<std::pair<const char*, const char*>>;

// Builds a variable whose "Network" pack has just the given attributes, so whatever a case leaves
// out is truly missing.
Variable Configured(const Attributes& attributes)
{
    Variable variable("Network");
    for (const auto& [name, value] : attributes)
        SetFeaturePackAttribute(&variable, "Network", name, value);
    return variable;
}

struct CheckCase {
    const char* name;
    Attributes attributes;  // with a missing attribute if there are none
    uint32_t code;
};
class NetworkAttributes : public testing::TestWithParam<CheckCase> {};

TEST_P(NetworkAttributes, AreChecked)
{
    const CheckCase& c = GetParam();
    // The 5 is a mark: the check writes its code only when it fails, so a valid configuration must
    // leave the mark in place.
    int32_t error = 5;
    EXPECT_EQ(NetworkFeaturePack().validateAttributes(Configured(c.attributes), error), c.code == 0);
    EXPECT_EQ(error, c.code ? int32_t(c.code) : 5);
}

// Parts shared by the cases. Booleans are accepted as "True" and as "true", so both spellings
// occur.
const std::pair<const char*, const char*> kUnbound{"UseBinding", "False"}, kBound{"UseBinding", "true"}, kReads{"AccessType", "READ ONLY"},
    kToAddress{"ProjectBinding", "False"}, kToProject{"ProjectBinding", "True"};

// Most cases that fail have one thing wrong and are otherwise complete. A buffer size of 0 is
// refused only while buffering is on. \\plant\line has two parts where three are needed, and
// \\.\line\flow has three but names no machine. Missing and empty differ for project paths: the
// first gives 0x8BBB001E, the second 0x8BBB001D. For addresses an empty one gives 0x8BBB001E.
INSTANTIATE_TEST_SUITE_P(All, NetworkAttributes, testing::Values(
    CheckCase{"Least", {kUnbound}, 0},
    CheckCase{"NothingSaid", {}, 0x8BBB0021},
    CheckCase{"Buffered", {{"UseBuffering", "True"}, kUnbound}, 0},
    CheckCase{"NoBuffer", {{"UseBuffering", "true"}, {"BuffSize", "0"}, kUnbound}, 0x8BBB0034},
    CheckCase{"SizeWithoutBuffering", {{"UseBuffering", "False"}, {"BuffSize", "0"}, kUnbound}, 0},
    CheckCase{"NoBoolean", {{"UseBuffering", "yes"}, kUnbound}, 0x8BBB0019},
    CheckCase{"NoAccess", {kBound, kToAddress}, 0x8BBB001C},
    CheckCase{"OtherAccess", {kBound, {"AccessType", "some"}}, 0x8BBB001B},
    CheckCase{"NoTarget", {kBound, kReads}, 0x8BBB0021},
    CheckCase{"NoAddress", {kBound, kReads, kToAddress, {"URL", ""}}, 0x8BBB001E},
    CheckCase{"ShortAddress", {kBound, kReads, kToAddress, {"URL", "\\\\plant\\line"}}, 0x8BBB001D},
    CheckCase{"LocalAddress", {kBound, kReads, kToAddress, {"URL", "\\\\.\\line\\flow"}}, 0x8BBB001D},
    CheckCase{"BadAddress", {kBound, kReads, kToAddress, {"URL", "\\\\plant\\\\'line"}}, 0x8BBB001D},
    CheckCase{"Address", {kBound, kReads, kToAddress, {"URL", "\\\\plant\\line\\flow"}}, 0},
    CheckCase{"NoProjectPath", {kBound, kReads, kToProject}, 0x8BBB001E},
    CheckCase{"EmptyProjectPath", {kBound, kReads, kToProject, {"ProjectPath", ""}}, 0x8BBB001D},
    CheckCase{"ProjectPath", {kBound, kReads, kToProject, {"ProjectPath", "a"}}, 0},
    CheckCase{"MaybeOneWriter", {kUnbound, {"SingleWriter", "maybe"}}, 0x8BBB0022}),
    [](const auto& info) { return info.param.name; });

TEST(NetworkFeaturePack, ExchangesTheSizesOfOldWaveforms)
{
    const AlignedTypes aligned;
    const MeasureServices services;
    // 0x08102027 is the last version whose size is moved, and 0x08102028 the first that is left
    // alone. The third case shows that a plain number keeps its size even in the old version.
    for (const auto& [version, isWaveform, exchanges] : {std::tuple(0x08102027u, true, true), {0x08102028u, true, false}, {0x08102027u, false, false}}) {
        Variable variable = Configured({{"ElemSize", "8"}});
        auto value = std::make_unique<JqVariant>();
        // The contents have a type but no data, as the type alone decides about the exchange. The
        // conversion to TDR gives both branches one type.
        ASSERT_EQ(value->SetContents(nullptr, isWaveform ? TDR(TDRFloat64Waveform(nullptr)) : GetfD()), kNoErr);
        variable.setValue(std::move(value));
        NetworkFeaturePack().mutateVariableAttributes(version, &variable);
        EXPECT_EQ(GetFeaturePackAttribute(variable, "Network", "ElemSize").found, !exchanges);
        // An exchange moves the value: the 8 leaves ElemSize and appears unchanged in
        // PointsPerWaveform.
        EXPECT_EQ(GetFeaturePackAttribute(variable, "Network", "PointsPerWaveform").value == "8", exchanges);
    }
}

}  // namespace
