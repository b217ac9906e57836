// Type lists with random damage.
#include "support/DebugLines.h"
#include "support/Sequences.h"
#include "types/core/saved/FlatBytes.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/core/saved/TMTypeList.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDInterfaceToData.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <gtest/gtest.h>

namespace {
// Makes the input of the soak test: SoundList flattens a random but valid list, and Next then
// damages the resulting bytes.
class DamagedLists {
public:
    explicit DamagedLists(Sequence& random) : m_random(random) {}

    // Returns a sound list, or one with some bytes changed, removed or repeated.
    std::string Next()
    {
        std::string bytes = SoundList();
        // Makes zero to three changes. An earlier change can leave no bytes, and then the loop
        // must stop because there is no place left to draw.
        for (int32_t left = Below(4); left > 0 && !bytes.empty(); --left) {
            const size_t place = Below(bytes.size());
            switch (Below(5)) {
            case 0: bytes[place] = char(Below(256)); break;
            case 1: bytes[place] ^= char(1 << Below(8)); break;
            case 2: bytes.erase(place, 1 + Below(4)); break;
            // Repeats up to 11 bytes from anywhere in the list, which shifts the rest so that
            // counts and lengths no longer fit what follows them.
            case 3: bytes.insert(place, bytes.substr(Below(bytes.size()), Below(12))); break;
            // Cuts off the tail. Place 0 leaves nothing at all.
            case 4: bytes.resize(place); break;
            }
        }
        return bytes;
    }

private:
    uint32_t Below(uint32_t limit) { return m_random.Below(limit); }

    std::string SoundList()
    {
        TMTypeList types;
        // One to eight types. Type sees only those appended before, so a type can contain earlier
        // ones but never itself.
        for (int32_t left = 1 + Below(8); left > 0; --left) {
            TDW td = Type(types);
            // Null stands here twice, so about half of the types are given no name.
            static constexpr const char* kLabels[] = {nullptr, nullptr, "a", "bc"};
            EXPECT_EQ(td.SetName(kLabels[Below(std::size(kLabels))]), kNoErr);
            if (Below(6) == 0)
                td.SetTypedef(TDRTypedef(QualifiedName("type"), Below(3)));
            types.AppendTD(TDR(td).GetTDImpPtr());
        }
        JQDataOptions options(0x10008000);
        FlatHandle flat;
        EXPECT_EQ(FlattenListOfTypes(&options, &types, nullptr, &flat.h, false, nullptr), kNoErr);
        // The handle is local to this function, so its bytes leave as a string of their own.
        return std::string(*flat.h, *flat.h + DSGetHandleSize(flat.h));
    }

    // Returns a type of any kind, perhaps made of others in the list.
    TDW Type(const TMTypeList& others)
    {
        static constexpr int32_t kCodes[] = {kTCVoid,   kTCInt8,   kTCUInt16, kTCFloat64,   kTCComplexExt,
                                             kTCBoolean, kTCString, kTCPath,   kTCSubString, kTCFixedPoint};
        // The limit is one more than the number of types, so the index can lie just past the end,
        // where GetTD gives null. With an empty list it's always 0, and the first type is
        // therefore a simple one from kCodes.
        const TDR other(others.GetTD(Below(others.GetNumTypes() + 1)));
        // Without another type only the simple kinds are possible. Otherwise 0 picks a simple
        // kind, 1 an array, 2 a refnum, and 3 and 4 a cluster, which makes clusters twice as
        // likely.
        switch (other ? Below(5) : 0) {
        case 1: return TDWArray(1 + Below(3), other);
        case 2: return Refnum(other);
        case 3:
        case 4: return Cluster(others);
        }
        return TDR(MakeDefault(TDTypeCode(kCodes[Below(std::size(kCodes))]))).CloneOrCheckOut();
    }

    TDW Refnum(const TDR& other)
    {
        // Both are built before the choice because cases 6 and 7 fill them before returning them.
        // The draw of 8 has no case and ends at the last return.
        TDWEventRegRefnum events(nullptr);
        TDWIVIRefnum session("x");
        switch (Below(9)) {
        case 0: return TDWQueueRefnum(other, nullptr);
        case 1: return TDWVisaRefnum("Instr");
        case 2: return TDWUserDefinedTagRefnum("kind", "class");
        case 3: return TDRUDClassInst::ConstructUltBaseClass().CloneOrCheckOut();
        case 4: return TDWArrayInterface(1, other);
        case 5: return TDWInterfaceToData(Below(2));
        case 6: EXPECT_EQ(TDWEventRegDAZu(events.GetDAZu()).AddEvent({1, Below(9), other}), kNoErr); return events;
        case 7: EXPECT_EQ(TDWIVIOMId(session.GetDAZu()).AddSubType({1, TDRRefnum(TDRVisaRefnum("y")).GetDAZu()}), kNoErr); return session;
        }
        return TDWRefnum(TDOMIdImpPtr(new TDAutoDAZuImp));
    }

    // Needs at least one type in the list, since it draws an index below their number. Type
    // ensures this by coming here only after it has found another type. The cluster gets zero to
    // four fields, and the same type may be drawn more than once.
    TDW Cluster(const TMTypeList& others)
    {
        TDWCluster cluster(nullptr);
        for (int32_t left = Below(5); left > 0; --left)
            cluster << TDR(others.GetTD(Below(others.GetNumTypes())));
        return cluster;
    }

    // Held by reference, so the draws advance the caller's sequence, which has to outlive this
    // object.
    Sequence& m_random;
};
}  // namespace

// Whatever can be read can be written and read again, with the cache and without it, and doesn't change any more.
TEST(TypeListSoak, DamagedListsAreErrorsOrTypes)
{
    const StartedTypes started;
    const JQDataOptions options(0x10008000);
    ASSERT_EQ(FlattenedTypeCache::Init(), kNoErr);
    uint32_t sound = 0, count = 0;
    RunSequences(3000, [&](Sequence& random) {
        DebugLines lines;
        // Odd runs read first with the cache and even runs without it, so both orders occur.
        gEnableFlatTypeCache = ++count & 1;
        const std::string bytes = DamagedLists(random).Next();
        SCOPED_TRACE(DigitsOf(bytes.data(), bytes.size()));
        TMTypeList types;
        // Damaged bytes may be refused, but then no half-read types may remain in the list.
        if (UnFlattenTypeListHandle(options, FlatHandle(bytes).h, &types, nullptr, false, nullptr)) {
            EXPECT_EQ(types.GetNumTypes(), 0);
            return;
        }
        ++sound;
        // Types that came from damaged bytes must still be usable: they have a size that isn't
        // negative and equal their own clones.
        for (const TDImpPtr& td : types.GetTypes()) {
            EXPECT_GE(td->DataSizeCore(nullptr), 0);
            EXPECT_TRUE(td->CloneOrCheckOut()->IsSameAs(*td));
        }
        JQDataOptions writing(0x10008000);
        FlatHandle once, twice;
        TMTypeList again;
        ASSERT_EQ(FlattenListOfTypes(&writing, &types, nullptr, &once.h, false, nullptr), kNoErr);
        // The second reading takes the other way: if the first used the cache, this one doesn't,
        // and the reverse.
        gEnableFlatTypeCache = !gEnableFlatTypeCache;
        ASSERT_EQ(UnFlattenTypeListHandle(options, once.h, &again, nullptr, false, nullptr), kNoErr);
        ASSERT_EQ(FlattenListOfTypes(&writing, &again, nullptr, &twice.h, false, nullptr), kNoErr);
        // The comparison is between two written forms and not with the input, because damaged
        // bytes that can still be read needn't be the bytes a writer would produce.
        EXPECT_EQ(once.Digits(), twice.Digits());
    });
    gEnableFlatTypeCache = false;
    FlattenedTypeCache::Uninit();
    // Both outcomes need a fair share, or the test would hardly reach one of its two branches.
    // With 3000 runs, between 300 and 2700 lists must be readable.
    EXPECT_GE(sound, count / 10);
    EXPECT_LE(sound, count - count / 10);
}
