#include "data/flat/DiagramTypes.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/StartedTypes.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatRecords.h"
#include "types/flat/FlatStandardize.h"

TEST(FlatReaderSoak, DamagedRecordsAreReadToTheirEndOrRefused)
{
    StartedTypes types;
    static constexpr uint32_t kVersions[] = {0x04502003, 0x06001FFF, 0x06102006, 0x06102024, 0x07004033, 0x08002034, 0x08002125, 0x08002130, gJQAPIVersion};
    uint32_t refused = 0, count = 0;
    RunSequences(2000, [&](Sequence& random) {
        DebugLines lines;
        const std::string first = BytesOf(random.OneOf(kFlatRecords).record), second = BytesOf(random.OneOf(kFlatRecords).record);
        const uint32_t size = 6 + first.size() + second.size();
        std::string cluster = {0, char(size), 0, char(kTCCluster), 0, 2};
        cluster += first + second;
        std::vector<uint8_t> record(cluster.begin(), cluster.end());
        for (uint32_t damage = random.Below(4); damage; --damage)
            record[4 + random.Below(size - 4)] = uint8_t(random.Below(random.OneIn(3) ? 256 : 16));
        const uint32_t version = random.OneOf(kVersions);
        if (random.OneIn(2))
            (void)TDStandardize(record.data(), size, int32_t(random.Below(2)), version);
        (void)ClassifyOldTD(record.data(), size);
        const TDR td = TDIterReadWrite::UnflattenTD(FlatTD(record.data(), size), nullptr, version);
        refused += !td;
        EXPECT_EQ(td.CmpTD(td, 0), 0u);
        EXPECT_GE(td.DataSize(), 0);
        count++;
    });
    EXPECT_GE(refused, count / 10);
    EXPECT_LE(refused, count - count / 10);
}
