// Values of all types that units can have pass through programs unchanged, by whatever way they are passed.
#include "data/print/DataAsText.h"
#include "engine/support/ClientEngine.h"
#include "engine/support/OtherEngine.h"
#include "engine/support/PanelHost.h"
#include "exec/panel/DCOCopy.h"
#include "server/calls/CallKQ.h"
#include "server/refs/KQRef.h"
#include "support/Sequences.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <deque>
#include <ranges>

class AllTypes : public ClientEngine {
protected:
    AllTypes() : ClientEngine("RT_FPProtocol.Port=0\n") {}

    static TDR TypeOf(Gexon* unit, int32_t terminal) { return DCOValueType(Header(unit), DSFPElement(Header(unit), terminal)); }

    static void SetAny(Gexon* unit, int32_t terminal, const std::string& digits)
    {
        TestDatum datum(TypeOf(unit, terminal));
        Fill(datum.Data(), TypeOf(unit, terminal), digits);
        EXPECT_EQ(WriteDCOTransferData(Header(unit), terminal, datum.Data(), kTransferPanel, nullptr, nullptr, 0), kNoErr);
    }
    static std::string GetAny(Gexon* unit, int32_t terminal)
    {
        TestDatum datum(TypeOf(unit, terminal));
        EXPECT_EQ(ReadDCOTransferData(Header(unit), terminal, datum.Data(), kTransferAlways, nullptr, nullptr), kNoErr);
        return DigitsIn(datum, TypeOf(unit, terminal));
    }
    static std::string Name(Gexon* unit, int32_t terminal)
    {
        std::string name;
        (void)TDRFunction(unit->GetCPTM()).GetEltTD(terminal).GetName(name);
        return name;
    }

    static std::string Random(const TDR& type, Sequence& random)
    {
        if (type.IsRefnum())
            return Number(random.Below(0x10000000));
        if (type.IsArrayOnly())
            return RandomArray(TDRArray(type), random);
        if (type.IsMDT() && !type.IsTimestamp())
            return Random(TDRMeasureData(type).GetMDTElement(), random);
        if (type.IsJqVariant())
            return FlatData(type, nullptr, 1);
        if (type.IsNumeric())
            return RandomNumber(type, random);
        std::string digits;
        for (uint32_t i = 0; i < TDRCluster(type).GetNumElts(); i++)
            digits += Random(TDRCluster(type).GetEltTD(i), random);
        if (type.IsPath())
            return RandomPath(type, random);
        if (type.IsStringOnly())
            return RandomText(IsFixedSize(TDRString(type).GetSize()) ? 8 : random.Below(12), random);
        if (type.IsTimestamp())
            return Number(random.Below(100)) + Number(random.Below(100)) + Number(random.Below(100)) + Number(random.Below(100));
        return type.IsBool() ? (random.OneIn(2) ? "01" : "00") : digits;
    }

    static int32_t CountOf(Gexon* unit) { return Header(unit)->fpElementCount; }
    // The terminals from `first` on are the inputs, followed by the outputs.
    static void GiveAndCompare(Gexon* unit, int32_t first, Sequence& random, bool isElsewhere = false)
    {
        const int32_t count = (CountOf(unit) - first) / 2;
        std::vector<std::string> given;
        for (int32_t i = first; i < first + count; i++) {
            given.push_back(Random(TypeOf(unit, i), random));
            SetAny(unit, i, given.back());
        }
        RunToEnd(unit);
        for (int32_t i = first; i < first + count; i++)
            EXPECT_EQ(GetAny(unit, i + count), isElsewhere && TypeOf(unit, i).IsRefnum() ? kNoRef : given[i - first]) << Name(unit, i);
    }

    // Does the same by a call from outside code.
    static void PassAndCompare(Gexon* unit, uint32_t ref, Sequence& random)
    {
        const int32_t count = CountOf(unit) / 2;
        std::vector<std::string> given;
        std::deque<TestDatum> data;
        KQCallParams params;
        for (int32_t i = 0; i < 2 * count; i++) {
            const TDR type = TypeOf(unit, i);
            params.emplace_back(i >= count, "", i, type, data.emplace_back(type).Data());
            if (i < count)
                Fill(data.back().Data(), type, given.emplace_back(Random(type, random)));
        }
        EXPECT_EQ(CallReservedKQRefv(ref, params), kNoErr);
        for (int32_t i = 0; i < 2 * count; i++)
            EXPECT_EQ(DigitsIn(data[size_t(i)], TypeOf(unit, i)), given[size_t(i % count)]) << Name(unit, i);
    }

    static constexpr const char* kNoRef = "00000000";  // replaces refnums that the other side can't have been given

private:
    static DSHeader* Header(Gexon* unit) { return unit->m_execution.dataBlock->Header(); }
    static std::string Number(uint32_t number)
    {
        const uint32_t bytes = number;
        return DigitsOf(&bytes, sizeof bytes);
    }
    // Refnums have no flat form that another engine could read.
    static void Fill(void* datum, const TDR& type, const std::string& digits)
    {
        if (type.IsRefnum())
            *static_cast<uint32_t*>(datum) = uint32_t(std::stoul(digits, nullptr, 16));
        else
            EXPECT_EQ(ReadFlatData(type, digits.c_str(), datum, 1), kNoErr) << digits;
    }
    static std::string DigitsIn(TestDatum& datum, const TDR& type)
    {
        return type.IsRefnum() ? Number(*static_cast<uint32_t*>(datum.Data())) : datum.Digits();
    }
    static std::string RandomNumber(const TDR& type, Sequence& random)
    {
        const double value = (int32_t(random.Below(200)) - 100) / 4.0;
        TestDatum datum(type);
        EXPECT_EQ(GetfD().CopyDataConvert(type, &value, datum.Data(), 0), kNoErr);
        return datum.Digits();
    }
    static std::string RandomText(uint32_t length, Sequence& random)
    {
        std::string digits = Number(length);
        for (; length > 0; length--) {
            const char letter = char('a' + random.Below(26));
            digits += DigitsOf(&letter, 1);
        }
        return digits;
    }
    static std::string RandomPath(const TDR& type, Sequence& random)
    {
        const PathRef path("/c/folder" + std::to_string(random.Below(1000)) + "/file", PathRef::kStringUnix);
        const PathRef* const datum = &path;
        return FlatData(type, &datum, 1);
    }
    static std::string RandomArray(const TDRArray& type, Sequence& random)
    {
        std::string digits;
        uint32_t count = 1;
        for (uint32_t i = 0; i < type.GetNumDims(); i++) {
            const uint32_t size = IsFixedSize(type.GetDimSize(i)) ? DeclaredCapacity(type.GetDimSize(i)) : random.Below(4);
            digits += Number(size);
            count *= size;
        }
        for (; count > 0; count--)
            digits += Random(type.GetEltTD(), random);
        return digits;
    }
};

TEST_F(AllTypes, GoThroughUnits)
{
    for (const char* const name : {"mirrors.kq", "twins.kq", "forwards.kq"}) {  // the last one calls the others
        Gexon* const unit = Load(name);
        RunSequences(10, [&](Sequence& random) { GiveAndCompare(unit, 0, random); });
    }
}

TEST_F(AllTypes, GoThroughReferences)
{
    uint32_t refs[2] = {};
    Gexon* const unit = Load("refers.kq");
    for (int32_t i = 0; i < 2; i++) {
        Place(i ? "twins.kq" : "mirrors.kq");
        const PathRef path(i ? "/c/twins.kq" : "/c/mirrors.kq", PathRef::kStringUnix);
        EXPECT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.type = TDRContainerRefnum(TypeOf(unit, i)).GetContainedType(), .options = kKQRefReserve}, &refs[i]), kNoErr);
        Set(unit, i, refs[i]);
    }
    RunSequences(10, [&](Sequence& random) { GiveAndCompare(unit, 2, random); });
    for (const uint32_t ref : refs)
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return !gKQRefJar.Size(); });
}

TEST_F(AllTypes, GoThroughCallsOfOutsideCode)
{
    for (const char* const name : {"mirrors.kq", "twins.kq"}) {
        Gexon* const unit = Load(name);
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted | kKQRefReserve, nullptr, nullptr), kNoErr);
        RunSequences(10, [&](Sequence& random) { PassAndCompare(unit, ref, random); });
        EXPECT_EQ(KQRefRelease(ref), kNoErr);  // this also unloads the unit
    }
}

TEST_F(AllTypes, GoThroughOtherEngines)
{
    OtherEngine other{"mirrors.kq", "twins.kq"};
    const uint32_t app = Open(uint32_t(other.Port()));
    uint32_t refs[2] = {};
    Gexon* const unit = Load("refers.kq");
    for (int32_t i = 0; i < 2; i++) {
        refs[i] = OpenUnit(app, i ? "/c/twins.kq" : "/c/mirrors.kq", TDRContainerRefnum(TypeOf(unit, i)).GetContainedType());
        Set(unit, i, refs[i]);
    }
    RunSequences(10, [&](Sequence& random) { GiveAndCompare(unit, 2, random, true); });
    for (const uint32_t ref : refs)
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    EXPECT_EQ(JQAppRefRelease(app), kNoErr);
}

TEST_F(AllTypes, HaveTheirTexts)
{
    constexpr struct { const char *terminal, *digits, *text; } kTexts[] = {
        {"mode", "0002", "Very fast"},
        {"speed", "3FF8000000000000", "1.500E+0 s^-1 m"},
        {"gain", "0000000000001800", "1.5E+0 [0x1800x2^-12]"},
        {"ext", "3FFF8000000000000000000000000000", "1.500E+0"},
        {"wide", "3FF8000000000000C000000000000000", "1.500E+0 -2.000E+0 i"},
        {"point", "3FF800000000000000000007", "{1.500E+0, 7}"},
    };
    Gexon* const unit = Load("mirrors.kq");
    for (const auto& [terminal, digits, expected] : kTexts) {
        int32_t i = 0;
        while (Name(unit, i) != terminal)
            i++;
        TestDatum datum(TypeOf(unit, i), digits);
        std::string text;
        EXPECT_EQ(AppendDataAsText(&text, TypeOf(unit, i), datum.Data(), 4), kNoErr);
        EXPECT_EQ(text, expected);
    }
}

// A host is told of a value only when it has changed.
class TypesOnPanels : public AllTypes, public testing::WithParamInterface<const char*> {};

TEST_P(TypesOnPanels, AreSetAndShown)
{
    Gexon* const unit = Load(GetParam());
    const int32_t count = CountOf(unit) / 2;
    PanelHost host(GetParam(), [](const auto& done) { RunUntil(done); });
    host.OpenPanel();
    std::map<uint32_t, std::string> shown;
    RunSequences(5, [&](Sequence& random) {
        std::vector<std::string> given;
        for (int32_t i = 0; i < count; i++) {
            given.push_back(Random(TypeOf(unit, i), random));
            host.SetValue(uint32_t(i), BytesOf(given.back().c_str()));
        }
        RunUntil([=] { return !IsActive(unit); });  // the host can't run a unit that still runs
        host.Run();
        const auto shows = [&](int32_t i) {
            const std::string& value = shown[uint32_t(i + count)];
            return DigitsOf(value.data(), value.size()) == (TypeOf(unit, i).IsRefnum() ? kNoRef : given[size_t(i)]);
        };
        RunForAWhileUntil([&] {
            host.Update(&shown);
            return std::ranges::all_of(std::views::iota(0, count), shows);
        });
        for (int32_t i = 0; i < count; i++)
            EXPECT_TRUE(shows(i)) << Name(unit, i) << " isn't " << given[size_t(i)];
    });
}

INSTANTIATE_TEST_SUITE_P(Units, TypesOnPanels, testing::Values("mirrors.kq", "twins.kq"));
