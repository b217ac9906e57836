// Old waveforms, from before there were time stamps. Their start was a number, which was repeated after the error.
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/FlatBytes.h"
#include "types/flat/FlatReader.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include <gtest/gtest.h>

namespace {
constexpr uint32_t kVersion = 0x07004033;

// Fills in the record's size.
std::string Record(const char* typeWord, std::string body)
{
    std::string record = BytesOf("0000") + BytesOf(typeWord) + body;
    record[0] = char(record.size() >> 8);
    record[1] = char(record.size());
    return record;
}
std::string Label(std::string text)
{
    text.insert(0, 1, char(text.size()));
    return text.size() & 1 ? text + '\0' : text;
}
std::string Float64(const char* label) { return *label ? Record("400A", Label(label)) : Record("000A", ""); }
std::string Cluster(int32_t count, const std::string& parts) { return Record("0050", BytesOf("00") + char(count) + parts); }
std::string Array(const std::string& element) { return Record("0040", BytesOf("0001 FFFFFFFF") + element); }

std::string Waveform(int32_t flavor, const char* start, const char* interval, const std::string& samples)
{
    const std::string error = Cluster(3, Record("0021", "") + Record("0003", "") + Record("0030", BytesOf("FFFFFFFF")));
    const std::string parts = Float64(start) + Float64(interval) + samples + error + Cluster(2, Float64("") + Float64("")) + Record("0053", "");
    return Record("0054", BytesOf("00") + char(flavor) + Cluster(6, parts));
}
std::string Table(const char* transitions)
{
    const std::string numbers = Record("0007", ""), bytes = Record("0005", "");
    const std::string first = *transitions ? Record("4040", BytesOf("0001 FFFFFFFF") + numbers + Label(transitions)) : Array(numbers);
    return Record("0054", BytesOf("0007") + Cluster(2, first + Record("0040", BytesOf("0002 FFFFFFFF FFFFFFFF") + bytes)));
}

TDR ReadOld(const std::string& record, uint32_t version = kVersion)
{
    return TDIterReadWrite::UnflattenTD(FlatTD(record.data(), record.size()), nullptr, version);
}
}  // namespace

TEST(OldMeasureData, HasTodaysTypes)
{
    const StartedTypes types;
    const TDR floats = TDRFloat64Waveform(nullptr), digital = TDRDigitalWaveform(nullptr), table = TDRDigitalTable(nullptr);
    const std::string samples = Array(Float64(""));
    for (const uint32_t version : {0x06008000u, kVersion, 0x08002014u, 0x08002023u}) {
        SCOPED_TRACE(version);
        EXPECT_EQ(ReadOld(Waveform(1, "", "", samples), version).CmpTD(floats, 0), 0u);
        EXPECT_EQ(ReadOld(Waveform(3, "x0", "dx", samples), version).CmpTD(floats, 0), 0u);
        EXPECT_EQ(ReadOld(Waveform(8, "", "", Table("")), version).CmpTD(digital, 0), 0u);
        EXPECT_EQ(ReadOld(Waveform(8, "x0", "dx", Table("trans")), version).CmpTD(digital, 0), 0u);
        EXPECT_EQ(ReadOld(Table("trans"), version).CmpTD(table, 0), 0u);
        EXPECT_EQ(ReadOld(Table("t"), version).CmpTD(table, 0), 0u);
        EXPECT_EQ(ReadOld(Table(""), version).CmpTD(table, 0), 0u);
        const TDR cluster = TDRCluster(TDWCluster(nullptr) << TDRInt32Waveform(nullptr));
        EXPECT_EQ(ReadOld(Cluster(1, Waveform(15, "", "", Array(Record("0003", "")))), version).CmpTD(cluster, 0), 0u);
    }
}
