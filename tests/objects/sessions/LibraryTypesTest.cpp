/*
 * Checks what the engine does with classes that an external library registers: it delivers and
 * frees their events, has user data compared by the library, finds classes by kind and name, and
 * leaves no half-registered class when memory runs out. The fixture loads state.out before a
 * test's body runs. The tests name its procedures as strings, and calls into the engine then end
 * up in the library. For events, a Listener takes the place of the component that waits for them
 * and keeps the delivered data for inspection.
 */
#include "core/memory/MemoryManager.h"
#include "external/Installed.h"
#include "objects/ObjMgrImports.h"
#include "objects/StartedClasses.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/GenEvent.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/TDHooks.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include <gmock/gmock.h>

namespace {

// Stands in for the code that waits for events, and keeps the last event.
class Listener : public IObjMgrImports {
public:
    Listener() { Component<IObjMgrImports>::Provide(this); }
    ~Listener()
    {
        // The engine loses its pointer to this object before the data are released, so no later
        // event is sent to a destroyed listener.
        Component<IObjMgrImports>::Provide(nullptr);
        Drop();
    }
    bool ShouldGenerateEvent(RefnumKind kind, uint32_t eventCode, RefObject** sender) override
    {
        code = eventCode;
        // The code is stored even for events that are refused here. When the first session isn't
        // 5, OMEventFired2 returns kArgErr, as the call with session 6 shows.
        return isWaiting && kind == kRefUserDefined && (*sender)->sessions[0].session == 5;
    }
    void CreateAndOccurEvent(uint32_t, RefnumKind, uint32_t, void* eventData, uint32_t, const TDR& eventType, RefObject*) override
    {
        // The listener owns eventData from here on. The former data must go first, while type
        // still describes them.
        Drop();
        data = eventData;
        type = TDRCluster(eventType);
    }
    template <class T> const T& Field(uint32_t index) const { return *static_cast<const T*>(type.GetEltDataPtr(index, static_cast<const void*>(data))); }

    bool isWaiting = true;
    uint32_t code = 0;
    void* data = nullptr;
    TDRCluster type;

private:
    void Drop()
    {
        // Strings inside the data are handles of their own. DeflateDatum releases them with the
        // help of type, so it has to come before the block itself is disposed of.
        if (data)
            (void)type.DeflateDatum(data, 0);
        DSDisposePtr(std::exchange(data, nullptr));
    }
};

class LibraryTypesTest : public testing::Test {
protected:
    LibraryTypesTest()
    {
        SetDSAlignment(8);
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("state.out");
        EXPECT_EQ(LoadExternalLib("state.out", &m_library), kNoErr);
    }
    ~LibraryTypesTest() { UnloadExternalLib(m_library); }
    static void Register(int16_t kind, const char* kindName, std::vector<std::pair<ProcSelection, const char*>> procs)
    {
        GMClassInfo info{TDRUserDefinedDAZu(RefnumKind(kind), kindName, "Thing"), "state.out", {}, -1};
        for (const auto& [selection, name] : procs)
            info.procs[selection] = name;
        EXPECT_EQ(GMRegisterClass(info), kNoErr);
    }

    StartedClasses m_classes;
    DebugLines m_reports;
    ExtLib_t* m_library = nullptr;
};
}  // namespace

TEST_F(LibraryTypesTest, EventsTakeTheirDataAlong)
{
    Register(kRefUserDefined, "Meters", {{kProcEventFree, "StateFreeEvents"}});
    constexpr uint32_t kLong = 3, kDouble = 10;
    // The first four parameters don't reach the listener. Both the record below and the delivered
    // cluster begin with count, so the cluster has 4 elements and Field(0) is count.
    const GMEventParam params[] = {{kLong, 0, "session"}, {kLong, 0, nullptr}, {kLong, 0, nullptr}, {kLong, 0, nullptr},
                                   {kLong, 0, "count"}, {kDouble, 1, "value"}, {GMEventParam::kCString, 0, "text"}, {GMEventParam::kPascalString, 0, "short"}};
    // Adding the same event again succeeds but leaves one entry in the list. The code is added as
    // 0xE0000007, fired as 7 and delivered as 0x40000007.
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(GMAddRCGenEventInfo(kRefUserDefined, "Meters", "Thing", std::size(params), params, nullptr, int32_t(0xE0000007)), kNoErr);
    EXPECT_EQ(GMAddRCGenEventInfo(kRefUserDefined, "Meters", "Other", std::size(params), params, nullptr, 7), kNoOMClassErr);
    const TDRUserDefinedDAZu id(kRefUserDefined, "Meters", "Thing");
    EXPECT_EQ(ObjManagers::GetClass(id)->EventList()->Count(), 1);

    const struct {
        int32_t count;
        double value;
        const char* text;
        const char* shortText;
    } record = {3, 2.5, "hello", "\x02yo"};
    const void* data = &record;
    LStrHandle kind = NewLStrFromStdString("Meters"), cls = NewLStrFromStdString("Thing");
    EXPECT_EQ(OMEventFired2(5, kRefUserDefined, kind, cls, 7, &data), kArgErr);  // no code waits for events
    Listener listener;
    EXPECT_EQ(OMEventFired2(6, kRefUserDefined, kind, cls, 7, &data), kArgErr);
    EXPECT_EQ(OMEventFired2(5, kRefUserDefined, kind, cls, 8, &data), kFailureErr);
    EXPECT_EQ(OMEventFired2(5, kRefUserDefined, kind, cls, 7, &data), kNoErr);
    ASSERT_EQ(listener.type.GetNumElts(), 4u);
    EXPECT_EQ(listener.code, 0x40000007u);
    EXPECT_EQ(listener.Field<int32_t>(0), 3);
    EXPECT_EQ(listener.Field<double>(1), 2.5);
    EXPECT_EQ(StdStringFromLStr(listener.Field<LStrHandle>(2)), "hello");
    EXPECT_EQ(StdStringFromLStr(listener.Field<LStrHandle>(3)), "yo");
    EXPECT_EQ(listener.type.FindEltByName("short"), 3);
    DSDisposeHandle(kind);
    DSDisposeHandle(cls);

    const int32_t* (*freed)() = nullptr;
    EXPECT_EQ(LoadExternalFunc("StateFreed", &m_library, reinterpret_cast<void**>(&freed)), kNoErr);
    // Unregistering calls StateFreeEvents, and StateFreed returns what the library noted: session
    // 5, then the 9 passed here.
    EXPECT_EQ(GMUnregisterSesnEvents(5, id, 9, 0), kNoErr);
    EXPECT_EQ(freed()[0], 5);
    EXPECT_EQ(freed()[1], 9);
}

// Programs name the library's folder on the computer where they were made.
TEST_F(LibraryTypesTest, ALibraryThatIsLoadedIsFoundByItsName)
{
    const TDRUserDefinedDAZu id(kRefUserDefined, "Valves", "Thing");
    GMClassInfo info{id, "C:\\Projects\\Plant\\state.out", {}, -1};
    info.procs[kProcEventFree] = "StateFreeEvents";
    ASSERT_EQ(GMRegisterClass(info), kNoErr);
    // This succeeds although the folder in the path isn't the one from which the fixture loaded
    // state.out: the file name is enough to find StateFreeEvents.
    EXPECT_EQ(GMUnregisterSesnEvents(5, id, 9, 0), kNoErr);
}

TEST_F(LibraryTypesTest, UserDataAreComparedByTheLibrary)
{
    Register(kRefUserDefinedTag, "Tags", {{kProcCompareUserData, "StateCompare"}, {kProcHasEmbeddedDataType, "StateHasType"}});
    const TDRUserDefinedDAZu id(kRefUserDefinedTag, "Tags", "Thing"), plain(kRefUserDefinedTag, "Plain", "Thing");
    JqVariant data;
    const auto* const context = reinterpret_cast<const JQContext*>(&data);
    int32_t result = 0;
    EXPECT_EQ(TDCallRCRefnumComparisonFunc(id, &data, &data, context, context, &result), kNoErr);
    EXPECT_EQ(uint32_t(result), kDiffType | kDiffConvert);
    EXPECT_EQ(TDCallRCRefnumComparisonFunc(id, &data, &data, context, nullptr, &result), kArgErr);
    EXPECT_EQ(uint32_t(result), kDiffType);
    EXPECT_EQ(TDCallRCRefnumComparisonFunc(plain, &data, &data, context, context, &result), kArgErr);

    EXPECT_EQ(gRCRefnumProcs.hasEmbeddedDataType(id, &data, context, &result), kNoErr);
    EXPECT_EQ(result, 1);
    // Starts with a type, so the check below shows that the call clears it. The class has no
    // procedure for getting an embedded type, which counts as having none and not as an error.
    // Setting one does fail.
    TDR type = GetVoidTD();
    EXPECT_EQ(gRCRefnumProcs.getEmbeddedDataType(id, &data, context, &type), kNoErr);
    EXPECT_FALSE(type);
    EXPECT_EQ(gRCRefnumProcs.setEmbeddedDataType(id, nullptr, context, GetBoolTD().CloneOrCheckOut()), kNotSupportedErr);
}

TEST_F(LibraryTypesTest, AKindIsItsNameToTheLetter)
{
    Register(kRefUserDefinedTag, "Tags", {});
    Register(kUserDefinedTagKind, "Tags", {{kProcHasEmbeddedDataType, "StateHasType"}});
    // No class is called Any here: a class manager is found by the refnum kind and the kind's name
    // alone, and upper and lower case differ.
    EXPECT_TRUE(ObjManagers::GetClassMgr(TDRUserDefinedDAZu(kRefUserDefinedTag, "Tags", "Any")));
    EXPECT_FALSE(ObjManagers::GetClassMgr(TDRUserDefinedDAZu(kRefUserDefinedTag, "tags", "Any")));
    EXPECT_FALSE(ObjManagers::GetClassMgr(TDRUserDefinedDAZu(kRefUserDefined, "Tags", "Any")));
    const TDRUserDefinedDAZu tag(kUserDefinedTagKind, "Tags", "Thing");
    // Registering this kind makes no class that GetClass can find, yet StateHasType is called for
    // it below.
    EXPECT_FALSE(ObjManagers::GetClass(tag));
    int32_t has = 0;
    EXPECT_EQ(gRCRefnumProcs.hasEmbeddedDataType(tag, reinterpret_cast<JqVariant*>(&has), reinterpret_cast<JQContext*>(&has), &has), kNoErr);
    EXPECT_EQ(has, 1);
    // Kinds that belong to the engine can't be registered by a library.
    EXPECT_EQ(GMRegisterRCGenSessionInfo("Tags", "Thing", "state.out", "", "", -1, kRefVisa, 1, nullptr, nullptr, nullptr), kArgErr);
}

TEST_F(LibraryTypesTest, AClassIsCompleteOrNotThere)
{
    const TDRUserDefinedDAZu base(kRefUserDefined, "Meters", "Base"), id(kRefUserDefined, "Meters", "Thing");
    ForEachFailingAllocation([&] {
        const MgErr baseErr = GMRegisterClass({base, "state.out"});
        GMClassInfo info{id, "state.out"};
        info.procs[kProcClose] = "StateClose";
        info.parent = base;
        const MgErr err = GMRegisterClass(info);
        // The checks may need memory themselves, so refusal is suspended for them and restored
        // before the callback returns.
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        // If registration fails, neither the class nor its link to the parent may be found. If it
        // succeeds, both must be there, with the name of the close procedure.
        EXPECT_EQ(ObjManagers::GetClass(id) != nullptr, !err);
        EXPECT_EQ(ObjManagers::IsParent(base, id), !err);
        EXPECT_EQ(!err, GMGetClassProps(id) && GMGetClassProps(id)->Hook(kProcClose).GetName() == "StateClose");
        gAllocRefuseProc = refuse;
        return !baseErr && !err;
    });
}
