/*
 * Runs the real-time feature pack's check of attributes over a table of cases. Each case builds a
 * fresh variable of one type, sets attributes under the pack's own name and under "Network", and
 * compares both the verdict and the error code of validateAttributes. The type decides which
 * attributes count, so an ArrayLength of 1 passes for a number and fails for an array.
 */
#include "variables/realtime/RTPack.h"
#include "data/waveforms/MeasureClasses.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"

using namespace fq::variable;

TEST(RTPack, ChecksWhatIsBuffered)
{
    const AlignedTypes types;
    SetMDTManagerForTDCore(GetMDTManager());
    const TDR number = GetfD(), array = TDRArray(1, GetfD()), waveform = TDRFloat64Waveform(nullptr), waveforms = TDRArray(1, waveform);
    const SmartPtr<IFeaturePack> pack(new RTFeaturePack);
    // The text "yes" doesn't turn buffering on, so a BufferLength of 1 passes there but fails with
    // "True". Where the network buffers, 10 elements exceed its 8 and 9 points exceed its 8; with
    // "False" the 10 pass.
    const struct {
        const TDR& type;
        // The loop prints own.back() on a failure, so each case needs at least one attribute of
        // the pack's own.
        std::vector<std::pair<const char*, const char*>> own, network;
        int32_t error;
    } cases[] = {
        {number, {{"UseBuffering", "False"}}, {}, 0},
        {number, {{"UseBuffering", "true"}, {"BufferLength", "2"}}, {}, 0},
        {number, {{"UseBuffering", "True"}, {"BufferLength", "1"}}, {}, kBufferLengthErr},
        {number, {{"UseBuffering", "True"}, {"BufferLength", "many"}}, {}, kBufferLengthErr},
        {number, {{"UseBuffering", "yes"}, {"BufferLength", "1"}}, {}, 0},
        {number, {{"ArrayLength", "1"}, {"DatapointsInWaveform", "0"}}, {}, 0},
        {array, {{"ArrayLength", "1"}}, {}, kArrayLengthErr},
        {array, {{"ArrayLength", "10"}}, {{"UseBuffering", "True"}, {"ElemSize", "8"}}, kNetworkBufferTooSmallErr},
        {array, {{"ArrayLength", "10"}}, {{"UseBuffering", "False"}, {"ElemSize", "8"}}, 0},
        {waveform, {{"DatapointsInWaveform", "0"}}, {}, kPointsErr},
        {waveforms, {{"ArrayLength", "2"}, {"DatapointsInWaveform", "9"}}, {{"UseBuffering", "True"}, {"PointsPerWaveform", "8"}}, kNetworkBufferTooSmallErr},
    };
    for (const auto& c : cases) {
        Variable variable("network");
        auto value = std::make_unique<JqVariant>();
        ASSERT_EQ(value->SetContents(nullptr, c.type), kNoErr);
        variable.setValue(std::move(value));
        for (const auto& [name, text] : c.own)
            SetFeaturePackAttribute(&variable, pack->name(), name, text);
        for (const auto& [name, text] : c.network)
            SetFeaturePackAttribute(&variable, "Network", name, text);
        int32_t error = 0;
        EXPECT_EQ(pack->validateAttributes(variable, error), c.error == 0);
        EXPECT_EQ(error, c.error) << c.own.back().first << " " << c.own.back().second;
    }
    SetMDTManagerForTDCore(nullptr);
}
