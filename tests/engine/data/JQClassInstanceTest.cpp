/*
 * Checks what CreateJQClassInstance makes: a fresh waveform hands out its samples as float64, a
 * fresh set of waves counts zero elements, and a kind of 5 yields null.
 */
#include "app/interfaces/JQClassInstance.h"
#include "data/waveforms/MeasureClasses.h"
#include "data/waveforms/WaveObjects.h"
#include "types/kinds/TestDatum.h"

TEST(JQClassInstance, MakesWaveforms)
{
    const AlignedTypes types;
    SetMDTManagerForTDCore(GetMDTManager());
    IUnknown* const waveform = CreateJQClassInstance(kWaveformInstance);
    ASSERT_NE(waveform, nullptr);
    WDBuffer buffer;
    EXPECT_EQ(static_cast<IWaveform*>(waveform)->AccessSamples(kWDRead, &buffer), 0);
    EXPECT_EQ(buffer.type, kWDFloat64);
    waveform->Release();
    IUnknown* const waves = CreateJQClassInstance(kWavesInstance);
    ASSERT_NE(waves, nullptr);
    // Starts at 1, so that the expected 0 proves that Count wrote to it.
    int32_t count = 1;
    EXPECT_EQ(static_cast<IWaves*>(waves)->Count(&count), 0);
    EXPECT_EQ(count, 0);
    waves->Release();
    EXPECT_EQ(CreateJQClassInstance(JQClassKind(5)), nullptr);
    SetMDTManagerForTDCore(nullptr);
}
