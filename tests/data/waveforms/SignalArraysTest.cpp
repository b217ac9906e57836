/*
 * Checks how arrays of waveforms are merged and how one signal is picked from them. Fill gives
 * each signal a single sample, so a signal can be told by one number, and All lists these numbers
 * in order. Both reach the samples through Samples, which works out the address inside the array's
 * handle.
 */
#include "data/waveforms/SignalArrays.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/measurement/MeasureServices.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"

namespace {
class SignalArraysTest : public testing::Test {
protected:
    AlignedTypes m_types;
    MeasureServices m_services;
    TDR m_signal = TDRFloat64Waveform(nullptr);
    TDR m_signals = TDRArray(1, m_signal);

    // Fills the array with signals of one sample each.
    void Fill(TestDatum& signals, std::initializer_list<double> samples)
    {
        // Makes room for the signals, but the count in the array is set separately on the next
        // line. ASSERT_EQ returns without a value, so Fill has to be void.
        ASSERT_EQ(SetArraySizeFromTDR(m_signal, 1, &signals.Handle(), samples.size(), 0), kNoErr);
        signals.Sizes()[0] = samples.size();
        int32_t i = 0;
        for (const double sample : samples) {
            // The reference leads to the handle inside the signal, so the call below stores the
            // new array there. The sample lies at byte 8: a count of 4 bytes, then padding up to
            // the alignment of a double.
            UHandle& array = Samples(signals, i++);
            ASSERT_EQ(Set1DArraySizeFromTDR(GetfD(), &array, 1), kNoErr);
            *reinterpret_cast<double*>(*array + 8) = sample;
        }
    }
    UHandle& Samples(TestDatum& signals, int32_t index)
    {
        const TDRCluster record = TDRMeasureData(m_signal).GetMDTElement();
        // The first signal comes after the count of 4 bytes, rounded up to the alignment of a
        // signal. The address holds until the array is resized.
        uint8_t* const signal = *signals.Handle() + m_signal.AlignDatum(4) + index * m_signal.DataSize();
        return *static_cast<UHandle*>(record.GetEltDataPtr(record.FindEltByName("Y"), signal));
    }
    std::vector<double> All(TestDatum& signals)
    {
        std::vector<double> samples;
        // An array without a handle counts as empty. Signals need at least one sample, as Fill
        // gives them.
        for (int32_t i = 0; signals.Handle() && i < signals.Sizes()[0]; i++)
            samples.push_back(*reinterpret_cast<double*>(*Samples(signals, i) + 8));
        return samples;
    }
};
}

TEST_F(SignalArraysTest, AppendsReplacesAndPicks)
{
    TestDatum a(m_signals), b(m_signals);
    Fill(a, {4, 5});
    Fill(b, {1, 2, 3});
    // With 0, the signals of the first array go behind those of the second: {4, 5} behind {1, 2,
    // 3}.
    ASSERT_EQ(MergeSignalsRT(&a.Handle(), &b.Handle(), 0), kNoErr);
    EXPECT_EQ(All(b), (std::vector<double>{1, 2, 3, 4, 5}));
    // Indexes start at 0, so 2 picks the third signal, and the result replaces what a held. An
    // index behind the end, such as 5 of 5, gives an empty array, and so does -1 below.
    ASSERT_EQ(SplitSignalsRT(&b.Handle(), &a.Handle(), 2), kNoErr);
    EXPECT_EQ(All(a), (std::vector<double>{3}));
    ASSERT_EQ(SplitSignalsRT(&b.Handle(), &a.Handle(), 5), kNoErr);
    EXPECT_EQ(All(a), (std::vector<double>{}));
    ASSERT_EQ(MergeSignalsRT(&b.Handle(), &a.Handle(), 1), kNoErr);
    EXPECT_EQ(All(a), All(b));
    // Source and destination are the same array here, so the signal has to be kept while the
    // others go.
    ASSERT_EQ(SplitSignalsRT(&a.Handle(), &a.Handle(), 3), kNoErr);
    EXPECT_EQ(All(a), (std::vector<double>{4}));
    ASSERT_EQ(SplitSignalsRT(&a.Handle(), &a.Handle(), -1), kNoErr);
    EXPECT_EQ(All(a), (std::vector<double>{}));
}
