#include "objects/sessions/GMSession.h"
#include "core/memory/MemoryManager.h"
#include "external/Installed.h"
#include "objects/StartedClasses.h"
#include "objects/sessions/GenClass.h"
#include "support/DebugLines.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <thread>

namespace {
class GMSessionTest : public testing::Test {
protected:
    GMSessionTest()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("sessions.out");
        EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Meter", "sessions.out", "SesnOpen", "SesnClose", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
        EXPECT_EQ(GMRegisterRCGenSessionInfo("Meters", "Broken", "sessions.out", "SesnRefuse", "SesnClose", -1, kRefUserDefined, 1, nullptr, nullptr, nullptr), kNoErr);
        for (const char* const name : {"Meter", "Broken"})
            EXPECT_EQ(m_map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Meters", name)), 0)), kNoErr);
        EXPECT_EQ(LoadExternalLib("sessions.out", &m_library), kNoErr);
    }
    ~GMSessionTest() { UnloadExternalLib(m_library); }

    RefObject* Named(const char* name, int32_t type = 0)
    {
        LStrHandle text = NewLStrFromStdString(name);
        RefObject* object = nullptr;
        EXPECT_EQ(RefObjFindOrCreate(*text, &object, m_map.GetTME(type).GetTD(), true, nullptr, nullptr), kNoErr);
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
        return object;
    }
    int32_t CountOf(bool closed)
    {
        int32_t (*count)(int32_t) = nullptr;
        EXPECT_EQ(LoadExternalFunc("SesnCount", &m_library, reinterpret_cast<void**>(&count)), kNoErr);
        return count(closed);
    }
    static uint32_t SessionOf(const RefObject* refnum)
    {
        uint32_t session = 9;
        EXPECT_EQ(GMCookieToSesn(refnum, &session, nullptr), kNoErr);
        return session;
    }

    StartedClasses m_classes;
    DebugLines m_reports;
    DSTM m_map;
    ExtLib_t* m_library = nullptr;
};
}  // namespace

TEST_F(GMSessionTest, IsOpenedOnceAndClosedOnce)
{
    RefObject* refnum = Named("dev1");
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(GMOpenSesn("Meters", "Meter", kRefUserDefined, &refnum, &m_map, 0, true), kNoErr);
    EXPECT_EQ(CountOf(false), 1);
    EXPECT_EQ(SessionOf(refnum), 101u);
    EXPECT_EQ(SessionOf(Named("dev1")), 101u);
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    EXPECT_EQ(CountOf(true), 1);
    EXPECT_EQ(SessionOf(refnum), 0u);
    EXPECT_EQ(SessionOf(reinterpret_cast<RefObject*>(0x1234)), 0u);
    EXPECT_EQ(GMCloseSesn(reinterpret_cast<RefObject*>(0x1234)), kNoErr);

    RefObject* broken = Named("dev2", 1);
    EXPECT_EQ(GMOpenSesn("Meters", "Broken", kRefUserDefined, &broken, &m_map, 1, true), 79);
    EXPECT_EQ(SessionOf(broken), 0u);
    EXPECT_EQ(GMOpenSesn("Others", "Meter", kRefUserDefined, &broken, &m_map, 0, true), kArgErr);
}

TEST_F(GMSessionTest, IsOpenedByOneThread)
{
    RefObject* const refnum = Named("dev1");
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 4; i++)
        threads.emplace_back([&] {
            RefObject* own = refnum;
            EXPECT_EQ(GMOpenSesn("Meters", "Meter", kRefUserDefined, &own, &m_map, 0, true), kNoErr);
            EXPECT_EQ(SessionOf(own), 101u);
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(CountOf(false), 1);
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
}

TEST_F(GMSessionTest, LibrariesRegisterTheirOwn)
{
    const auto text = [](const char* s) { return NewLStrFromStdString(s); };
    LStrHandle name = text("img"), kind = text("Cameras"), cls = text("Camera"), library = text("sessions.out"), close = text("SesnClose");
    RefObject* refnum = nullptr;
    EXPECT_EQ(UDRegisterSesn(name, 555, nullptr, cls, &refnum, -1, library, 1, nullptr, close), kArgErr);
    EXPECT_EQ(UDRegisterSesn(name, 555, kind, cls, &refnum, -1, library, 1, nullptr, close), kNoErr);
    EXPECT_EQ(SessionOf(refnum), 555u);
    EXPECT_EQ(UDRegisterSesn(name, 556, kind, cls, &refnum, -1, library, 1, nullptr, close), kNoErr);
    EXPECT_EQ(SessionOf(refnum), 556u);
    LStrHandle found = nullptr;
    EXPECT_EQ(UDCookieToName(&found, &refnum), kNoErr);
    EXPECT_EQ(StdStringFromLStr(found, true), "img");
    EXPECT_EQ(GMDisposeSesnInternal(&refnum), kNoErr);
    EXPECT_EQ(CountOf(true), 1);

    RefObject* unnamed = nullptr;
    EXPECT_EQ(UDRegisterSesn(nullptr, 7, kind, cls, &unnamed, -1, library, 1, nullptr, close), kNoErr);
    EXPECT_EQ(SessionOf(unnamed), 7u);
    EXPECT_EQ(UDUnregisterSesn(&unnamed), kNoErr);
    EXPECT_EQ(unnamed, nullptr);
    EXPECT_EQ(CountOf(true), 1);
    for (const LStrHandle each : {name, kind, cls, library, close})
        DSDisposeHandle(reinterpret_cast<UHandle>(each));
}

TEST_F(GMSessionTest, TreesOfClassesAreRegisteredOnce)
{
    struct {
        GMRCClassDefinition classes[3];
        uint8_t marks[3][2];
        char kind[8] = "Tree", names[3][8] = {"Root", "Branch", "Leaf"};
    } tree = {};
    const auto offset = [&](const void* to, int32_t from) { return uint32_t(uintptr_t(to) - uintptr_t(&tree.classes[from])); };
    for (int32_t i = 0; i < 3; i++) {
        tree.classes[i].marks = offset(tree.marks[i], i);
        tree.classes[i].kindName = offset(tree.kind, i);
        tree.classes[i].className = offset(tree.names[i], i);
        tree.classes[i].kind = kRefUserDefined;
        tree.classes[i].parent = i ? offset(&tree.classes[i - 1], i) : 0;
        tree.classes[i].firstChild = i < 2 ? offset(&tree.classes[i + 1], i) : 0;
    }
    for (int32_t times = 0; times < 2; times++)
        EXPECT_EQ(GMRegisterRCGenSessionInfoWithParent(&tree.classes[1]), kNoErr);
    const TDRUserDefinedDAZu root(kRefUserDefined, "Tree", "Root"), leaf(kRefUserDefined, "Tree", "Leaf");
    EXPECT_TRUE(ObjManagers::IsParent(root, leaf));
    EXPECT_FALSE(ObjManagers::IsParent(leaf, root));
    EXPECT_EQ(ObjManagers::GetClass(TDRUserDefinedDAZu(kRefUserDefined, "tree", "Root")), nullptr);
    EXPECT_TRUE(tree.marks[2][0]);
}
