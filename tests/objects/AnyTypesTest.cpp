// Random data of random types from the whole catalogue. What is written can be read, what is copied is equal, and nothing is left behind,
// even if memory runs out in the middle or the bytes are damaged.
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/CompareData.h"
#include "data/space/FlatString.h"
#include "data/space/WholeCopy.h"
#include "data/variants/VariantPrimitives.h"
#include "data/waveforms/MeasureClasses.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "objects/StartedClasses.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatWriter.h"
#include "types/flat/OldTypeForm.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

namespace {

// Fixture for random checks. Each step is a static function with the same signature, so that Run
// can draw steps from a table. One type and one datum pass through all the steps of a run, so a
// step works on copies of its own and must leave the datum as it got it: a later step compares its
// results with that same datum.
class AnyTypes : public testing::Test {
public:
    AnyTypes()
    {
        // The members exist before this body runs and are destroyed after the destructor's body,
        // so the hooks set here are in place only while m_classes is alive.
        SetDSAlignment(8);
        SetMDTManagerForTDCore(GetMDTManager());
        SetReadOldTDProc(DoReadOldTD);
        SetWriteOldTDProc(DoWriteOldTD);
    }
    // Takes back the hooks and the manager that the constructor set, so that tests which run later
    // in the same process don't reach them.
    ~AnyTypes() override
    {
        SetReadOldTDProc(nullptr);
        SetWriteOldTDProc(nullptr);
        SetMDTManagerForTDCore(nullptr);
    }

protected:
    static bool IsCluster(const TDR& type) { return type.GetTypeCode() == kTCCluster; }
    // Returns whether the type's data can be saved. Addresses and the data of libraries mean nothing in a file.
    static bool IsForPrograms(const TDR& type)
    {
        const int32_t code = type.GetTypeCode();
        // Judges only the outermost type. Types that contain others pass this line and are judged
        // by their contents below.
        if (type.IsUDClassInst() || code == kTCVoid || code == kTCCStr || code == kTCPStr || code == kTCSubString || code == kTCArrayDataPtr || code == kTCSubArray || code >= kTCPtr ||
            (code >= kTCBlock && code < kTCRefnum))
            return false;
        // An array is as good as its element type, and a cluster needs all its fields to pass: one
        // pointer deep inside refuses the whole type. A cluster without fields passes.
        if (type.IsArray())
            return IsForPrograms(TDRArrayBase(type).GetEltTD());
        if (!IsCluster(type))
            return true;
        const TDRCluster cluster(type);
        for (uint32_t i = 0; i < cluster.GetNumElts(); i++)
            if (!IsForPrograms(cluster.GetEltTD(i)))
                return false;
        return true;
    }
    // Returns whether the type contains variants, which old versions can't save.
    static bool HoldsVariants(const TDR& type)
    {
        if (type.IsArray())
            return HoldsVariants(TDRArrayBase(type).GetEltTD());
        // A type that is neither a cluster nor an MDT leaves this null, and the loop's condition
        // tests it before it asks for the number of fields. For an MDT, the search goes on in the
        // cluster that represents its data.
        const TDRCluster cluster(IsCluster(type) ? type : type.IsMDT() ? GetClusterForClustUDClassOrMeasData(type) : TDR());
        bool any = type.IsJqVariant();
        for (uint32_t i = 0; cluster && i < cluster.GetNumElts(); i++)
            any |= HoldsVariants(cluster.GetEltTD(i));
        return any;
    }
    // Draws numbers until one belongs to a type that can be saved. Half of the draws are limited
    // to the first 27 entries, so each of these comes up far more often than a later one: about 1
    // draw in 51, against 1 in 944.
    static TDR FromCatalogue(Sequence& sequence)
    {
        constexpr uint32_t kLast = 471;
        for (;;) {
            DebugLines unknown;
            const TDR type = GetOldTDTableEntryHack(int32_t(sequence.OneIn(2) ? sequence.Below(27) : sequence.Below(kLast + 1)));
            if (type && IsForPrograms(type))
                return type;
        }
    }
    // Makes a type by recursion: of six kinds, one is an array, one a cluster, one a string, and
    // the other three are taken from the catalogue. Each level of nesting uses up one of the
    // levels; at 0 only the catalogue is left, which ends the recursion.
    static TDR SomeType(Sequence& sequence, int levels = 3)
    {
        const uint32_t kind = levels ? sequence.Below(6) : 5;
        if (kind == 0) {
            TDWArray array(int32_t(1 + sequence.Below(3)), SomeType(sequence, levels - 1));
            // One draw decides for all dimensions: 0 gives each a fixed size from 1 to 3, 1 gives
            // each a plain limit from 1 to 3, and 2 or 3 sets no limits. So about half of the
            // arrays are limited.
            const uint32_t limits = sequence.Below(4);
            for (uint32_t i = 0; i < array.GetNumDims() && limits < 2; i++)
                EXPECT_EQ(array.SetDimSize(i, limits ? int32_t(1 + sequence.Below(3)) : FixedSize(int32_t(1 + sequence.Below(3)))), kNoErr);
            return array.CheckIn();
        }
        if (kind == 1) {
            // Has 0 to 3 fields, so the empty cluster is tested too.
            TDWCluster cluster(nullptr);
            for (uint32_t fields = sequence.Below(4); fields; fields--)
                cluster << SomeType(sequence, levels - 1);
            return cluster.CheckIn();
        }
        if (kind == 2)
            return TDRString(nullptr, sequence.OneIn(2) ? 5 : FixedSize(3));
        return FromCatalogue(sequence);
    }

    // Gives each dimension a size from 0 to 3 and fills the elements one by one. The type may have
    // at most 8 dimensions, which is the room in sizes; the arrays that SomeType builds have up to
    // three.
    static void FillArray(Sequence& sequence, const TDR& type, UHandle* array, int levels)
    {
        const auto& imp = static_cast<const TDArrayImp&>(*TDRArrayBase(type).Imp());
        int32_t sizes[8] = {};
        for (uint32_t i = 0; i < imp.NumDims(); i++)
            sizes[i] = int32_t(sequence.Below(4));
        EXPECT_EQ(imp.TakeSizes(sizes, array), kNoErr);
        const ArrayBlock elements(imp);
        // Read back from the block instead of multiplied from the drawn sizes, so that the loop
        // covers just the elements that TakeSizes made. A null handle counts as no elements.
        const int32_t count = *array ? NArrayElts(int32_t(imp.NumDims()), reinterpret_cast<const int32_t*>(**array), nullptr) : 0;
        for (int32_t i = 0; i < count; i++)
            Fill(sequence, TDRArrayBase(type).GetEltTD(), elements.At(*array, uint32_t(i)), levels);
    }
    // Fills the datum with random values. References and other data that programs can't make keep their default value.
    static void Fill(Sequence& sequence, const TDR& type, void* datum, int levels = 2)
    {
        // The branches below are tried in order, and a type that fits none keeps its value.
        // Arrays, clusters and MDTs hand their parts back to Fill with the same levels; only a
        // variant uses one up.
        static constexpr double kNumbers[] = {0, 1, -1, 2.5, 100, 1e6, -7, 255, 65535, 1e-3};
        const JQDataPtr value(type, datum);
        if (type.IsArrayOnly()) {
            FillArray(sequence, type, static_cast<UHandle*>(datum), levels);
        } else if (IsCluster(type)) {
            const TDRCluster cluster(type);
            for (uint32_t i = 0; i < cluster.GetNumElts(); i++)
                Fill(sequence, cluster.GetEltTD(i), cluster.GetEltDataPtr(i, datum), levels);
        } else if (type.IsMDT()) {
            // If the type comes back unchanged, there is nothing further inside, and another call
            // of Fill with it would never end.
            const TDR inside = GetClusterForClustUDClassOrMeasData(type);
            if (inside != type)
                Fill(sequence, inside, datum, levels);
        } else if (type.IsNumeric()) {
            // Enums get 0, because the other numbers, such as 255 or -7, may not stand for any of
            // their items.
            value.SetDatumFromDouble(type.HasEnum() ? 0 : sequence.OneOf(kNumbers));
        } else if (type.IsTimestamp()) {
            value.SetDatumFromDouble(double(sequence.Below(1'000'000)));
        } else if (type.IsBool()) {
            // A bool can be wider than one byte. All bytes are cleared and the last one gets 0 or
            // 1, so a bool of two bytes becomes 00 00 or 00 01, without leftovers in the first
            // byte.
            std::memset(datum, 0, size_t(type.DataSize()));
            static_cast<uint8_t*>(datum)[type.DataSize() - 1] = uint8_t(sequence.Below(2));
        } else if (type.IsStringOnly()) {
            // Up to five copies of one character. Two of the characters must be escaped in XML,
            // and one isn't ASCII. The text goes in by conversion, not by a plain copy, because
            // the target may have a limit: five characters can meet a string with a fixed size of
            // 3.
            const LText text(std::string(sequence.Below(6), "a<&\xE4 \n"[sequence.Below(6)]));
            EXPECT_EQ(GetStringTD().CopyDataConvert(type, &text.h, datum, 0), kNoErr);
        } else if (type.IsPath()) {
            const PathRef path(sequence.OneIn(2) ? "/c/data/a" : "b", PathRef::kStringUnix);
            EXPECT_EQ(path.CopyToPath(static_cast<Path*>(datum)), kNoErr);
        } else if (type.IsJqVariant() && levels) {
            // Both the new type and its filling get one level less. With the default of 2, a
            // variant can contain a filled variant, but a third one inside keeps its default
            // value.
            const TDR inside = SomeType(sequence, levels - 1);
            TestDatum content(inside);
            Fill(sequence, inside, content.Data(), levels - 1);
            EXPECT_EQ(SetJqVariantSlotContents(static_cast<JqVariant**>(datum), content.Data(), inside), kNoErr);
        }
    }

    static MgErr Write(const TDR& type, void* datum, uint32_t version, const Endianizer* order, LText* flat)
    {
        return FlattenInLStrCore(&flat->h, type, datum, version, 0, order);
    }
    static MgErr Read(const LText& flat, const TDR& type, void* datum, uint32_t version, const Endianizer* order)
    {
        return UnFlattenFromLStr(flat.h, type, datum, nullptr, version, true, order, nullptr, false);
    }
    static void ExpectEqual(const TDR& type, TestDatum& a, TestDatum& b, const char* how)
    {
        // Compares in two ways. If the library's comparison overlooked a difference, it could
        // still show in the Digits of the two data.
        EXPECT_EQ(CompareDataTDR(type, a.Data(), b.Data(), false, false), 0) << how;
        EXPECT_EQ(a.Digits(), b.Digits()) << how;
    }

    // VerifyData returns a set of flags. Two of them are masked out, and any other flag fails the
    // test.
    static void ExpectSound(const TDR& type, TestDatum& datum)
    {
        constexpr int32_t kOfBoundedArrays = kArrayNotBounded | kArrayWrongCount;  // bounded arrays are always reported with these
        EXPECT_EQ(type.VerifyData(datum.Data(), nullptr) & ~kOfBoundedArrays, 0);
    }

    static void ThroughAString(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        // One version and one byte order are drawn for writing and reading together, because the
        // reader has to undo exactly what the writer did.
        const uint32_t version = sequence.OneIn(2) || HoldsVariants(type) ? kFlatDataVersion : kOldFlatDataVersion;
        const Endianizer* const order = sequence.OneIn(2) ? GetNonSwappingEndianizer() : GetSwappingEndianizer();
        LText flat;
        TestDatum read(type);
        EXPECT_EQ(Write(type, datum.Data(), version, order, &flat), kNoErr);
        EXPECT_EQ(Read(flat, type, read.Data(), version, order), kNoErr);
        ExpectEqual(type, datum, read, "through a string");
    }
    static void Copied(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        TestDatum copy(type);
        // The target gets random contents first, so CopyData has to replace existing strings and
        // arrays of other sizes. The conversion further down starts from default data, which
        // covers the other case.
        Fill(sequence, type, copy.Data());
        EXPECT_EQ(type.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        ExpectEqual(type, datum, copy, "copied");
        EXPECT_EQ(type.ResetToDefaultData(copy.Data()), kNoErr);
        EXPECT_EQ(type.CopyDataConvert(type, datum.Data(), copy.Data(), 0), kNoErr);
        ExpectEqual(type, datum, copy, "converted to its own type");
    }
    static void InAVariant(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        JqVariant *variant = nullptr, *read = nullptr;
        EXPECT_EQ(SetJqVariantSlotContents(&variant, datum.Data(), type), kNoErr);
        const uint32_t version = sequence.OneIn(2) ? kThisVersion : kLastOldTDVersion;
        LText flat;
        EXPECT_EQ(JqVariantFlattenExp(variant, &flat.h, version), kNoErr);
        // The handle can still be null after a call without error, and the next line looks into
        // it.
        if (flat.h) {
            EXPECT_EQ(JqVariantUnFlattenExp(&read, (*flat.h)->str, uint32_t((*flat.h)->cnt), version, 0), kNoErr);
            if (version == kThisVersion) {  // older versions save less about some types
                EXPECT_EQ(JqVariantCompare(variant, read), 0);
            }
        }
        // The checks above are EXPECT and not ASSERT, because an ASSERT would return from here and
        // leave both variants behind. If nothing was read, read is still null.
        JqVariantDestroy(variant);
        JqVariantDestroy(read);
    }
    static void ThroughXML(Sequence&, const TDR& type, TestDatum& datum)
    {
        LText text, again;
        TestDatum read(type);
        // The order of the conditions matters: types with variants aren't written at all, and the
        // search for the tag needs the text that FlattenJQXML has just made. Any error in writing
        // counts as a type that XML can't represent.
        if (HoldsVariants(type) || FlattenJQXML(&text.h, type, datum.Data()) || text.Str().find("<Default>") != std::string::npos)
            return;  // XML can't represent all types, and doesn't say what type a variant contains
        EXPECT_EQ(UnFlattenJQXML(text.h, type, read.Data(), nullptr, nullptr), kNoErr) << text.Str();
        // Writes the data that was read once more and compares the texts, not the data. So what
        // the first writing may drop from a value is no failure, but from then on nothing may
        // change.
        EXPECT_EQ(FlattenJQXML(&again.h, type, read.Data()), kNoErr);
        EXPECT_EQ(text.Str(), again.Str());
    }
    // Converts the datum to a random type: the result is sound, or there is an error.
    static void Converted(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        const TDR other = SomeType(sequence, 2);
        TestDatum to(other);
        Fill(sequence, other, to.Data());
        // Noted before the conversion, which overwrites this value. A failure then shows what the
        // target contained at the start.
        sequence.Note("  into type " + FlatRecord(other) + "\n  value " + to.Digits());
        DebugLines refused;
        (void)type.CopyDataConvert(other, datum.Data(), to.Data(), 0);
        // The result of the conversion is ignored, since both success and refusal are allowed. In
        // either case the target must still be sound and readable to its end.
        ExpectSound(other, to);
        (void)to.Digits();
    }
    // Changes bits or lengths at random, or cuts off the end.
    static std::string Damage(Sequence& sequence, std::string bytes)
    {
        static constexpr uint32_t kLengths[] = {0, 1, 0xFFFF, 0x10000, 0x3FFFFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        // Makes 0 to 2 changes. A length needs four bytes of room: its place is drawn below size -
        // 3, so with 6 bytes it begins at 0, 1 or 2 and ends within the text. Shorter texts only
        // get a flipped bit.
        for (uint32_t i = sequence.Below(3); i && !bytes.empty(); i--)
            if (sequence.OneIn(2) && bytes.size() >= sizeof *kLengths)
                std::memcpy(&bytes[sequence.Below(uint32_t(bytes.size()) - 3)], &sequence.OneOf(kLengths), sizeof *kLengths);
            else
                bytes[sequence.Below(uint32_t(bytes.size()))] ^= char(1 << sequence.Below(8));
        // A cut removes at least one byte and may remove all. Without a cut and without changes,
        // the bytes stay as they were, so callers can't expect that reading them fails.
        if (sequence.OneIn(3) && !bytes.empty())
            bytes.resize(sequence.Below(uint32_t(bytes.size())));
        return bytes;
    }
    static void Damaged(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        LText flat;
        EXPECT_EQ(Write(type, datum.Data(), kFlatDataVersion, GetNonSwappingEndianizer(), &flat), kNoErr);
        const std::string bytes = Damage(sequence, flat.Str());
        DebugLines reports;
        TestDatum read(type);
        // Reading may fail or succeed. Data that the reader accepts must also be readable to its
        // end; what a refused attempt leaves behind would show in the count of handles at the end
        // of the test.
        if (!Read(LText(bytes), type, read.Data(), kFlatDataVersion, GetNonSwappingEndianizer()))
            (void)read.Digits();
    }
    // In a variant, the bytes also describe the type. Some variants are nested many levels deep.
    static void DamagedInAVariant(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        JqVariant *variant = nullptr, *read = nullptr;
        EXPECT_EQ(SetJqVariantSlotContents(&variant, datum.Data(), type), kNoErr);
        for (uint32_t levels = sequence.OneIn(4) ? sequence.Below(300) : 0; levels; levels--) {
            JqVariant* outer = nullptr;
            // Wraps the variant in another one. After the swap, outer is the previous variant,
            // which the new one has taken as its contents, so it is destroyed on each turn. On an
            // error, levels becomes 1 instead of leaving the loop at once, so that outer is still
            // destroyed before the loop ends.
            if (SetJqVariantSlotContents(&outer, &variant, GetJqVariantTD()))
                levels = 1;  // no further level fits
            else
                std::swap(variant, outer);
            JqVariantDestroy(outer);
        }
        const uint32_t version = sequence.OneIn(2) ? kThisVersion : kLastOldTDVersion;
        DebugLines reports;
        LText flat;
        // An error is allowed here, unlike in InAVariant, because the nesting can reach 299
        // levels.
        const MgErr err = JqVariantFlattenExp(variant, &flat.h, version);
        if (!err && flat.h) {
            const std::string bytes = Damage(sequence, flat.Str());
            sequence.Note("  " + std::to_string(bytes.size()) + " bytes, before " + std::to_string(flat.Str().size()));
            if (!JqVariantUnFlattenExp(&read, bytes.data(), uint32_t(bytes.size()), version, 0)) {
                // Comparing the variant with itself makes the comparison go through contents that
                // came from damaged bytes.
                EXPECT_EQ(JqVariantCompare(read, read), 0);
            }
        }
        JqVariantDestroy(variant);
        JqVariantDestroy(read);
    }

    // Flattens the type as for outside code. This form doesn't contain the library of a typedef.
    static void TypeThroughARecord(Sequence&, const TDR& type, TestDatum&)
    {
        int16_t* const record = TDIterReadWrite::FlattenTD(type);
        if (!record)
            return;  // the type is too long for this form
        EXPECT_EQ(TDIterReadWrite::UnflattenTD(record, nullptr, gJQAPIVersion).CmpTD(type, kCmpAnyTypedef), 0u);
        // FlattenTD hands the record over to its caller, who has to dispose of it.
        DSDisposePtr(record);
    }

    // Repeats these operations with a failing allocation: each returns an error, or gives the full result.
    static void WithoutMemory(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        LText flat, copyOfFlat;
        TestDatum copy(type), read(type);
        Fill(sequence, type, copy.Data());
        // Written while memory is still plentiful: these bytes are the input for the reading below
        // and the standard for the second writing.
        EXPECT_EQ(Write(type, datum.Data(), kFlatDataVersion, GetNonSwappingEndianizer(), &flat), kNoErr);
        DebugLines reports;
        MgErr errs[3];
        {
            // The number says how far the operation gets before an allocation fails. One that
            // needs fewer allocations simply succeeds and must then give the full result. Each
            // operation has a block of its own, so that the failure ends with it and the checks
            // can allocate again.
            const FailingAllocation failing(int32_t(sequence.Below(12)));
            errs[0] = CodeOf([&] { return type.CopyData(datum.Data(), copy.Data(), nullptr, 0); });
        }
        {
            const FailingAllocation failing(int32_t(sequence.Below(12)));
            errs[1] = Read(flat, type, read.Data(), kFlatDataVersion, GetNonSwappingEndianizer());
        }
        {
            const FailingAllocation failing(int32_t(sequence.Below(12)));
            errs[2] = Write(type, datum.Data(), kFlatDataVersion, GetNonSwappingEndianizer(), &copyOfFlat);
        }
        // Soundness is required with or without an error, equality only where the operation
        // reported success.
        ExpectSound(type, copy);
        ExpectSound(type, read);
        if (!errs[0])
            ExpectEqual(type, datum, copy, "copied with little memory");
        if (!errs[1])
            ExpectEqual(type, datum, read, "read with little memory");
        if (!errs[2]) {
            EXPECT_EQ(flat.Str(), copyOfFlat.Str());
        }
    }

    // If copying fails, the destination has its old value or the new one, but no mixture.
    static void CopiedWholeOrNot(Sequence& sequence, const TDR& type, TestDatum& datum)
    {
        TestDatum copy(type), before(type);
        Fill(sequence, type, copy.Data());
        // Keeps the old value, which the check at the end needs if the copying fails.
        EXPECT_EQ(type.CopyData(copy.Data(), before.Data(), nullptr, 0), kNoErr);
        DebugLines reports;
        MgErr err;
        {
            const FailingAllocation failing(int32_t(sequence.Below(12)));
            // The lambda takes its destination from CopyWhole instead of writing to the copy
            // directly, so CopyWhole decides where the new value is built.
            err = CodeOf([&] {
                return CopyWhole(type, datum.Data(), copy.Data(), [&](void* to) { return type.CopyData(datum.Data(), to, nullptr, 0); });
            });
        }
        ExpectEqual(type, err ? before : datum, copy, "copied whole");
    }

    // Makes one type and one datum and takes them through up to six steps, drawn with repetition.
    // Type, value and the name of each step are noted before they are used, and the first failure
    // ends the loop, so the last step in the notes is the one that failed.
    static void Run(Sequence& sequence)
    {
        static constexpr struct {
            const char* name;
            void (*run)(Sequence&, const TDR&, TestDatum&);
        } kSteps[] = {{"through a string", ThroughAString}, {"copied", Copied}, {"in a variant", InAVariant}, {"through XML", ThroughXML},
                      {"converted", Converted}, {"damaged", Damaged}, {"damaged in a variant", DamagedInAVariant}, {"without memory", WithoutMemory}, {"copied whole or not", CopiedWholeOrNot}, {"its type through a record", TypeThroughARecord}};
        const TDR type = SomeType(sequence);
        TestDatum datum(type);
        Fill(sequence, type, datum.Data());
        sequence.Note("type " + FlatRecord(type) + "\n  value " + datum.Digits());
        for (int i = 0; i < 6 && !HasFailure(); i++) {
            const auto& step = sequence.OneOf(kSteps);
            sequence.Note(step.name);
            step.run(sequence, type, datum);
        }
    }

private:
    const StartedClasses m_classes;
};

TEST_F(AnyTypes, KeepTheirValuesWhateverIsDoneWithThem)
{
    for (uint32_t seed = 1; seed < 60; seed++) {  // makes what is made on first use
        Sequence first(seed);
        Run(first);
        ASSERT_FALSE(HasFailure()) << seed << first.Operations();
    }
    // Counted after the 59 runs above, so that whatever they made to stay is included. Any
    // difference at the end then comes from the sequences.
    const uint32_t handles = HandlesInUse();  // types aren't counted: they stay in their dictionaries until memory is short
    RunSequences(150, [](Sequence& sequence) { Run(sequence); });
    EXPECT_EQ(HandlesInUse(), handles);
}

}  // namespace
