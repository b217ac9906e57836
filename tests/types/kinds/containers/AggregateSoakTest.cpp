// Random types with random data, sound and damaged.
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "types/core/saved/TDFlatten.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/measurement/MeasureServices.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/TestDatum.h"

namespace {
class RandomData {
public:
    explicit RandomData(Sequence& random) : m_random(random) {}
    uint32_t Below(uint32_t limit) { return m_random.Below(limit); }

    int32_t DeclaredSize()
    {
        const int32_t size = Below(4);
        return Below(3) ? kVariableSize : Below(2) ? size : FixedSize(size);
    }

    TDR Type(int32_t depth)
    {
        static const TDR& (*const kNumbers[])() = {GetiB, GetiW, GetiL, GetuQ, GetfS, GetfD, GetfX, GetcS, GetBoolTD};
        switch (depth > 0 ? Below(7) : Below(3)) {
        case 0: return TDRString("s", DeclaredSize());
        case 1: return kNumbers[Below(std::size(kNumbers))]();
        case 2: return Measured();
        case 3: return Array(depth);
        case 4: return TDRRepeatedBlock(TDWRepeatedBlock(Below(4), Type(depth - 1), nullptr));
        default: return Cluster(depth);
        }
    }

    // Returns flattened data of the type. Its arrays may be larger than the type allows.
    std::string Flat(const TDR& td)
    {
        if (td.IsArrayOnly())
            return FlatArray(TDRArray(td));
        if (td.IsMDT() && !td.IsTimestamp())
            return Flat(TDRMeasureData(td).GetMDTElement());
        if (td.IsJqVariant())
            return BytesOf(NO_ATTRIBUTES);
        std::string flat;
        for (uint32_t i = 0; i < TDRRepeatedBlock(td).GetRepeatCount(); i++)
            flat += Flat(TDRRepeatedBlock(td).GetEltTD());
        for (uint32_t i = 0; i < TDRMultiContainer(td).GetNumElts(); i++)
            flat += Flat(TDRMultiContainer(td).GetEltTD(i));
        if (td.IsClust() || td.IsRepeatedBlock())
            return flat;
        const bool isText = td.IsStringBase();
        const uint32_t length = isText ? Below(6) : FlatSizeOf(td);
        for (uint32_t i = 0; i < length; i++)
            flat += char(td.IsBool() ? Below(2) : Below(100));
        return isText ? Number(length) + flat : flat;
    }

    std::string Damaged(std::string bytes)
    {
        for (int32_t left = 1 + Below(3); left > 0 && !bytes.empty(); --left) {
            const size_t place = Below(bytes.size());
            switch (Below(4)) {
            case 0: bytes[place] = char(Below(256)); break;
            case 1: bytes[place] ^= char(1 << Below(8)); break;
            case 2: bytes.erase(place, 1 + Below(4)); break;
            case 3: bytes.insert(place, bytes.substr(Below(bytes.size()), Below(12))); break;
            }
        }
        return bytes;
    }

private:
    static std::string Number(uint32_t value) { return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)}; }
    static uint32_t FlatSizeOf(const TDR& td)
    {
        JQDataWriter writer(nullptr, kThisVersion, GetNonSwappingEndianizer());
        return td.FlatDataSize(&writer, nullptr);
    }

    TDR Measured()
    {
        static constexpr int16_t kFlavors[] = {kTimestamp, kDigitalTable, kDigitalWaveform, kExpressDynamic, kInt16Waveform, kOldFloat64Waveform};
        return TDR(NewMeasureDataTD(MeasureDataFlavor(kFlavors[Below(std::size(kFlavors))]))->CheckIn());
    }

    TDR Array(int32_t depth)
    {
        TDWArray td(1 + Below(3), Type(depth - 1));
        for (uint32_t i = 0; i < td.GetNumDims(); i++)
            EXPECT_EQ(td.SetDimSize(i, DeclaredSize()), kNoErr);
        return td.CheckIn();
    }

    TDR Cluster(int32_t depth)
    {
        TDWCluster td(nullptr);
        for (int32_t left = Below(5); left > 0; --left)
            td << Type(depth - 1);
        return td.CheckIn();
    }

    std::string FlatArray(const TDRArray& td)
    {
        std::string flat;
        uint32_t count = 1;
        for (uint32_t i = 0; i < td.GetNumDims(); i++) {
            const uint32_t size = Below(5);
            flat += Number(size);
            count *= size;
        }
        for (uint32_t i = 0; i < count; i++)
            flat += Flat(td.GetEltTD());
        return flat;
    }

    Sequence& m_random;
};
}  // namespace

static MgErr Read(const TDR& td, const std::string& flat, void* datum, uint32_t version = kThisVersion)
{
    MemInputBuf buffer(flat.data(), flat.size());
    JQDataReader reader(&buffer, version, nullptr, GetNonSwappingEndianizer(), 0);
    reader.ReadData(td, datum, 1);
    return reader.GetError();
}

static std::string Written(const TDR& td, const void* datum)
{
    return BytesOf(FlatData(td, datum, 1).c_str());
}

// Data that were read fit their type. From then on, writing, copying and converting them all give the same data.
static void CheckSoundData(const TDR& td, const std::string& flat)
{
    TestDatum datum(td), again(td), copy(td), converted(td);
    ASSERT_EQ(Read(td, flat, datum.Data()), kNoErr);
    const std::string settled = Written(td, datum.Data());
    EXPECT_EQ(FlatSizeTDR(td, datum.Data(), kThisVersion), int32_t(settled.size()));
    ASSERT_EQ(Read(td, settled, again.Data()), kNoErr);
    EXPECT_EQ(Written(td, again.Data()), settled);
    ASSERT_EQ(td.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
    EXPECT_EQ(Written(td, copy.Data()), settled);
    ASSERT_EQ(td.CopyDataConvert(td, datum.Data(), converted.Data(), 0), kNoErr);
    EXPECT_EQ(Written(td, converted.Data()), settled);
    ASSERT_EQ(td.ResetToDefaultData(copy.Data()), kNoErr);
    EXPECT_EQ(Written(td, copy.Data()), Written(td, TestDatum(td).Data()));
}

TEST(AggregateSoak, DataSurviveEveryRoadAndDamageIsAnError)
{
    const AlignedTypes types;
    MeasureServices services;
    uint32_t refused = 0, count = 0;
    RunSequences(400, [&](Sequence& sequence) {
        RandomData random(sequence);
        DebugLines lines;
        const TDR td = random.Type(3);
        const std::string flat = random.Flat(td), damaged = random.Damaged(flat);
        SCOPED_TRACE(FlatRecord(td) + " " + DigitsOf(flat.data(), flat.size()) + " " + DigitsOf(damaged.data(), damaged.size()));
        const uint32_t handles = HandlesInUse();
        CheckSoundData(td, flat);
        {
            TestDatum datum(td);
            refused += Read(td, damaged, datum.Data(), random.Below(2) ? kThisVersion : kLastBooleanU16Version) != kNoErr;
            Written(td, datum.Data());
        }
        EXPECT_EQ(HandlesInUse(), handles);
        count++;
    });
    EXPECT_GE(refused, count / 10);
}
