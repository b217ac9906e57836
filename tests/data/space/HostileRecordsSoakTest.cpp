// Random records of variants that ask for too much: types that contain the same parts again and again, and sizes without data behind
// them. A long run also shows the slowest ones.
#include "data/space/CompareData.h"
#include "support/CallCosts.h"
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDString.h"

namespace {
// Builds records whose header is valid, a version and a type, while the data behind it are random
// and need not fit the type. The reader thus gets past the header and has to cope with the sizes.
class HostileRecords {
public:
    explicit HostileRecords(Sequence& random) : m_random(random) {}

    std::string Next()
    {
        HandleOutputBuf buffer(0);
        JQDataWriter writer(&buffer, kThisVersion, GetNonSwappingEndianizer());
        writer.WriteU32(kThisVersion);
        writer.WriteTD(Type());
        // Up to 1999 words of data. Most are from 0 to 3, so that counts are often small enough
        // for reading to go on; about one in eight is an arbitrary size.
        for (int32_t left = int32_t(Below(2000)); left > 0; --left)
            writer.WriteU32(Below(8) ? Below(4) : Size());
        const UHandle flat = buffer.GetHandle(false);
        return {reinterpret_cast<const char*>(*flat), buffer.GetBytesWritten()};
    }

private:
    uint32_t Below(uint32_t limit) { return m_random.Below(limit); }
    // The first shift keeps the value from being negative as an int32_t, the second spreads it
    // over all magnitudes. A shift by 20 leaves at most 2047, a shift by 0 up to about two
    // billion.
    int32_t Size() { return int32_t(Below(UINT32_MAX) >> 1 >> Below(31)); }
    // Three of four sizes are variable. The others are split between a bare number and one marked
    // as fixed.
    int32_t DeclaredSize() { return Below(4) ? kVariableSize : Below(2) ? Size() : FixedSize(Size()); }

    TDR Leaf()
    {
        switch (Below(8)) {
        case 0: return GetuB();
        case 1: return GetfD();
        case 2: return GetBoolTD();
        case 3: return GetVoidTD();
        case 4: return GetJqVariantTD();
        case 5: return TDRBlock(TDWBlock(Below(2) ? 0 : Size(), nullptr));
        default: return TDRString(nullptr, DeclaredSize());
        }
    }

    TDR Around(const std::vector<TDR>& types)
    {
        // Picks one of the last four types, so a new type often contains a recent one several
        // times. With clusters of up to 23 parts, a few rounds of this give a small description
        // with an enormous number of parts. The list must not be empty.
        const auto any = [&] { return types[types.size() - 1 - Below(std::min<uint32_t>(types.size(), 4))]; };
        switch (Below(6)) {
        case 0: return TDRRepeatedBlock(TDWRepeatedBlock(Below(2) ? Below(3) : Size(), any(), nullptr));
        case 1: case 2: {
            TDWArray array(1 + Below(2), any());
            for (uint32_t i = 0; i < array.GetNumDims(); i++)
                EXPECT_EQ(array.SetDimSize(i, DeclaredSize()), kNoErr);
            return array.CheckIn();
        }
        default: {
            TDWCluster cluster(nullptr);
            for (int32_t left = int32_t(Below(24)); left > 0; --left)
                cluster << any();
            return cluster.CheckIn();
        }
        }
    }

    TDR Type()
    {
        std::vector<TDR> types = {Leaf()};
        for (int32_t left = int32_t(Below(9)); left > 0; --left) {
            types.push_back(Leaf());
            // Types that came out null are not kept, so every later pick is a usable one.
            if (const TDR made = Around(types))  // null: the type is too large
                types.push_back(made);
        }
        return types.back();
    }

    Sequence& m_random;
};
}  // namespace

// Whatever was read without an error can also be copied, compared, checked and written.
static void Use(JqVariant* read)
{
    JqVariant* copy = nullptr;
    EXPECT_EQ(JqVariantCopy(read, &copy), kNoErr);
    EXPECT_EQ(JqVariantCompare(read, copy), 0);
    EXPECT_EQ(GetJqVariantTD().VerifyData(&read, nullptr) & ~0x1080, 0);  // bounded arrays are reported as wrong here
    PreflightOutputBuf counter;
    JQDataWriter writer(&counter, kThisVersion, GetNonSwappingEndianizer());
    // Writes the copy instead of the original, which shows that the copy is complete.
    WriteJqVariant(&writer, copy);
    EXPECT_EQ(writer.GetError(), kNoErr);
    // Only the copy is destroyed here. The variant that was read still belongs to the caller.
    JqVariantDestroy(copy);
}

// A bad record is refused before memory is allocated for it. A good one may take as much as its type asks for.
TEST(HostileRecordsSoak, AskForLittleTimeAndMemory)
{
    const AlignedTypes types;
    // Installed for the comparison of variants in Use, and removed again when the test ends.
    SetCompareDataTDRProc(CompareDataTDR);
#ifdef __SANITIZE_ADDRESS__
    if (!SoakTime())
        GTEST_SKIP() << "the sanitizer fails under the emulator when many large blocks come and go";
#endif
    uint32_t sound = 0, count = 0;
    RunSequences(300, [&](Sequence& random) {
        DebugLines lines;
        const std::string record = HostileRecords(random).Next(), digits = DigitsOf(record.data(), record.size());
        JqVariant* read = nullptr;
        MgErr err = kNoErr;
        // Only the reading is measured, not the making of the record or its later use.
        const CallCosts costs = CostsOf([&] { err = ReadFlatData(GetJqVariantTD(), digits.c_str(), &read, 1); });
        // A refused record of 1000 bytes may allocate less than 1,048,576 + 100 * 1000 = 1,148,576
        // bytes, whatever sizes it claims. Only a record that was read gets the larger allowance.
        EXPECT_LT(costs.bytes, 0x100000 + 100 * record.size() + (err ? 0 : size_t(RoomForData::kUnchecked * 1.25)));
        if (SoakTime()) {
            EXPECT_LT(costs.seconds, 1);
        }
        if (!err)
            Use(read);
        sound += !err;
        count++;
        JqVariantDestroy(read);
    });
    // Guards the test itself: if nearly all records were refused, Use would hardly run. Of 300
    // records, at least 15 must be readable.
    EXPECT_GE(sound, count / 20);
    SetCompareDataTDRProc(nullptr);
}
