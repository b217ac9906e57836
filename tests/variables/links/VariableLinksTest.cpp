// The references to shared variables in files, and how the linker binds units and data spaces to them.
#include "core/signals/Occurrence.h"
#include "core/IUnknown.h"
#include "links/items/LinkBlock.h"
#include "support/FailingMemory.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDString.h"
#include "units/graph/UnitsWithData.h"
#include "variables/VariableComponent.h"
#include "variables/links/DSToVariableLinkRef.h"
#include "variables/links/KQToVariableLinkRef.h"
#include "variables/links/VariableRecords.h"
#include "variables/nodes/NodeRoutines.h"
#include <random>

using namespace fq::variable;

namespace {

// Writes link records byte by byte, lets the link objects of units and data spaces read them, and
// checks which variables and run-time records come of it. A data space's record names the places
// to fill, a unit's record gives the variable's type, interface and configuration, and a place
// gets its pointer once both are read. The tests then rename, remove, join or damage these links.
// The variables are link objects shared by all units, so TearDown removes the units first and
// expects no variable to be left.
constexpr char kInEngine[] = "{6F4D119C-CAB7-415a-A879-AFA62CFCD56D}", kUnknown[] = "{00000000-CAB7-415a-A879-AFA62CFCD56D}";
constexpr char kRelative[] = "{5CB8BAE8-306F-43ba-887E-AB6689A98468}", kItem[] = "{11111111-306F-43ba-887E-AB6689A98468}";

class VariableLinks : public UnitsWithData {
protected:
    // The component has to be ready before the kinds of references are registered, since from then
    // on files with such references can be read.
    VariableLinks()
    {
        EXPECT_EQ(VariableComponentInit(), kNoErr);
        RegisterLinkRefKinds(VariableLinkRefKinds());
    }
    ~VariableLinks() override { UnregisterLinkRefKinds(); }
    void TearDown() override
    {
        // Removing one object can take others with it. The watchers notice this and give null for
        // an object that is already gone.
        for (const LinkObjWatcher& object : WatchLinkObjs(kAnyKQLinkObjType))
            if (object.Get())
                (void)object.Get()->RemoveRecurse();
        EXPECT_TRUE(WatchLinkObjs(VariableRunTimeInfoLinkObj::kType).empty());  // no reference needs the variables any more
        // Comes after the check that no variable is left, and before the base class takes down
        // what the units stand on.
        VariableComponentUninit();
        UnitsWithData::TearDown();
    }

    // The file names types by their places in a list: a number, a text, a Boolean, void.
    enum TypePlace : int16_t { kNumber = 1, kText, kBoolean, kVoid, kNetworkConfig };
    // Reads a finished block as the references of one link object. The block is used up by this,
    // so a test needs a new one for each call.
    static MgErr Read(LinkBlock& block, LinkObj* refer)
    {
        TMTypeList types;
        const TDR network = TDRCluster(TDWCluster("config") << GetStringTD() << GetiL() << GetiL());
        // The order has to match TypePlace, whose places count from 1: GetiL() is kNumber and the
        // cluster is kNetworkConfig.
        for (const TDR& type : {GetiL(), GetStringTD(), GetBoolTD(), GetVoidTD(), network})
            EXPECT_EQ(types.AddTD(type.GetTDImpPtr()), kNoErr);
        JQDataOptions options(&types, nullptr, block.writer.GetVersion(), false, false);
        LoadState load(refer->Identity(), LoadStateFlags::kNoDialog);
        const AutoDSHandle<UHandle> bytes(block.Finish());
        return refer->UnFlattenRefs(&options, bytes, &load);
    }
    static LinkBlock& Type(LinkBlock& block, TypePlace type) { return block.writer.WriteI16(type), block; }
    // Writes one reference of a unit: the name, two texts, the id and the interface, then the
    // places of the variable's type and of its configuration's type, the configuration's data and
    // two numbers. A Boolean configuration is one byte, and for kVoid no data is written.
    static void OfUnit(LinkBlock& block, const char* name, const char* interface = kInEngine, TypePlace type = kNumber, TypePlace config = kBoolean,
                       const char* id = kItem, QuadChar kind = KQToAbsoluteVariableLinkRef::kType)
    {
        block.Begin(kind).Name(name).Text("").Text("").Text(id).Text(interface);
        Type(Type(block, type), config);
        if (config == kBoolean)
            block.Zeros(1);
        // The second number counts the type definitions that follow; here there are none.
        block.Number(0).Number(0);
    }
    // Writes one reference of a data space: the name, a void type, 24 zero bytes, and then the
    // number of places followed by their offsets. The places are where pointers to the variable's
    // record will be stored.
    static void OfData(LinkBlock& block, const char* name, std::initializer_list<int32_t> places, QuadChar kind = DSToAbsoluteVariableLinkRef::kType)
    {
        block.Begin(kind).Name(name);
        Type(block, kVoid).Zeros(24).Number(uint32_t(places.size()));
        for (const int32_t place : places)
            block.Number(uint32_t(place));
    }
    // Gives a unit two places for the same variable, 8 bytes apart, and reads the data space's
    // references before the unit's own.
    DSLinkObj* UnitThatUses(const std::string& unit, const char* name, TypePlace type = kNumber, const char* interface = kInEngine)
    {
        DSLinkObj* const data = UnitWithData(unit);
        LinkBlock ofData, ofUnit;
        OfData(ofData, name, {kFirst, kFirst + 8});
        OfUnit(ofUnit, name, interface, type);
        EXPECT_EQ(Read(ofData, data), kNoErr);
        EXPECT_EQ(Read(ofUnit, UnitOf(data)->m_linkObj), kNoErr);
        return data;
    }
    // Reads the place as a pointer. It is null as long as the place isn't bound, and again after
    // its reference is removed.
    static VariableRunTimeRecord* RecordAt(const DSLinkObj* data, int32_t place = kFirst) { return At<VariableRunTimeRecord*>(data, place); }
    static VariableRunTimeInfoLinkObj* Variable(const char* name)
    {
        return static_cast<VariableRunTimeInfoLinkObj*>(LinkObjFindByName(Ident(name), VariableRunTimeInfoLinkObj::kType));
    }
};

// Both places of one unit must hold the same record. Two units may have records of their own but
// share the variable's data.
TEST_F(VariableLinks, GiveAllSlotsOfAUnitOneRecord)
{
    const DSLinkObj *const first = UnitThatUses("First", "Rig:Tank.jqlib:Level"), *const second = UnitThatUses("Second", "Rig:Tank.jqlib:Level");
    ASSERT_TRUE(RecordAt(first));
    EXPECT_EQ(RecordAt(first), RecordAt(first, kFirst + 8));
    // The word between the two places belongs to neither, so binding must leave it at 0.
    EXPECT_EQ(At<uint32_t>(first, kFirst + 4), 0u);
    // The record's name is the network path made from the linker's name: Rig:Tank.jqlib:Level
    // loses the library's extension and becomes \\Rig\Tank\Level.
    EXPECT_EQ(RecordAt(first)->GetName(), R"(\\Rig\Tank\Level)");
    EXPECT_TRUE(RecordAt(first)->volatileData);
    EXPECT_EQ(RecordAt(first)->volatileData, RecordAt(second)->volatileData);
}

TEST_F(VariableLinks, FollowRenamesInAllDataSpaces)
{
    const DSLinkObj* const data = UnitThatUses("Unit", "Rig:Tank.jqlib:Level");
    // Running code may hold this address, so a rename may change the record's name but must not
    // move the data.
    void* const before = RecordAt(data)->volatileData;
    VariableRunTimeInfoLinkObj* const variable = Variable("Rig:Tank.jqlib:Level");
    ASSERT_TRUE(variable);
    EXPECT_EQ(variable->UpdateName(Ident("Rig:Pond.jqlib:Depth"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_EQ(RecordAt(data)->GetName(), R"(\\Rig\Pond\Depth)");
    EXPECT_EQ(RecordAt(data)->volatileData, before);
    EXPECT_FALSE(UnitOf(data)->m_linkObj->GetRefs().At(0)->PatchStatusBad());
}

// A clump may still have the datum's address when its unit's links are removed.
TEST_F(VariableLinks, NodesKeepTheVariableAlive)
{
    DSLinkObj* const data = UnitThatUses("Unit", "Rig:Tank.jqlib:Level");
    NodeData* node = nullptr;
    ASSERT_EQ(SharedVariableInit(0, 0, 0, nullptr, RecordAt(data), &node), kNoErr);
    void* datum = nullptr;
    // From here on the test has the datum's bare address, as a clump would. Only the node can keep
    // the memory behind it valid.
    ASSERT_EQ(SharedVariableDataPointerInit(node, &datum), kNoErr);
    // Takes away the unit's reference and those of its data space. This clears the place in the
    // data space, so the record can't be reached from there any more.
    ASSERT_EQ(UnitOf(data)->m_linkObj->GetRefs().At(0)->ChangeRefee(nullptr), kNoErr);
    for (LinkRef* const ref : data->GetRefs())
        ASSERT_EQ(ref->ChangeRefee(nullptr), kNoErr);
    EXPECT_EQ(RecordAt(data), nullptr);
    // Even the variable's own link object goes now. Acquire, the write through the old address and
    // Release still have to work until the node is disposed of.
    ASSERT_EQ(Variable("Rig:Tank.jqlib:Level")->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(SharedVariableDataPointerAcquire(node), kNoErr);
    *static_cast<int32_t*>(datum) = 5;
    EXPECT_EQ(SharedVariableDataPointerRelease(node), kNoErr);
    EXPECT_EQ(SharedVariableDispose(node), kNoErr);
}

// The first unit settles the variable's type. The second was compiled for a text and is marked as
// bad, while the first goes on working. A rename links both anew and must come to the same
// verdict.
TEST_F(VariableLinks, StopUnitsThatWereCompiledForOtherData)
{
    const DSLinkObj *const number = UnitThatUses("First", "Rig:Tank.jqlib:Level"), *const text = UnitThatUses("Second", "Rig:Tank.jqlib:Level", kText);
    EXPECT_FALSE(UnitOf(number)->m_linkObj->GetRefs().At(0)->PatchStatusBad());
    EXPECT_TRUE(UnitOf(text)->m_linkObj->GetRefs().At(0)->PatchStatusBad());
    ASSERT_EQ(Variable("Rig:Tank.jqlib:Level")->UpdateName(Ident("Rig:Tank.jqlib:Depth"), LinkObj::kRefsFollow), kNoErr);
    EXPECT_FALSE(UnitOf(number)->m_linkObj->GetRefs().At(0)->PatchStatusBad());
    EXPECT_TRUE(UnitOf(text)->m_linkObj->GetRefs().At(0)->PatchStatusBad());
}

// Compiled code doesn't depend on the variable's address and buffer size, so units may have different ones.
TEST_F(VariableLinks, LetUnitsNameOtherAddresses)
{
    constexpr char kOnNetwork[] = "{A042DD0E-A89E-4630-9BDE-FFF8596DAC40}";
    for (const auto& [unit, address, buffer] : {std::tuple("First", "one.", 5u), {"Second", "two.", 5u}, {"Third", "one.", 500u}}) {
        LinkBlock block;
        block.Begin(KQToAbsoluteVariableLinkRef::kType).Name("Rig:Tank.jqlib:Level").Text("").Text("").Text(kItem).Text(kOnNetwork);
        // The configuration is the cluster that Read puts at place 5: the address, the buffer size
        // and one more number. The last two numbers end the record as in OfUnit.
        Type(Type(block, kNumber), kNetworkConfig).Text(address).Number(buffer).Number(0).Number(0).Number(0);
        LinkObj* const object = UnitOf(UnitWithData(unit))->m_linkObj;
        EXPECT_EQ(Read(block, object), kNoErr);
        EXPECT_FALSE(object->GetRefs().At(0)->PatchStatusBad()) << unit;
    }
}

// The places are bound even if the variable can't work, but the record's interface stays null.
// This holds for an unknown interface as well as for a configuration of the wrong type.
TEST_F(VariableLinks, ServeNobodyWithoutAnInterfaceOrASoundConfiguration)
{
    const DSLinkObj* const unknown = UnitThatUses("First", "Rig:Tank.jqlib:Level", kNumber, kUnknown);
    ASSERT_TRUE(RecordAt(unknown));
    EXPECT_EQ(RecordAt(unknown)->interface, nullptr);

    DSLinkObj* const data = UnitWithData("Second");
    LinkBlock ofData, ofUnit;
    OfData(ofData, "Rig:Tank.jqlib:Flow", {kFirst});
    OfUnit(ofUnit, "Rig:Tank.jqlib:Flow", kInEngine, kNumber, kVoid);  // this type has no byte for the time stamps
    EXPECT_EQ(Read(ofData, data), kNoErr);
    EXPECT_EQ(Read(ofUnit, UnitOf(data)->m_linkObj), kNoErr);
    ASSERT_TRUE(RecordAt(data));
    EXPECT_EQ(RecordAt(data)->interface, nullptr);
}

// A relative name begins with the unit's name at the time of saving. On loading, the unit's
// present name replaces it, so Old:Tank.jqlib:Level is found as Renamed:Tank.jqlib:Level.
TEST_F(VariableLinks, NameRelativeVariablesAfterTheUnit)
{
    constexpr QuadChar kOfUnit = KQToRelativeVariableLinkRef::kType, kOfData = DSToRelativeVariableLinkRef::kType;
    DSLinkObj* const data = UnitWithData("Renamed");
    LinkBlock ofData, ofUnit, again;
    OfData(ofData, "Old:Tank.jqlib:Level", {kFirst}, kOfData);  // the name that the unit had when it was saved
    OfUnit(ofUnit, "Old:Tank.jqlib:Level", kInEngine, kNumber, kBoolean, kRelative, kOfUnit);
    EXPECT_EQ(Read(ofData, data), kNoErr);
    EXPECT_EQ(Read(ofUnit, UnitOf(data)->m_linkObj), kNoErr);
    ASSERT_TRUE(Variable("Renamed:Tank.jqlib:Level"));
    ASSERT_TRUE(RecordAt(data));
    EXPECT_EQ(RecordAt(data)->GetName(), R"(\\.\Renamed\Tank\Level)");
    auto* const ref = dynamic_cast<KQToRelativeVariableLinkRef*>(UnitOf(data)->m_linkObj->GetRefs().At(0));
    ASSERT_TRUE(ref);
    EXPECT_EQ(ref->GetInfo().persistentId, KQToVariableLinkRefBase::kKQRelativePersistIDGuid);  // stays the same after the reference was bound

    // A relative name of a single part, without a unit or library before it, is refused.
    OfUnit(again, "Level", kInEngine, kNumber, kBoolean, kRelative, kOfUnit);
    EXPECT_EQ(Read(again, UnitOf(data)->m_linkObj), kFailureErr);
}

// The file has two references to the same variable on each side. Each pair must become one
// reference, and the joined one must still serve both places.
TEST_F(VariableLinks, JoinRecordsOfOneVariable)
{
    DSLinkObj* const data = UnitWithData("Unit");
    LinkBlock ofData, ofUnit;
    OfData(ofData, "Rig:Tank.jqlib:Level", {kFirst});
    OfData(ofData, "Rig:Tank.jqlib:Level", {kFirst + 12});
    OfUnit(ofUnit, "Rig:Tank.jqlib:Level");
    OfUnit(ofUnit, "Rig:Tank.jqlib:Level");
    At<uint32_t>(data, kFirst) = At<uint32_t>(data, kFirst + 12) = 0x12345678;  // as data from the file
    EXPECT_EQ(Read(ofData, data), kNoErr);
    // The places must be cleared as soon as the data space's references are read. Otherwise the
    // number from the file could be taken for a pointer before the unit's reference is bound.
    EXPECT_EQ(At<uint32_t>(data, kFirst), 0u);
    EXPECT_EQ(At<uint32_t>(data, kFirst + 12), 0u);
    EXPECT_EQ(Read(ofUnit, UnitOf(data)->m_linkObj), kNoErr);
    EXPECT_EQ(data->GetRefs().Count(), 1);
    EXPECT_EQ(UnitOf(data)->m_linkObj->GetRefs().Count(), 1);
    EXPECT_TRUE(RecordAt(data));
    EXPECT_EQ(RecordAt(data), RecordAt(data, kFirst + 12));
}

// The type of the variable uses a type definition, which has to be loaded, too.
TEST_F(VariableLinks, NeedTheTypedefsOfTheirType)
{
    DSLinkObj* const data = UnitWithData("Unit");
    LinkBlock block;
    block.Begin(KQToAbsoluteVariableLinkRef::kType).Name("Rig:Tank.jqlib:Level").Text("").Text("").Text(kItem).Text(kInEngine);
    // The last number announces two type definitions, which the loop below writes with the same
    // name and type.
    Type(Type(block, kNumber), kBoolean).Zeros(1).Number(0).Number(2);
    for (int i = 0; i < 2; i++) {
        block.writer.Write4Char(MakeQuadChar("VRTC"));
        Type(block.Name("Litres"), kNumber);
    }
    EXPECT_EQ(Read(block, UnitOf(data)->m_linkObj), kNoErr);
    VariableRunTimeInfoLinkObj* const variable = Variable("Rig:Tank.jqlib:Level");
    ASSERT_TRUE(variable);
    EXPECT_EQ(variable->GetRefs().Count(), 1);  // the second reference is equal to the first
    // Litres isn't loaded yet, so the variable is bad, and this passes on to the unit that uses
    // it.
    EXPECT_TRUE(variable->IsBad());
    EXPECT_TRUE(UnitOf(data)->m_linkObj->IsBad());

    Gexon* const control = CreateKQOfKind(kControlKQ, Ident("Litres"), nullptr);
    control->m_persistFlags1 = KQPersistFlags1(0x100000);
    // The control needs the same type as the record gives for Litres, the 32-bit number at place
    // 1.
    control->GetCPTM() = GetiL();
    MgErr err = kNoErr;
    // Creating the link object makes Litres known to the linker. That alone must make the variable
    // and its unit good again, without reading the file a second time.
    EXPECT_TRUE(CreateKQLinkObj(&err, nullptr, control, kControlKQLinkObjType, control->m_identity, false));
    EXPECT_FALSE(variable->IsBad());
    EXPECT_FALSE(UnitOf(data)->m_linkObj->IsBad());
}

TEST_F(VariableLinks, WriteOnlyIntoPlainWords)
{
    DSLinkObj* const data = UnitWithData("Unit");
    LinkBlock ofData, ofUnit;
    // The last whole word of the data space is still a valid place.
    OfData(ofData, "Rig:Tank.jqlib:Level", {kEnd - 4});
    OfUnit(ofUnit, "Rig:Tank.jqlib:Level");
    EXPECT_EQ(Read(ofData, data), kNoErr);
    EXPECT_EQ(Read(ofUnit, UnitOf(data)->m_linkObj), kNoErr);
    EXPECT_TRUE(RecordAt(data, kEnd - 4));
    // These offsets must be refused: kEnd lies behind the data, kFirst + 2 isn't at the start of a
    // word, and -4 lies before the data. The offset kEnd - 4 was valid above but already belongs
    // to the variable Level.
    for (const int32_t place : {kEnd, kFirst + 2, 16, -4, kEnd - 4}) {
        LinkBlock other;
        OfData(other, "Rig:Tank.jqlib:Depth", {place});
        EXPECT_EQ(Read(other, data), kCorruptErr) << place;
    }
}

// Repeats the loading with a different allocation refused each time. Wherever it breaks off,
// removing the unit must also remove everything that was made until then.
TEST_F(VariableLinks, GoWithTheirUnitWhateverMemoryLacked)
{
    LinkBlock ofData, ofUnit;
    OfData(ofData, "Rig:Tank.jqlib:Level", {kFirst});
    OfUnit(ofUnit, "Rig:Tank.jqlib:Level");
    // Finished once, outside the loop, so that every attempt reads the same bytes.
    const AutoDSHandle<UHandle> dataBytes(ofData.Finish()), unitBytes(ofUnit.Finish());
    TMTypeList types;
    for (const TDR& type : {GetiL(), GetStringTD(), GetBoolTD(), GetVoidTD()})
        ASSERT_EQ(types.AddTD(type.GetTDImpPtr()), kNoErr);
    ForEachFailingAllocation([&] {
        // Only the reading is to run short of memory. The refusal is therefore switched off while
        // the unit is made and again while it is removed and checked.
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        DSLinkObj* const data = UnitWithData("Unit");
        LinkObj* const unit = UnitOf(data)->m_linkObj;
        JQDataOptions options(&types, nullptr, kNewestFile, false, false);
        LoadState load(unit->Identity(), LoadStateFlags::kNoDialog);
        gAllocRefuseProc = refuse;
        // Both are read even if the first fails, so the unit's references also meet a data space
        // whose own are incomplete.
        const MgErr err = data->UnFlattenRefs(&options, dataBytes, &load), unitErr = unit->UnFlattenRefs(&options, unitBytes, &load);
        gAllocRefuseProc = nullptr;
        EXPECT_EQ(unit->RemoveRecurse(), kNoErr);
        EXPECT_TRUE(WatchLinkObjs(VariableRunTimeInfoLinkObj::kType).empty());
        gAllocRefuseProc = refuse;
        // Tells the loop whether this attempt got through without running out of memory.
        return !err && !unitErr;
    });
    m_lines.Take();
}

// One file version with its name in the test report, a function that writes what follows the id in
// that version, and the name under which the variable must be found.
struct OldRecord {
    const char* name;
    uint32_t version;
    void (*write)(LinkBlock& block);
    const char* variable;
};
class OldVariableRecords : public VariableLinks, public testing::WithParamInterface<OldRecord> {};

// Two records stand one after the other. If the first were read too short or too far, the second
// would begin at the wrong byte, so the count of 2 shows that the length was right.
TEST_P(OldVariableRecords, AreReadToTheirEnd)
{
    DSLinkObj* const data = UnitWithData("Unit");
    LinkBlock block(GetParam().version);
    for (int i = 0; i < 2; i++) {
        // The texts "a" and "b" keep the two references apart, as equal ones would be joined.
        // "Rig" is put before the variable's name only for the two oldest versions, as the table
        // below shows.
        block.Begin(KQToAbsoluteVariableLinkRef::kType).Name("Tank.jqlib:Level").Text(i ? "b" : "a").Text("Rig").Text(kItem);
        GetParam().write(block);
    }
    EXPECT_EQ(Read(block, UnitOf(data)->m_linkObj), kNoErr);
    EXPECT_EQ(UnitOf(data)->m_linkObj->GetRefs().Count(), 2);  // one for each name by which the code uses the variable
    EXPECT_TRUE(Variable(GetParam().variable));
}

static void WithInfo(LinkBlock& block)
{
    block.Text(kInEngine);
    // The places 1 and 3 are the number and the Boolean in the list that Read builds. The zero
    // byte after them is the Boolean configuration's data.
    block.writer.WriteI16(1);
    block.writer.WriteI16(3);
    block.Zeros(1).Number(0);
}
// The versions differ in what follows the id: first a text alone, then a text and five bytes,
// later the interface with its types. Only the newest ends with the count of type definitions,
// which is why its entry adds one more number to WithInfo.
INSTANTIATE_TEST_SUITE_P(Versions, OldVariableRecords, testing::Values(
    OldRecord{"WithoutFlags",    0x08102007, [](LinkBlock& block) { block.Text("old"); }, "Rig:Tank.jqlib:Level"},
    OldRecord{"WithFlags",       0x08102008, [](LinkBlock& block) { block.Text("old").Zeros(5); }, "Rig:Tank.jqlib:Level"},
    OldRecord{"MachineInName",   0x08502037, [](LinkBlock& block) { block.Text("old").Zeros(5); }, "Tank.jqlib:Level"},
    OldRecord{"WithoutTypedefs", 0x10002247, WithInfo, "Tank.jqlib:Level"},
    OldRecord{"Newest",          kNewestFile, [](LinkBlock& block) { WithInfo(block), block.Number(0); }, "Tank.jqlib:Level"}),
    [](const auto& info) { return info.param.name; });

// Whatever a file contains, reading it ends. It must not write anything into the data space that would later be released as a handle.
TEST_F(VariableLinks, SurviveDamagedRecords)
{
    // The fixed seed makes each run damage the same bits, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 300; round++) {
        DSLinkObj* const data = UnitWithData("Unit" + std::to_string(round));
        LinkBlock ofData, ofUnit;
        OfData(ofData, "Rig:Tank.jqlib:Level", {kFirst});
        OfUnit(ofUnit, "Rig:Tank.jqlib:Level");
        for (LinkBlock* const block : {&ofData, &ofUnit}) {
            TMTypeList types;
            for (const TDR& type : {GetiL(), GetStringTD(), GetBoolTD(), GetVoidTD()})
                ASSERT_EQ(types.AddTD(type.GetTDImpPtr()), kNoErr);
            JQDataOptions options(&types, nullptr, kNewestFile, false, false);
            const AutoDSHandle<UHandle> bytes(block->Finish());
            const uint32_t size = DSGetHandleSize(bytes);
            // Flips a single bit in each of two random bytes and leaves the first 14 bytes alone.
            // Should both hit the same bit, the record is whole again, which does no harm here.
            for (int i = 0; i < 2; i++)
                (*bytes)[14 + random() % (size - 14)] ^= uint8_t(1 << random() % 8);
            // Without the cast the two branches would have different pointer types.
            LinkObj* const refer = block == &ofData ? static_cast<LinkObj*>(data) : UnitOf(data)->m_linkObj;
            LoadState load(refer->Identity(), LoadStateFlags::kNoDialog);
            (void)refer->UnFlattenRefs(&options, bytes, &load);
        }
    }
}

// UpdateFrom copies what differs and tells by its flags what kind of change that was. The info
// starts without a configuration, so the flag for a run-time change is expected each time.
TEST(VariableLinkerInfo, TellsRunTimeFromLinkChanges)
{
    const AlignedTypes types;
    using Info = VariableLinkerInfo;
    Info compiled;
    compiled.variableType = GetiL();
    compiled.configType = GetVoidTD();
    Info now = compiled, copy = compiled;
    EXPECT_EQ(copy.UpdateFrom(now, false, true, false), Info::kRunTimeChange);  // without a configuration, the variable always counts as changed
    now.persistentId = fq::hyx::Guid(GuidOf("11111111-2222-3333-4444-555555555555"));
    EXPECT_EQ(copy.UpdateFrom(now, false, false, false), Info::kRunTimeChange);
    EXPECT_FALSE(copy.persistentId == now.persistentId);  // the caller didn't ask for the id
    // Now the first argument asks for the id, so the new id is copied and counts as a change of
    // the link as well.
    EXPECT_EQ(copy.UpdateFrom(now, true, false, false), uint32_t(Info::kRunTimeChange | Info::kLinkChange));
    EXPECT_TRUE(copy.persistentId == now.persistentId);
    now.textList.emplace_back("text");
    now.variableType = GetStringTD();
    // The copy's id differs from the compiled one by now, yet both still describe the same data.
    // Only the new type, copied by the next call, ends that.
    EXPECT_TRUE(copy.HasSameData(compiled));
    EXPECT_EQ(copy.UpdateFrom(now, false, false, false), uint32_t(Info::kRunTimeChange | Info::kLinkChange));
    EXPECT_FALSE(copy.HasSameData(compiled));
}

}  // namespace
