#include "gencode/VariableLayout.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/TestTarget.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/texts/TDString.h"

TEST(VariableLayout, SizesOneElementAndWhatIsInFront)
{
    const AlignedTypes types;
    TestTarget packed(4, 0, 4);
    constexpr uint32_t kUntouched = 99;
    const struct {
        const char* name;
        TDR type;
        ITargetPlatformAlignment* target;
        int32_t header;
        uint32_t elementSize, valueSize;
    } cases[] = {
        {"number", GetiL(), nullptr, 0, 4, kUntouched},
        {"string", GetStringTD(), nullptr, 4, 1, kUntouched},
        {"doubles", TDRArray(1, GetfD()), nullptr, 8, 8, kUntouched},
        {"doubles elsewhere", TDRArray(1, GetfD()), &packed, 4, 8, kUntouched},
        {"strings", TDRArray(1, GetStringTD()), nullptr, 4, kUntouched, kUntouched},
        {"waveform", TDRInt16Waveform(nullptr), nullptr, 0, 24, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        uint32_t elementSize = kUntouched, valueSize = kUntouched;
        EXPECT_EQ(ComputeVariableDataLayout(c.type, &elementSize, &valueSize, c.target), c.header);
        EXPECT_EQ(elementSize, c.elementSize);
        EXPECT_EQ(valueSize, c.valueSize);
    }
}
