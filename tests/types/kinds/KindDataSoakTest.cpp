// Random flattened data are read as data of many types.
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/refnums/TDTag.h"

namespace {
struct Types {
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetStringTD() << GetBoolTD() << GetPathTD() << TDRString(nullptr, 3));
    const TDR all[10] = {GetStringTD(), TDRString(nullptr, 5), TDRString(nullptr, FixedSize(3)), GetPathTD(), GetPictTD(), GetTagTD(),
                         TDRMenuRefnum(nullptr), record, TDRArray(1, record), TDRArray(2, TDRString(nullptr, 2))};
};

// Returns mostly small numbers, so that some of them are possible counts, and sometimes a path.
std::string SomeData(Sequence& random)
{
    std::string data;
    for (uint32_t left = random.Below(8); left > 0; --left)
        switch (random.Below(4)) {
        case 0: data += BytesOf("50544830 00000006 00000001 0161"); break;
        case 1: data += char(random.Below(256)); break;
        default: data += std::string(3, '\0') + char(random.Below(6));
        }
    return data;
}
}  // namespace

// Data that could be read are sound, and can be written and read again. Data that couldn't be read can be released.
TEST(KindDataSoak, DamagedDataAreErrorsOrData)
{
    ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr);
    const StartedTypes started;
    SetDSAlignment(4);
    const Types types;
    uint32_t sound = 0, count = 0;
    RunSequences(3000, [&](Sequence& random) {
        DebugLines lines;
        const TDR& type = random.OneOf(types.all);
        const std::string data = SomeData(random), digits = DigitsOf(data.data(), data.size());
        SCOPED_TRACE(digits);
        uint32_t datum[8] = {}, again[8] = {};
        const bool isRead = !ReadFlatData(type, digits.c_str(), datum, 1);
        EXPECT_EQ(type.VerifyData(datum, nullptr), 0);
        if (isRead) {
            ++sound;
            const std::string written = FlatData(type, datum, 1);
            EXPECT_EQ(ReadFlatData(type, written.c_str(), again, 1), kNoErr);
            EXPECT_EQ(FlatData(type, again, 1), written);
        }
        type.DeflateDatum(datum, 1);
        type.DeflateDatum(again, 1);
        count++;
    });
    EXPECT_GE(sound, count / 10);
    EXPECT_LE(sound, count - count / 10);
}
