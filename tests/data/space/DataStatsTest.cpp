/*
 * Checks three functions that walk through nested data by their type: one adds up handles and
 * bytes, one calls a procedure for the parts, and one tells whether a datum is still the empty
 * default. The data come from hex digits, and tables give the expected results.
 */
#include "data/space/DataStats.h"
#include "support/DebugLines.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"

TEST(CompleteDataSize, CountsBlocksAndTheirBytes)
{
    const AlignedTypes types;
    const TDR texts = TDRArray(1, GetStringTD());
    const struct {
        const char* name;
        TDR type;
        const char* datum;
        // The bytes are those of the plain values and of the blocks behind handles; the slot of an
        // outermost handle isn't counted. The array of two texts takes 4 + 2 * 4 = 12 bytes,
        // because the slots of its elements lie in its block, and its texts add 5 and 6. An empty
        // text has no block and adds nothing.
        int32_t handles, bytes;
    } cases[] = {
        {"number", GetiL(), "00000001", 0, 4},
        {"text", GetStringTD(), "00000006" "414243444546", 1, 10},
        {"no text", GetStringTD(), "00000000", 0, 0},
        {"numbers", TDRArray(1, GetiL()), "00000002" "00000001" "00000002", 1, 12},
        {"texts", texts, "00000002" "0000000141" "000000024242", 3, 12 + 5 + 6},
        {"record", TDRCluster(TDWCluster(nullptr) << GetiL() << texts), "00000001" "00000001" "0000000141", 2, 4 + 8 + 5},
        {"block", TDRRepeatedBlock(TDWRepeatedBlock(2, GetStringTD(), nullptr)), "0000000141" "0000000141", 2, 10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestDatum datum(c.type, c.datum);
        // Start values that no case expects, so a result that was never written shows up.
        int32_t handles = -1, bytes = -1;
        CompleteDataSize(datum.Data(), c.type.DataSize(), c.type, &handles, &bytes);
        EXPECT_EQ(handles, c.handles);
        EXPECT_EQ(bytes, c.bytes);
        // Both results are optional.
        CompleteDataSize(datum.Data(), c.type.DataSize(), c.type, nullptr, nullptr);
    }
}

TEST(DSVisitProc, VisitsBeforeOrAfterTheInside)
{
    const AlignedTypes types;
    const TDR texts = TDRArray(1, GetStringTD());
    TestDatum datum(texts, "00000002" "0000000141" "0000000142");
    for (const bool postOrder : {false, true}) {
        std::string order;
        // Receives the string as its context and appends one letter per visit, A for the array and
        // s for a text, so the string records the order.
        const DataVisitProc visit = [](void* context, void*, const TDR& type) { *static_cast<std::string*>(context) += type.IsArray() ? 'A' : 's'; };
        // The datum is a single handle, so its memory ends after 4 bytes. The result 3 counts the
        // visits: one array and two texts.
        EXPECT_EQ(DSVisitProc(visit, postOrder, &order, texts, datum.Data(), static_cast<uint8_t*>(datum.Data()) + 4), 3);
        EXPECT_EQ(order, postOrder ? "ssA" : "Ass");
    }
}

TEST(IsDefaultDefaultValue, KnowsEmptyDataOfEveryKind)
{
    const AlignedTypes types;
    const TDR matrix = TDRArray(2, GetiL()), record = TDRCluster(TDWCluster(nullptr) << GetiL() << GetStringTD());
    const struct {
        const char* name;
        TDR type;
        const char* datum;
        // A matrix of 0 by 5 has no elements, but it isn't the default, since one size differs
        // from 0. CompareDataTDR, in contrast, treats such matrices as equal.
        int32_t isDefault;
    } cases[] = {
        {"zero", GetiL(), "00000000", 1},
        {"number", GetiL(), "00000001", 0},
        {"no sizes", matrix, "00000000" "00000000", 1},
        {"one size", matrix, "00000000" "00000005", 0},
        {"empty record", record, "00000000" "00000000", 1},
        {"text in a record", record, "00000000" "0000000141", 0},
        {"block", TDRRepeatedBlock(TDWRepeatedBlock(2, GetuB(), nullptr)), "0001", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestDatum datum(c.type, c.datum);
        EXPECT_EQ(IsDefaultDefaultValue(c.type, datum.Data()), c.isDefault);
    }
    // Even a variant that was just made doesn't count as a default value.
    EXPECT_EQ(IsDefaultDefaultValue(TDWOleVariant().CheckIn(), TestDatum(TDWOleVariant().CheckIn()).Data()), 0);
}
