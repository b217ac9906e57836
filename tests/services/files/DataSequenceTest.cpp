// Values of random types are passed through the routines that programs call: into texts, files and datalogs and back. Sound data come back
// unchanged. Damaged data take little time and memory.
#include "core/ByteOrder.h"
#include "data/space/DataSpaceOps.h"
#include "data/space/FlatString.h"
#include "data/space/TypeCast.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "services/files/ByteStreams.h"
#include "services/files/Datalogs.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "support/CallCosts.h"
#include "support/Sequences.h"
#include "types/core/variants/DataContent.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/texts/TDString.h"
#include <functional>

namespace {

// Sizes stand in big-endian order in flattened data, so 5 becomes the bytes 00 00 00 05 on each
// platform.
std::string BE32(uint32_t number)
{
    std::string bytes(4, 0);
    WriteBE32(bytes.data(), number);
    return bytes;
}

// A type together with a source of values for it. Each call of make draws a new value, so a caller
// that needs the same value twice has to keep the bytes. The function may use the SomeKinds object
// that made it, which must therefore live longer.
struct SomeKind {
    TDR type;
    std::function<std::string()> make;  // makes a flattened value of the type
};

// Draws random types and builds their values as flattened bytes by hand. Compound kinds call
// Next() again for their parts, and the levels that are left bound this recursion.
class SomeKinds {
public:
    explicit SomeKinds(Sequence* sequence) : m_random(*sequence) {}

    SomeKind Next(uint32_t levels = 3)
    {
        // Without levels only the choices 0 to 5 remain, which are numbers, texts and booleans. So
        // levels - 1 is never computed from 0, and the nesting ends.
        const uint32_t which = m_random.Below(levels ? 9 : 6);
        return which < 3 ? Number() : which < 5 ? Text() : which == 5 ? Boolean() : which == 6 ? Array(levels - 1) : which == 7 ? Cluster(levels - 1) : Variant(levels - 1);
    }
    SomeKind Array(uint32_t levels)
    {
        SomeKind element = Next(levels);
        while (element.type.IsArray())  // only clusters may contain an array in an array
            element = Next(levels);
        // One array in five has two dimensions.
        TDWArray type(m_random.OneIn(5) ? 2 : 1, element.type);
        std::vector<int32_t> declared(type.GetNumDims());
        const bool isVariable = !m_random.OneIn(4);  // either all dimensions are variable, or none
        for (uint32_t i = 0; i < declared.size(); i++) {
            declared[i] = isVariable ? kVariableSize : SomeSize(5);
            EXPECT_EQ(type.SetDimSize(i, declared[i]), kNoErr);
        }
        // The function runs after this method has returned, so it holds copies of the element and
        // the declared sizes.
        return {type.CheckIn(), [this, element, declared] {
                    std::string all;
                    uint32_t count = 1;
                    for (const int32_t size : declared) {
                        // The number is drawn once per dimension, because the size that is written
                        // and the count of elements must agree. Only arrays of one dimension get
                        // up to 299 elements; with two, each size stays below 5, so that there are
                        // at most 16.
                        const uint32_t usual = declared.size() == 1 && m_random.OneIn(10) ? m_random.Below(300) : m_random.Below(5);
                        all += BE32(Allowed(size, usual));
                        // Sizes 2 and 3 are written as 00000002 00000003 and followed by 2 * 3 = 6
                        // elements. If one size is 0, no element follows, but all sizes are still
                        // written.
                        count *= Allowed(size, usual);
                    }
                    for (uint32_t i = 0; i < count; i++)
                        all += element.make();
                    return all;
                }};
    }

private:
    // Returns a size as types declare it: a maximum, or a fixed size.
    int32_t SomeSize(uint32_t below)
    {
        const auto size = int32_t(m_random.Below(below));
        return m_random.OneIn(2) ? size : FixedSize(size);
    }
    // A fixed size must be met exactly, while a maximum only limits what is wanted. With 3
    // declared as fixed, a wanted 1 becomes 3; with 3 as the maximum, 1 stays 1 and 4 becomes 3.
    static uint32_t Allowed(int32_t declared, uint32_t wanted)
    {
        const auto most = uint32_t(DeclaredCapacity(declared));
        return IsFixedSize(declared) ? most : std::min(wanted, most);
    }
    // Draws from all 256 values, so texts also contain zeros and bytes that are no letters.
    std::string Bytes(uint32_t count)
    {
        std::string bytes(count, 0);
        for (char& c : bytes)
            c = char(m_random.Below(256));
        return bytes;
    }
    SomeKind Number()
    {
        static const TDR types[] = {GetuB(), GetiW(), GetiL(), GetuQ(), GetfS(), GetfD(), GetcD(), FixedPoint()};
        const TDR type = m_random.OneOf(types);
        // Random bits are used as the number, so floats may also be infinite or no number at all.
        // That is why the tests compare digits of the bytes and not the numbers.
        return {type, [this, type] { return Bytes(uint32_t(type.DataSize())); }};
    }
    static TDR FixedPoint()
    {
        TDWFixedPoint number;
        number.SetEncoding(true, 64, 32, kFXPInvalidPartLength);
        return TDRFixedPoint(number);
    }
    SomeKind Boolean()
    {
        // Only the bytes 0 and 1 are drawn here, not any byte as for numbers.
        return {GetBoolTD(), [this] { return std::string(1, char(m_random.Below(2))); }};
    }
    SomeKind Text()
    {
        // Three texts in four have a variable size. The others declare a size below 20, either as
        // a maximum or as a fixed one.
        const int32_t declared = m_random.OneIn(4) ? SomeSize(20) : kVariableSize;
        return {TDRString(nullptr, declared), [this, declared] {
                    // Most texts are shorter than 12 bytes, and one in twenty may have up to 4999.
                    // Allowed() is applied before the bytes are made, so the size in front is that
                    // of the text which really follows.
                    const std::string text = Bytes(Allowed(declared, m_random.OneIn(20) ? m_random.Below(5000) : m_random.Below(12)));
                    return BE32(uint32_t(text.size())) + text;
                }};
    }
    SomeKind Cluster(uint32_t levels)
    {
        // There are one to four elements, so a cluster is never empty.
        std::vector<SomeKind> elements(1 + m_random.Below(4));
        TDWCluster cluster("");
        // Each element is stored and its type added in the same step. Both lists thus have one
        // order, on which the function below relies when it joins the values without anything
        // between them.
        for (SomeKind& each : elements)
            cluster << (each = Next(levels)).type;
        return {cluster.CheckIn(), [elements] {
                    std::string all;
                    for (const SomeKind& each : elements)
                        all += each.make();
                    return all;
                }};
    }
    SomeKind Variant(uint32_t levels)
    {
        const SomeKind inner = Next(levels);
        return {GetJqVariantTD(), [inner] {
                    // The bytes of a variant are not built by hand. The inner value is put into a
                    // real variant, and the digits of that variant are turned back into bytes.
                    TestDatum value(inner.type, Digits(inner.make()).c_str()), variant(GetJqVariantTD());
                    // This function returns a string, and ASSERT_EQ works only in functions that
                    // return nothing.
                    EXPECT_EQ(SetJqVariantSlotContents(static_cast<JqVariant**>(variant.Data()), value.Data(), inner.type), kNoErr);
                    return BytesOf(variant.Digits().c_str());
                }};
    }
    static std::string Digits(const std::string& bytes) { return DigitsOf(bytes.data(), bytes.size()); }

    // All types and values come from this one sequence, which belongs to the caller and must
    // outlive this object and the kinds it has made.
    Sequence& m_random;
};

// The helpers name types by their index in m_map: 0 is the type of the values, 1 the refnum of its
// datalog, 2 a string. A test must fill the map before it calls them.
class DataSequenceTest : public FilesFixture {
protected:
    // Checks the costs of a call with input of that many bytes. The input may contain variants whose types ask for some room.
    template <class Call> static void Costs(const char* what, size_t bytes, Call call)
    {
        ExpectLittle(what, bytes, size_t(RoomForData::kUnchecked * 1.25), call);
    }

    void ThroughText(const SomeKind& kind, const std::string& flat)
    {
        // The type is viewed as an array only if it is one. A single dimension can be left without
        // its size, as the end of the text then shows how many elements there are.
        const bool hasOneSize = !kind.type.IsArray() || TDRArray(kind.type).GetNumDims() == 1;
        for (const bool withSizes : {true, false}) {
            if (!withSizes && !hasOneSize)
                continue;  // all rows would become one
            TestDatum value(kind.type, DigitsOf(flat.data(), flat.size()).c_str()), back(kind.type);
            LText text;
            ASSERT_EQ(FlattenInLStrDSTM(&text.h, m_map.get(), 0, value.Data(), kFlatDataVersion, 0, nullptr, withSizes, 0), kNoErr);
            // The reader gets the same withSizes as the writer, since it has to know whether a
            // size comes first.
            ASSERT_EQ(UnFlattenFromLStrDSTM(text.h, m_map.get(), 0, back.Data(), 0, nullptr, withSizes, 0, nullptr, false), kNoErr);
            ASSERT_EQ(back.Digits(), value.Digits()) << "with sizes: " << withSizes;
        }
    }
    // Numbers are rounded for people to read. So the values may differ a little, but their texts must be equal.
    void ThroughXML(const SomeKind& kind, const std::string& flat)
    {
        TestDatum value(kind.type, DigitsOf(flat.data(), flat.size()).c_str()), back(kind.type);
        LText text, again;
        ASSERT_EQ(FlattenJQXML(&text.h, kind.type, value.Data()), kNoErr);
        ASSERT_EQ(UnFlattenJQXML(text.h, kind.type, back.Data(), nullptr, nullptr), kNoErr);
        ASSERT_EQ(FlattenJQXML(&again.h, kind.type, back.Data()), kNoErr);
        ASSERT_EQ(again.Str(), text.Str());
    }
    void ThroughFile(const SomeKind& kind, const std::string& flat)
    {
        TestDatum value(kind.type, DigitsOf(flat.data(), flat.size()).c_str()), back(kind.type);
        const PathRef path = At("data");
        // Both calls get the path itself, so there is no refnum to close here.
        ASSERT_EQ(FPWriteBinary(AsFile(path), true, value.Data(), m_map.get(), 0, nullptr, kWriteSizes, 0), kNoErr);
        ASSERT_EQ(FPReadBinary(AsFile(path), true, nullptr, nullptr, back.Data(), m_map.get(), -1, 0, 0, 0, 0, nullptr), kNoErr);
        ASSERT_EQ(back.Digits(), value.Digits());
    }
    void ThroughDatalog(const SomeKind& kind, Sequence& random)
    {
        const PathRef path = At("log");
        uint32_t refnum = 0;
        ASSERT_EQ(RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, m_map.get(), 0, &refnum, 0, nullptr), kNoErr);
        // Mostly 0 to 5 records, sometimes up to 299. A datalog without records is thus tested
        // too.
        std::vector<std::string> records(random.OneIn(5) ? random.Below(300) : random.Below(6));
        for (std::string& record : records) {
            // The bytes are kept for the comparison below, because another call of make would give
            // another value.
            record = kind.make();
            TestDatum value(kind.type, DigitsOf(record.data(), record.size()).c_str());
            ASSERT_EQ(FPWriteDatalog(refnum, m_map.get(), 1, 0, value.Data()), kNoErr);
        }
        EXPECT_EQ(FPClose(refnum), kNoErr);
        // Opening the file again puts the position at the first record. Each read then moves on by
        // one, so the loop needs no seek.
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadWrite, kFMDenyAll, m_map.get(), 0, &refnum, 0, nullptr), kNoErr);
        for (const std::string& record : records) {
            TestDatum back(kind.type);
            ASSERT_EQ(FPReadDatalog(refnum, nullptr, back.Data(), m_map.get(), 0, -1, 1, 0, nullptr), kNoErr);
            ASSERT_EQ(back.Digits(), DigitsOf(record.data(), record.size()));
        }
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }

    static std::string Damaged(std::string bytes, Sequence& random)
    {
        // Changes one to three bytes. FF is drawn often because it turns a size into a huge or
        // negative number. The same place or value may be hit again, so the result can also equal
        // the input. Empty input has no place to change and is skipped.
        for (uint32_t left = 1 + random.Below(3); left && !bytes.empty(); left--)
            bytes[random.Below(uint32_t(bytes.size()))] = random.OneIn(3) ? char(0xFF) : char(random.Below(256));
        // One result in four is also cut, to any length from 0 to the whole.
        if (random.OneIn(4))
            bytes.resize(random.Below(uint32_t(bytes.size()) + 1));
        return bytes;
    }
    void DamagedText(const SomeKind& kind, const std::string& sound, Sequence& random)
    {
        const std::string bytes = Damaged(sound, random);
        const LText text(bytes);
        TestDatum value(kind.type);
        // The error is ignored, since damaged bytes may still form a value. Only the time and
        // memory count here.
        Costs("a text", bytes.size(), [&] {
            (void)UnFlattenFromLStrDSTM(text.h, m_map.get(), 0, value.Data(), 0, nullptr, random.Below(2), int32_t(random.Below(3)), nullptr, false);
        });
        if (kind.type.IsArray())
            Costs("a cast", bytes.size(), [&] { (void)TypeCast(m_map.get(), 2, 0, text.h, value.Data(), 0, nullptr); });
    }
    void DamagedDatalog(const SomeKind& kind, Sequence& random)
    {
        // Reads the file that ThroughDatalog() has left, and puts the damaged bytes back under the
        // same name. Damages therefore add up from call to call.
        const std::string bytes = Damaged(Contents("log"), random);
        Put("log", bytes);
        const PathRef path = At("log");
        uint32_t refnum = 0;
        Costs("a datalog", bytes.size(), [&] {
            // Only a positive result ends the attempt here. After any other, the refnum is used
            // below.
            if (RTFPOpen(&path, kOpenFile, random.Below(2) ? kFMReadOnly : kFMReadWrite, kFMDenyAll, m_map.get(), 0, &refnum, 0, nullptr) > 0)
                return;
            for (int i = 0; i < 3; i++) {
                TestDatum value(kind.type);
                // A record that could be read is written again, so that writing is tried in the
                // damaged file as well. With read-only access this may fail, which is accepted.
                if (!FPReadDatalog(refnum, nullptr, value.Data(), m_map.get(), 0, -1, 1, 0, nullptr))
                    (void)FPWriteDatalog(refnum, m_map.get(), 1, 0, value.Data());
            }
        });
        // The refnum stays 0 if nothing was opened. Closing is left out of the measured call and
        // has to succeed even for a damaged file.
        if (refnum) {
            EXPECT_EQ(FPClose(refnum), kNoErr);
        }
    }

    std::unique_ptr<SomeMap> m_map;  // contains the type, the refnum of its datalog, and a text
};

TEST_F(DataSequenceTest, SoundDataComeBack)
{
    RunSequences(8, [this](Sequence& random) {
        SomeKinds kinds(&random);
        // Half of the types are arrays for certain, while Next() alone would choose them once in
        // nine times.
        const SomeKind kind = random.Below(2) ? kinds.Next() : kinds.Array(2);
        m_map.reset(new SomeMap{kind.type, TDRDataLogRefnum(kind.type, ""), GetStringTD()});
        // A failed ASSERT leaves only the helper in which it stands, so the loop has to ask for
        // failures itself.
        for (int i = 0; i < 3 && !HasFailure(); i++) {
            const std::string flat = kind.make();
            ThroughText(kind, flat);
            if (!HoldsVariants(*kind.type.GetTDImpPtr()))  // a program that reads variants has to name the type that it expects
                ThroughXML(kind, flat);
            ThroughFile(kind, flat);
            // Each damage starts from the sound bytes, unlike those of the datalog below.
            for (int damages = 0; damages < 10; damages++)
                DamagedText(kind, flat, random);
        }
        // This leaves the file "log" for DamagedDatalog(), so it must come first.
        ThroughDatalog(kind, random);
        for (int damages = 0; damages < 5 && !HasFailure(); damages++)
            DamagedDatalog(kind, random);
        m_lines.Take();
    });
}

}  // namespace
