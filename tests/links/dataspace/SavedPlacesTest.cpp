/*
 * Checks at which offsets of a unit's data a saved reference may store its refee's address. Read
 * builds a block with one reference in memory, passes it to UnFlattenRefs of the refer and returns
 * the error, so a test can read one offset after another into the same unit. Accepted places stay
 * taken between these reads, which the overlap test depends on.
 */
#include "links/SavedRecord.h"
#include "links/StandardKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "units/graph/UnitsWithData.h"

namespace {

class SavedPlaces : public UnitsWithData {
protected:
    // The kinds have to be registered before the first Read, as UnFlattenRefs meets them by their
    // four letters in the block.
    SavedPlaces() { RegisterLinkRefKinds(StandardLinkRefKinds()); }
    ~SavedPlaces() override { UnregisterLinkRefKinds(); }

    // Reads one reference of that kind, which stores its refee's address at the offset.
    static MgErr Read(LinkObj* refer, QuadChar kind, int32_t offset)
    {
        HandleOutputBuf buffer(256);
        JQDataWriter writer(&buffer, kToday, GetNonSwappingEndianizer());
        writer.WriteI16(1);
        writer.Write4Char(kDSLinkObjType);
        writer.WriteI32(0);
        writer.WriteI32(1);
        writer.WriteI16(2);
        writer.Write4Char(kind);
        writer.Align(4);
        EXPECT_EQ(NameOf("Callee").Flatten(&writer), kNoErr);
        writer.Align(2);
        PathRef path = UnixPath("/c/Callee");
        writer.WritePath(&path);
        writer.WriteZeros(30);
        writer.WriteU32(1);
        writer.WriteI32(offset);
        // A DSDS reference has one more number than the other two kinds. Without it, the reader
        // would take the 3 below for a part of the reference.
        if (kind == MakeQuadChar("DSDS"))
            writer.WriteU32(0);
        writer.WriteI16(3);
        const UHandle block = buffer.GetHandle(true);
        TMTypeList types;
        JQDataOptions options(&types, nullptr, kToday, false, false);
        LoadState load(refer->Identity(), LoadStateFlags::kNone);
        // The error is kept until the block is disposed, since a refused block has to be freed
        // too.
        const MgErr err = refer->UnFlattenRefs(&options, block, &load);
        DSDisposeHandle(block);
        return err;
    }
};

}  // namespace

// A place outside of a plain block is refused: the program's own data may be there.
TEST_F(SavedPlaces, LieInPlainBlocks)
{
    for (const QuadChar kind : {MakeQuadChar("DSDS"), MakeQuadChar("DSSV"), MakeQuadChar("DSCB")}) {
        DSLinkObj* const caller = UnitWithData("Caller");
        EXPECT_EQ(UnitOf(caller)->m_dstm->AddEntry(TypeMapEntry(GetStringTD(), 0)), kNoErr);
        EXPECT_EQ(Read(caller, kind, kFirst), kNoErr);
        // kEnd - 2 begins inside the block, but a 4-byte address there would run past the end.
        // INT32_MAX overflows as soon as a size is added to it in 32 bits.
        for (const int32_t offset : {8, kFirst - 4, kEnd - 2, kEnd, kEnd + 4, -1, INT32_MAX})
            EXPECT_EQ(Read(caller, kind, offset), kCorruptErr) << kind << " at " << offset;
        // The next kind starts with a new caller, whose places are free again.
        EXPECT_EQ(UnitOf(caller)->m_linkObj->RemoveNoRecurse(), kNoErr);
    }
}

// Compilers also describe these places as numbers. In texts and arrays, they would overwrite other addresses.
TEST_F(SavedPlaces, LieInNumbers)
{
    const TDR record = TDRCluster(TDWCluster(nullptr) << GetuL() << GetuL() << GetfS() << GetStringTD() << GetiL());
    constexpr int32_t kFields[] = {kFirst, kFirst + 4, kFirst + 8, kFirst + 12, kFirst + 16};
    DSLinkObj *const single = UnitWithData("Single", GetuL()), *const mixed = UnitWithData("Mixed", record);
    EXPECT_EQ(Read(single, MakeQuadChar("DSSV"), kFirst), kNoErr);
    // A DSDS place takes 8 bytes, so this one covers the first two numbers, from kFirst to kFirst
    // + 7. The text at kFields[3] is the field that is refused.
    EXPECT_EQ(Read(mixed, MakeQuadChar("DSDS"), kFields[0]), kNoErr);
    EXPECT_EQ(Read(mixed, MakeQuadChar("DSSV"), kFields[2]), kNoErr);
    EXPECT_EQ(Read(mixed, MakeQuadChar("DSSV"), kFields[3]), kCorruptErr);
    EXPECT_EQ(Read(mixed, MakeQuadChar("DSSV"), kFields[4]), kNoErr);
}

// Overlapping places are refused: one address would overwrite part of another.
TEST_F(SavedPlaces, DontOverlap)
{
    constexpr QuadChar kCall = MakeQuadChar("DSDS"), kNamed = MakeQuadChar("DSSV");
    DSLinkObj* const caller = UnitWithData("Caller");
    EXPECT_EQ(Read(caller, kCall, kFirst + 8), kNoErr);
    // The accepted call covers kFirst + 8 to kFirst + 15. One at + 4 would reach to + 11, and one
    // at + 12 begins inside it.
    for (const int32_t offset : {kFirst + 4, kFirst + 12})
        EXPECT_EQ(Read(caller, kCall, offset), kCorruptErr) << offset;
    for (const int32_t offset : {kFirst + 8, kFirst + 12})
        EXPECT_EQ(Read(caller, kNamed, offset), kCorruptErr) << offset;
    // A DSSV place takes 4 bytes and just fits in front of the call. That it is accepted also
    // shows that the refused call at + 4 left no claim behind.
    EXPECT_EQ(Read(caller, kNamed, kFirst + 4), kNoErr);
    EXPECT_EQ(Read(caller, kCall, kFirst + 16), kNoErr);
    EXPECT_EQ(Read(caller, kCall, kFirst + 16), kNoErr) << "reading the same place twice failed";
}
