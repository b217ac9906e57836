/*
 * Checks how .NET type names are parsed and compared, and how refnum types use them as their
 * identity. A name is first split into type and assembly, then stored in an id together with a
 * context. Checking in an id yields a shared instance, so several tests compare pointers to prove
 * that two ids are equal. The last tests write ids to buffers and read them back, including
 * shortened and older records.
 */
#include "types/kinds/refnums/TDDotNet.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/VisitedKind.h"

// The contexts are just two different addresses to compare. Nothing may read through them.
static const JQContext* const kContext = reinterpret_cast<const JQContext*>(0x1000);
static const JQContext* const kOtherContext = reinterpret_cast<const JQContext*>(0x2000);

TEST(DNTypeName, IsTakenApart)
{
    // The rows cover default values, spaces around the parts, and keys in any letter case. In the
    // last row the comma inside [[N.I, IA]] doesn't split the name, and the empty part and the
    // unknown key are skipped.
    const struct {
        const char *text, *nameSpace, *shortName, *assembly, *normal;
    } cases[] = {
        {"T, A", "", "T", "A", "T, A, Version=0.0.0.0, Culture=neutral, PublicKeyToken=null"},
        {"Ns.T , A , Version = 1.2 , culture=en-US, PUBLICKEYTOKEN=ab12", "Ns", "T", "A",
         "Ns.T, A, Version=0.0.0.0, Culture=en-US, PublicKeyToken=ab12"},
        {"N.L`1[[N.I, IA]], LA,,Other=x", "N", "L`1[[N.I, IA]]", "LA", "N.L`1[[N.I, IA]], LA, Version=0.0.0.0, Culture=neutral, PublicKeyToken=null"},
    };
    for (const auto& c : cases) {
        DNTypeName type;
        ASSERT_EQ(DNTypeName::Parse(c.text, &type), kNoErr) << c.text;
        EXPECT_EQ(type.fullText, c.text);
        EXPECT_EQ(type.GetNamespace(), c.nameSpace);
        EXPECT_EQ(type.GetShortName(), c.shortName);
        EXPECT_EQ(type.assembly.name, c.assembly);
        type.Normalize();
        EXPECT_EQ(type.fullText, c.normal);
    }
    DNTypeName type;
    // The assembly must come directly after the type, so "T, Version=1.0, A" fails although it
    // names one. A comma at the end is refused too, while an empty part in the middle was accepted
    // above.
    for (const char* const text : {"", "T", "T, ", "Ns., A", ", A", "T, A,", "T, A, B", "T, ,A", "T, Version=1.0", "T, Version=1.0, A"})
        EXPECT_EQ(DNTypeName::Parse(text, &type), kArgErr) << text;
}

TEST(DNTypeName, Compares)
{
    const auto assembly = [](const char* text) {
        DNAssemblyName name;
        EXPECT_EQ(DNAssemblyName::Parse(text, &name), kNoErr);
        return name;
    };
    // Version numbers that aren't given are -1, so 1.2 becomes {1, 2, -1, -1} and differs from
    // 1.2.0.0.
    EXPECT_EQ(assembly("A, Version=1.2").version, (std::array<int32_t, 4>{1, 2, -1, -1}));
    EXPECT_TRUE(AreEqual(assembly("A"), assembly("a, Version=2.0"), false));
    EXPECT_FALSE(AreEqual(assembly("A"), assembly("a, Version=2.0"), true));
    // An empty token and NULL mean the same. With both stated, the differing versions no longer
    // make the names unequal, as they did one line above.
    EXPECT_TRUE(AreEqual(assembly("A, PublicKeyToken="), assembly("a, Version=2.0, PublicKeyToken=NULL"), true));
    // Names sort in descending order but versions in ascending order. A missing version is -1 and
    // so comes before 0.
    EXPECT_EQ(Compare(assembly("A"), assembly("B")), 1);
    EXPECT_EQ(Compare(assembly("B"), assembly("A")), -1);
    EXPECT_EQ(Compare(assembly("A, Version=1.0"), assembly("A, Version=2.0")), -1);
    EXPECT_EQ(Compare(assembly("A"), assembly("A, Version=0")), -1);
}

namespace {
// Builds an id and checks it in, so that equal ids come back as the same instance. A null name
// leaves the id without a type name.
TDRDotNetDAZu Id(const char* typeName, const JQContext* context = kContext)
{
    const TDWDotNetDAZu id(context);
    DNTypeName name;
    if (typeName) {
        EXPECT_EQ(DNTypeName::Parse(typeName, &name), kNoErr);
        EXPECT_EQ(TDWDotNetDAZu(id).SetTypeName(name), kNoErr);
    }
    return TDRDotNetDAZu(id.CheckIn());
}
TDR Refnum(const TDRDotNetDAZu& id) { return TDRRefnum(id); }
}  // namespace

TEST(TDDotNet, IsKnownByItsTypeAndContext)
{
    const StartedTypes types;
    const DebugLines reports;
    const TDRDotNetDAZu id = Id("Ns.T, A, Version=1.0.0.0"), other = Id("Ns.U, A"), none = Id(nullptr);
    // Letter case and version don't belong to the identity, but the context on the next line does.
    EXPECT_EQ(id.GetDAZuImpPtr(), Id("ns.t, a, Version=2.0.0.0").GetDAZuImpPtr());
    EXPECT_NE(id.GetDAZuImpPtr(), Id("Ns.T, A", kOtherContext).GetDAZuImpPtr());
    EXPECT_FALSE(none.HasTypeName());
    const auto compare = [](const TDROMId& a, const TDROMId& b, int32_t flags) { return a.GetDAZuImpPtr()->DAZuCmpCore(b.GetDAZuImpPtr().Get(), flags); };
    // With kDAZuAllowRelated, another type of the same context might still be converted. A
    // different context rules that out even for the same type name.
    EXPECT_EQ(compare(id, other, kDAZuAllowRelated), kDiffConvert);
    EXPECT_EQ(compare(id, other, 0), kDiffClass);
    EXPECT_EQ(compare(id, Id("Ns.T, A", kOtherContext), kDAZuAllowRelated), kDiffClass);
    EXPECT_EQ(none.GetDAZuImpPtr()->CompareForSorting(id.GetDAZuImpPtr().Get()), -1);
    EXPECT_EQ(Refnum(id).CmpTD(Refnum(other), kCmpAnyObject), 0u);
    EXPECT_NE(Refnum(id).CmpTD(Refnum(other), 0), 0u);
    // Given null arguments, both factories return null instead of an empty instance.
    EXPECT_EQ(DAZuFactoryOf(kRefDotNet)->CreateNewInstance(kRefDotNet, nullptr), nullptr);
    EXPECT_EQ(RefnumFactoryOf(kRefDotNet)->CreateNewInstance(nullptr, nullptr), nullptr);
}

TEST(TDDotNet, ObjectsStayInTheirContext)
{
    const StartedTypes types;
    const TDR type = Refnum(Id("T, A"));
    // A null context is accepted like the type's own one. The foreign context must store 0, and
    // the initial 7 would show a copy that was never written.
    for (const auto& [context, expected] : {std::pair{kContext, 42u}, std::pair{kOtherContext, 0u}, std::pair{static_cast<const JQContext*>(nullptr), 42u}}) {
        const uint32_t source = 42;
        uint32_t copy = 7;
        EXPECT_EQ(type.CopyData(&source, &copy, context, 0), kNoErr);
        EXPECT_EQ(copy, expected);
    }
}

TEST(TDDotNet, IsSavedAndRead)
{
    const StartedTypes types;
    const DebugLines reports;
    for (const uint32_t version : {0x08104008u, kThisVersion})
        for (const char* const name : {"Ns.T, A", "Ns.TU, AB, Culture=de", static_cast<const char*>(nullptr)}) {
            const TDRDotNetDAZu id = Id(name);
            HandleOutputBuf out(0);
            TDDataWriter writer(&out, version, GetNonSwappingEndianizer());
            int32_t size = 0;
            EXPECT_EQ(id.GetDAZuImpPtr()->GetFlatSizeForSaving(&size, &writer), kNoErr);
            EXPECT_EQ(id.GetDAZuImpPtr()->FlattenDAZuPartsForSaving(&writer), kNoErr);
            const UHandle flat = out.GetHandle(false);
            // The size is asked for separately from the writing, so both must count the same
            // bytes.
            EXPECT_EQ(DSGetHandleSize(flat), uint32_t(size));
            // Cuts the record one byte at a time. Just the full length may give back the same id;
            // a shorter one must give null or a different id.
            for (int32_t length = size; length >= 2; length--) {
                MemInputBuf in(*flat, length);
                TDDataReader reader(&in, version, kContext, GetNonSwappingEndianizer(), 0);
                const TDOMIdImpPtr read = ConstructEltDAZu(&reader);
                EXPECT_EQ(read && read->IsSameAs(*id.GetDAZuImpPtr()), length == size) << length;
            }
        }
}

TEST(TDDotNet, ReadsOldRecordsWithoutATypeName)
{
    const StartedTypes types;
    const struct {
        // The fourth byte tells which names follow: 0 for none, 1 for the assembly, 2 for the
        // type. Each name is a length byte and its text. Bytes that a row leaves out are zero.
        uint8_t record[6];
        MgErr err;
    } cases[] = {
        {{0, kRefDotNet, 1, 0}, kNoErr},
        {{0, kRefDotNet, 1, 1, 1, 'A'}, kNoErr},  // only an assembly
        {{0, kRefDotNet, 1, 2, 1, 'T'}, kArgErr}, // a type without an assembly
    };
    for (const auto& c : cases) {
        MemInputBuf in(c.record, sizeof c.record);
        TDDataReader reader(&in, 0x08104008, kContext, GetNonSwappingEndianizer(), 0);
        const TDOMIdImpPtr read = ConstructEltDAZu(&reader);
        EXPECT_EQ(read != nullptr, c.err == kNoErr) << int(c.record[3]);
        // An assembly alone doesn't count as a type name, so the id that was read must still say
        // that it has none.
        EXPECT_FALSE(read && TDRDotNetDAZu(TDROMId(read)).HasTypeName());
    }
}
