/*
 * Covers a descriptor whose identity is a 32-bit time stamp, and which describes no data. The
 * first test follows the stamp through comparison, sorting, saving and a change on a writable
 * copy. The second makes sure that the data functions leave the caller's memory as it was.
 */
#include "types/kinds/refnums/TDPolyKQ.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/VisitedKind.h"

TEST(TDPolyKQ, IsToldApartByItsTimeStamp)
{
    const StartedTypes types;
    // The stamps sort as signed numbers: 0x80000000 counts as -2147483648 and therefore comes
    // before 5, although it is larger as an unsigned number.
    const TDRPolyKQ five(5), seven(7), last(0x80000000);
    EXPECT_EQ(five, TDRPolyKQ(5));
    EXPECT_EQ(five.CmpTD(seven, 0), 1u);
    EXPECT_LT(five.CompareForSorting(seven), 0);
    EXPECT_GT(five.CompareForSorting(last), 0);
    EXPECT_EQ(VisitedKind::Of(five), "PolyKQ");

    // The record is its length of 8 bytes, the type code 00F2 and the stamp in four bytes.
    EXPECT_EQ(FlatRecord(seven), "000800F200000007");
    EXPECT_EQ(ReadRecord("000800F200000007"), seven);

    // The change happens on a writable copy, and checking it in gives the descriptor that equals
    // the one built with 7 directly.
    TDWPolyKQ changed(five.CloneOrCheckOut());
    changed.SetTimeStamp(7);
    EXPECT_EQ(changed.CheckIn(), seven);
    EXPECT_EQ(TDRPolyKQ().GetTimeStamp(), 0u);
}

TEST(TDPolyKQ, RefusesData)
{
    DebugLines lines;
    const TDRPolyKQ td(5);
    // The value 9 is a marker. It must still be there after the calls that get this address, and
    // the reader must not have consumed a byte.
    uint8_t datum = 9;
    EXPECT_EQ(td.DataSize(), 0);
    EXPECT_EQ(td.InflateDefData(&datum, kForNewDatum, kClearsFirst), kArgErr);
    EXPECT_EQ(td.DeflateData(&datum, &datum + 1, 1), 0);
    EXPECT_EQ(td.FlatDataSize(nullptr, &datum), 0);
    int32_t used = 0;
    EXPECT_EQ(ReadFlatData(td, "0102", &datum, 1, GetNonSwappingEndianizer(), &used), kArgErr);
    EXPECT_EQ(used, 0);
    EXPECT_EQ(datum, 9);
    // Five data calls lead to four reports, so at least one of them is silent.
    EXPECT_EQ(lines.Take().size(), 4u);
}
