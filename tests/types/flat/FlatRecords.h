// Handmade flat records, one for each kind and attribute, and the types that they describe.
#pragma once
#include "types/core/saved/FlatBytes.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <gtest/gtest.h>

namespace {
// For types whose size is set after construction. In the String row the size 10 becomes the word
// pair 0000000A behind the type code.
TDR Sized(TDWStringBase td, int32_t size)
{
    td.SetSize(size);
    return TDR(td);
}

// Its record shows where the parts go. The type word C8F0 is the code F0 with 8000 for the mark
// bit, 4000 for the label and 0800 for the extra words. Then come the count 0001, the pattern
// 0FFF, the terminal flags 8100, the Int32, the two extra words and the label "f".
TDR Function()
{
    TDWFunction td("f");
    td.SetConPanePattern(0x0FFF);
    td.SetFunctionFlags(kFunctionExtraWords);
    // The values 1 and 2 aren't plain words in the record. Each has a small record of its own,
    // 0008 00F2 and the value, between the terminals and the label.
    td.SetExtraFlagWords(1, 2);
    // There is one set of flags for the one terminal that is appended below. In the record the
    // flags stand before the terminal's type.
    EXPECT_EQ(td.AppendTerminalFlags((kTerminalDynamicDispatch | kTerminalOutput)), kNoErr);
    td << GetiL();
    td.SetMarkBit(true);
    return TDR(td);
}

// Gives an Int32 with a label and a typedef. In the record the typedef is the outer part and
// carries the label: 40F1, the flags, the name, then a plain 0004 0003 and the label. The rows
// that put a label or a second typedef inside must be read as this same type.
TDR Alias(const char* name, int32_t flags, const char* label)
{
    TDWInt32 td(label);
    td.SetTypedef(TDRTypedef(QualifiedName(name), flags));
    return TDR(td);
}

TDR Events()
{
    TDWEventRegRefnum td(nullptr);
    // A handle to the DAZu that td holds, so events added through it are part of td when it is
    // returned.
    TDWEventRegDAZu events(td.GetDAZu());
    // In the record the event is 0008 0001 00000002 and then the record of its type. The 0008
    // counts itself and the two numbers, but not the type.
    EXPECT_EQ(events.AddEvent({1, 2, GetiL()}), kNoErr);
    EXPECT_EQ(events.AddEvent({3, 4, GetBoolTD()}), kNoErr);
    return TDR(td);
}

TDR Instrument()
{
    TDWIVIRefnum td("Scope");
    TDWIVIOMId id(td.GetDAZu());
    // The subtype becomes the words 0007 0003 after the name of the instrument.
    EXPECT_EQ(id.AddSubType({7, TDRBasicDAZu(kRefDevice)}), kNoErr);
    return TDR(td);
}

TDR InstrumentOfNamelessSession()
{
    TDWIVIRefnum td("Scope");
    TDWIVIOMId id(td.GetDAZu());
    // A session without a name still takes a word of 0000 after its kind 000E. The second subtype
    // follows so that a reader which misses this word would go wrong at 0008.
    EXPECT_EQ(id.AddSubType({7, TDROMId(TDIOOMIdImp(kRefVisa, nullptr).CheckIn())}), kNoErr);
    EXPECT_EQ(id.AddSubType({8, TDRBasicDAZu(kRefDevice)}), kNoErr);
    return TDR(td);
}

TDR OutsideObject()
{
    TDWJQObjRefnum td(5, GetiL());
    TDJQObjDAZuImp& id = *TDWJQObjDAZu(td.GetDAZu()).Imp();
    // With an outside class and a type the flags word is 0003: 0001 tells that a type follows,
    // 0002 that the kind and the name of the outside class do. The kind is stored as a string of
    // four characters, 04514D5254, behind the number 2, and the name comes last.
    id.SetExternalKind(MakeQuadChar("QMRT"));
    EXPECT_EQ(id.SetQualifiedName(QualifiedName("ab")), kNoErr);
    return TDR(td);
}

TDR Automation()
{
    TDWAutoRefnum td(TDImpPtr(new TDAutoRefnumImp));
    const TDWAutoDAZu id = td.GetAutoDAZu();
    id.Imp()->ChangeContent().numbersFlag = 1;
    // The number 2 and the GUID are written in this order, high bytes first, so the GUID begins
    // with 00000001 0002 0003 and goes on with its eight single bytes. The 9 of number1 follows at
    // the end.
    EXPECT_EQ(id.Imp()->SetGUID(2, {1, 2, 3, {1, 2, 3, 4, 5, 6, 7, 8}}), kNoErr);
    id.Imp()->ChangeContent().number1 = 9;
    return TDR(td);
}

TDR AutomationOfNumbers()
{
    TDWAutoRefnum td(TDImpPtr(new TDAutoRefnumImp));
    TDAutoDAZuImp::Content& content = td.GetAutoDAZu().Imp()->ChangeContent();
    // Without a GUID the two numbers are next to each other in the record, as 00000009 0000000A.
    content.number1 = 9, content.number2 = 10;
    return TDR(td);
}
enum RecordUse { kBothWays, kOnlyRead };  // kOnlyRead: only other engines or old versions write this record

// One row serves both directions: the reader turns record into td(), the writer td() into record.
// Rows are built positionally, so a row that needs its own version must also give its use.
struct FlatRecordCase {
    const char* name;
    const char* record;
    // A function and not a finished type, because the table is filled before main() runs and types
    // can be built only once a StartedTypes exists.
    TDR (*td)();
    RecordUse use = kBothWays;
    uint32_t version = gJQAPIVersion;
};
// A record begins with its size in bytes, which counts the size word itself, and the type word.
// The label, if there is one, comes last. For Int32 this gives 0008, then 4003 (4000 for the
// label, 3 for the code), the length 02 with "ab", and a zero that makes the size even. Rows for
// both ways must match the writer to the last pad byte.
const FlatRecordCase kFlatRecords[] = {
    {"Int32", "0008 4003 026162 00", [] { return TDR(TDRInt32("ab")); }},
    {"Void", "0004 0000", [] { return GetVoidTD(); }},
    {"Enum", "000C 0015 0002 0161 026263 00", [] { return TDR(TDRUInt8(TDREnum(TDWEnum() << "a" << "bc"), nullptr)); }},
    {"Units", "000A 001A 0001 0002 FFFF", [] {
        TDWFloat64 td;
        // The pair follows the count 0001 as 0002 FFFF, so a negative number is kept as a signed
        // 16-bit word.
        td.SetUnits(TDRUnits(TDWUnits() << std::pair(2, -1)));
        return TDR(td);
    }},
    {"MarkedBoolean", "0004 8021", [] {
        TDWBoolean td(nullptr);
        td.SetMarkBit(true);
        return TDR(td);
    }},
    {"String", "0008 0030 0000000A", [] { return Sized(TDWString(nullptr), 10); }},
    {"StringOfOldCode", "0008 0031 FFFFFFFF", [] { return GetStringTD(); }, kOnlyRead},
    {"Tag", "000A 0037 FFFFFFFF 0003", [] { return TDR(TDRTag(3)); }},
    {"UserDefinedTag", "000C 0037 FFFFFFFF 0005 0163", [] { return TDR(TDRUserDefinedTag(ConstPStr("\1c"))); }},
    {"Array", "0012 0040 0002 FFFFFFFF 80000003 0004 0003", [] {
        // The number of dimensions must be set before dimension 1 can get its size. Dimension 0 is
        // left alone and appears as FFFFFFFF in the record.
        TDWArray td(TDImpPtr(new TDArrayImp(GetiL().GetTDImpPtr())));
        EXPECT_EQ(td.SetNumDims(2), kNoErr);
        EXPECT_EQ(td.SetDimSize(1, int32_t(0x80000003)), kNoErr);
        return TDR(td);
    }},
    {"Cluster", "0010 4050 0002 0004 0003 0004 0021 0163", [] { return TDR(TDRCluster(TDWCluster("c") << GetiL() << GetBoolTD())); }},
    {"PtrTo", "0008 0083 0004 0003", [] { return TDR(TDWPtrTo(GetiL(), nullptr)); }},
    {"Function", "0020 C8F0 0001 0FFF 8100 0004 0003 0008 00F2 00000001 0008 00F2 00000002 0166", Function},
    {"Typedef", "0010 40F1 00000007 0154 0004 0003 0178", [] { return Alias("T", 7, "x"); }},
    {"TypedefOfLabelled", "0010 00F1 00000007 0154 0006 4003 0179", [] { return Alias("T", 7, "y"); }, kOnlyRead},
    {"TypedefOfTypedef", "001A 40F1 00000007 0154 000E 00F1 00000008 0155 0004 0003 0178", [] { return Alias("T", 7, "x"); }, kOnlyRead},
    {"Waveform", "0006 0054 0002", [] { return TDR(TDRInt16Waveform(nullptr)); }, kOnlyRead},
    {"Queue", "000A 0070 0012 0004 0003", [] { return TDR(TDRQueueRefnum(GetiL(), nullptr)); }},
    {"QueueOfAnything", "0008 4070 0012 0178", [] { return TDR(TDRQueueRefnum(TDR(), "x")); }},
    {"Occurrence", "0006 0070 0004", [] { return TDR(TDROccurrenceRefnum(nullptr)); }},
    {"Visa", "000A 0070 000E 03616263", [] { return TDR(TDRVisaRefnum("abc")); }},
    {"UserDefined", "000A 0070 0014 0161 0162", [] { return TDR(TDRUserDefinedRefnum("a", "b")); }},
    {"Task", "0012 0070 0015 054651444151 045461736B00", [] { return TDR(TDRSampraRefnum("Task")); }},
    {"Instrument", "0012 0070 000F 0B 0553636F7065 0007 0003 00", Instrument},
    {"InstrumentOfNamelessSession", "0018 0070 000F 11 0553636F7065 0007 000E 0000 0008 0003 00", InstrumentOfNamelessSession},
    {"Events", "0022 0070 0017 001C 0002 0008 0001 00000002 0004 0003 0008 0003 00000004 0004 0021", Events},
    {"Object", "000A 0070 0008 0005 0000", [] { return TDR(TDRJQObjRefnum(5)); }},
    {"ObjectOfNothing", "000E 0070 0008 0005 0001 0004 0000", [] { return TDR(TDRJQObjRefnum(5)); }, kOnlyRead},
    {"ObjectOfOutsideClass", "001A 0070 0008 0005 0003 0004 0003 00000002 04514D5254 026162", OutsideObject},
    {"ObjectWithExchangedFlags", "000E 0070 0008 0005 0100 0004 0003", [] { return TDR(TDRJQObjRefnum(5, GetiL())); }, kOnlyRead, 0x08002130},
    {"Automation", "0020 0070 0007 19 10 00000002 00000001 0002 0003 0102030405060708 00000009", Automation},
    {"AutomationOfNumbers", "0010 0070 0007 09 01 00000009 0000000A", AutomationOfNumbers},
    {"ClassInstance", "0010 0070 001E 0000 00000000 03612E62", [] { return TDR(TDRUDClassInst(0, nullptr, ConstPStr("\3a.b"), nullptr)); }},
    {"OldRootClass", "0018 0070 001E 0000 00000000 0B466C6F77204F626A656374", [] { return TDR(TDRRefnum(TDRUDClassInstDAZu::ConstructUltBaseClass())); }, kOnlyRead, 0x08006021},
};
}  // namespace
