#include "data/flat/DiagramTypes.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/StartedTypes.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatRecords.h"
#include "types/flat/FlatStandardize.h"
#include <random>

TEST(FlatReaderSoak, DamagedRecordsAreReadToTheirEndOrRefused)
{
    StartedTypes types;
    static constexpr uint32_t kVersions[] = {0x04502003, 0x06001FFF, 0x06102006, 0x06102024, 0x07004033, 0x08002034, 0x08002125, 0x08002130, gJQAPIVersion};
    std::mt19937 random;
    uint32_t refused = 0;
    Rounds rounds(2000);
    while (rounds.GoOn()) {
        DebugLines lines;
        const std::string first = BytesOf(kFlatRecords[random() % std::size(kFlatRecords)].record), second = BytesOf(kFlatRecords[random() % std::size(kFlatRecords)].record);
        const uint32_t size = 6 + first.size() + second.size();
        std::string cluster = {0, char(size), 0, char(kTCCluster), 0, 2};
        cluster += first + second;
        std::vector<uint8_t> record(cluster.begin(), cluster.end());
        for (uint32_t damage = random() % 4; damage; --damage)
            record[4 + random() % (size - 4)] = uint8_t(random() % 3 ? random() % 16 : random());
        const uint32_t version = kVersions[random() % std::size(kVersions)];
        if (random() % 2)
            (void)TDStandardize(record.data(), size, int32_t(random() % 2), version);
        (void)ClassifyOldTD(record.data(), size);
        const TDR td = TDIterReadWrite::UnflattenTD(FlatTD(record.data(), size), nullptr, version);
        refused += !td;
        EXPECT_EQ(td.CmpTD(td, 0), 0u);
        EXPECT_GE(td.DataSize(), 0);
    }
    EXPECT_GT(refused, rounds.Count() / 10);
    EXPECT_LT(refused, rounds.Count() - rounds.Count() / 10);
}
