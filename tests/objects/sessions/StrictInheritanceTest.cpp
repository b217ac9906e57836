#include "core/memory/MemoryManager.h"
#include "external/Installed.h"
#include "objects/ObjMgrImports.h"
#include "objects/StartedClasses.h"
#include "objects/sessions/ClassDefinition.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/ProxyArgs.h"
#include "objects/sessions/RunningContext.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/TDRefnum.h"
#include <gmock/gmock.h>
#include <mutex>
#include <set>
#include <thread>

namespace {

std::mutex gCallsLock;
std::vector<std::string> gCalls;
void NoteCall(const char* call, uint32_t session, const void* detail)
{
    const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);  // the test may refuse memory, but not to its own notes
    std::string text = std::string(call) + ' ' + std::to_string(session);
    if (std::string(call) == "open" && detail)
        text += ' ' + StdStringFromLStr(LStrHandle(detail));
    if (std::string(call).ends_with("for")) {
        const auto& args = *static_cast<const CProxyArgs*>(detail);
        text += std::string(" ") + args.library + ' ' + args.function + ' ' + args.className + ' ' + std::to_string(args.index) + '/' +
                std::to_string(args.lastIndex);
    }
    const std::lock_guard lock(gCallsLock);
    gCalls.push_back(text);
    gAllocRefuseProc = refuse;
}

// Returns whether all sessions that were opened have been closed.
bool IsAllClosed()
{
    std::multiset<int> opened, closed;
    for (const std::string& call : gCalls)
        (call.starts_with("open") ? opened : closed).insert(std::stoi(call.substr(call.find(' '))));
    return closed == opened;
}

struct LayerOfTree {
    const char* name;
    const char* library;
};

// A chain of classes, beginning with the topmost one, in the form that compiled code passes.
struct Chain {
    explicit Chain(std::vector<LayerOfTree> layers, const char* kindName)
    {
        strcpy(kind, kindName);
        for (size_t i = 0; i < layers.size(); i++) {
            GMRCClassDefinition& def = classes[i];
            const auto offset = [&](const void* to) { return uint32_t(uintptr_t(to) - uintptr_t(&def)); };
            strcpy(names[i], layers[i].name);
            strcpy(libraries[i], layers[i].library);
            def = {offset(marks[i]), offset(kind), offset(names[i]), i ? offset(&classes[i - 1]) : 0, 0, i + 1 < layers.size() ? offset(&classes[i + 1]) : 0,
                   0, kRefUserDefined, -1, offset(libraries[i]), 1, 0, offset(closeProc), offset(closeProxyProc), 0, 0, offset(openProc), offset(openProxyProc), offset(leafProc)};
        }
    }
    GMRCClassDefinition classes[4] = {};
    uint8_t marks[4][2] = {};
    char kind[16], names[4][24], libraries[4][16];
    char openProc[16] = "LayerOpen", closeProc[16] = "LayerClose", openProxyProc[16] = "LayerOpenFor", closeProxyProc[16] = "LayerCloseFor", leafProc[16] = "LayerLeaf";
};

class StrictInheritanceTest : public testing::Test {
protected:
    StrictInheritanceTest()
    {
        gCalls.clear();
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("layers.out");
        const std::string folder = RootFolder() + "/c/fq-rt/system/";
        std::filesystem::copy(folder + "layers.out", folder + "others.out");
        Start("layers.out", 1);
        Start("others.out", 11);
    }
    ~StrictInheritanceTest()
    {
        for (ExtLib_t* library : m_libraries)
            UnloadExternalLib(library);
    }

    template <class... Args> void Call(size_t library, const char* name, Args... args)
    {
        void (*proc)(Args...) = nullptr;
        EXPECT_EQ(LoadExternalFunc(name, &m_libraries[library], reinterpret_cast<void**>(&proc)), kNoErr);
        proc(args...);
    }
    void Start(const char* library, uint32_t firstSession, uint32_t failing = 0)
    {
        m_libraries.push_back(nullptr);
        EXPECT_EQ(LoadExternalLib(library, &m_libraries.back()), kNoErr);
        Call(m_libraries.size() - 1, "LayerStart", &NoteCall, firstSession, failing);
    }
    // Sets the class that the topmost library names for the next session.
    void SetLeaf(const char* name, int32_t proxied = 0)
    {
        constexpr LStrHandle (*kNewText)(const char*) = [](const char* text) { return NewLStrFromStdString(text); };
        Call(0, "LayerSetLeaf", kNewText, name, proxied);
    }

    MgErr Open(Chain* chain, size_t asked, RefObject** refnum)
    {
        const GMRCClassDefinition& def = chain->classes[asked];
        EXPECT_EQ(GMRegisterRCGenSessionInfoWithParent(const_cast<GMRCClassDefinition*>(&def)), kNoErr);
        DSTM map;
        EXPECT_EQ(map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, chain->kind, chain->names[asked])), 0)), kNoErr);
        return GMOpenSesnWithClassDef(&def, kRefUserDefined, refnum, &map, 0, true);
    }
    static uint32_t SessionOf(const RefObject* refnum, const GMRCClassDefinition& def)
    {
        uint32_t session = 0;
        EXPECT_EQ(GMCookieAndClassToSesn(refnum, &def, &session, nullptr), kNoErr);
        return session;
    }

    StartedClasses m_classes;
    RunningContext m_running;
    DebugLines m_reports;
    std::vector<ExtLib_t*> m_libraries;
};
using testing::ElementsAre;
}  // namespace

TEST_F(StrictInheritanceTest, EachLibraryHasASession)
{
    Chain chain({{"A", "layers.out"}, {"B", "others.out"}, {"C", "others.out"}}, "Layers");
    SetLeaf("C");
    RefObject* refnum = nullptr;
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(Open(&chain, 0, &refnum), kNoErr);
    EXPECT_THAT(gCalls, ElementsAre("open 1 C", "open 11 C"));
    EXPECT_EQ(SessionOf(refnum, chain.classes[0]), 1u);
    EXPECT_EQ(SessionOf(refnum, chain.classes[1]), 11u);
    EXPECT_EQ(SessionOf(refnum, chain.classes[2]), 11u);

    gCalls.clear();
    EXPECT_EQ(GMCloseSesn(refnum), 911);  // the error of the last session, which is closed first
    EXPECT_THAT(gCalls, ElementsAre("close 11", "close 1"));
}

TEST_F(StrictInheritanceTest, LibrariesMeetInTheirLastClass)
{
    const struct {
        std::vector<LayerOfTree> layers;
        size_t sessions;
    } cases[] = {
        {{{"A", "layers.out"}, {"B", "layers.out"}}, 1},
        {{{"A", "layers.out"}, {"B", "others.out"}, {"C", "others.out"}, {"D", "layers.out"}}, 3},
        {{{"FileVariable1", "layers.out"}, {"B", "layers.out"}}, 1},
        {{{"A", "layers.out"}, {"FileVariable1", "layers.out"}}, 2},
    };
    int32_t number = 0;
    for (const auto& c : cases) {
        SCOPED_TRACE(++number);
        Chain chain(c.layers, ("Kind" + std::to_string(number)).c_str());
        SetLeaf(c.layers.back().name);
        RefObject* refnum = nullptr;
        ASSERT_EQ(Open(&chain, 0, &refnum), kNoErr);
        EXPECT_EQ(refnum->sessions.size(), c.sessions);
        if (c.sessions == 3) {
            EXPECT_EQ(SessionOf(refnum, chain.classes[2]), SessionOf(refnum, chain.classes[1]));
        }
        (void)GMCloseSesn(refnum);
    }
}

TEST_F(StrictInheritanceTest, WhatWasOpenedIsClosedWhenOneFails)
{
    Chain chain({{"A", "layers.out"}, {"B", "others.out"}}, "Layers");
    Call(1, "LayerStart", &NoteCall, 11u, 11u);
    SetLeaf("B");
    RefObject* refnum = nullptr;
    EXPECT_EQ(Open(&chain, 0, &refnum), 80);
    EXPECT_THAT(gCalls, ElementsAre("open 1 B", "close 1"));
    EXPECT_FALSE(GMRefObjHasOpenSesn(refnum));

    Call(1, "LayerStart", &NoteCall, 12u, 11u);
    EXPECT_EQ(Open(&chain, 0, &refnum), kNoErr);
    EXPECT_TRUE(GMRefObjHasOpenSesn(refnum));
}

TEST_F(StrictInheritanceTest, TheLeafClassHasToFit)
{
    Chain chain({{"A", "layers.out"}, {"B", "layers.out"}, {"C", "layers.out"}}, "Layers");
    RefObject* refnum = nullptr;
    SetLeaf("Nobody");
    EXPECT_EQ(Open(&chain, 0, &refnum), 1113);
    SetLeaf("A");
    EXPECT_EQ(Open(&chain, 1, &refnum), 1057);
    EXPECT_THAT(gCalls, ElementsAre());

    // Compiled code that doesn't know the named class gets a session of the nearest class above it.
    SetLeaf("C");
    chain.classes[1].firstChild = 0;
    EXPECT_EQ(Open(&chain, 1, &refnum), kNoErr);
    EXPECT_THAT(gCalls, ElementsAre("open 1 B"));
    (void)GMCloseSesn(refnum);
    EXPECT_EQ(GMOpenSesn("Layers", "A", kRefUserDefined, &refnum, nullptr, 0, true), kArgErr);
}

TEST_F(StrictInheritanceTest, ProxiesOpenAndCloseForOthers)
{
    Chain chain({{"A", "layers.out"}, {"B", "others.out"}}, "Layers");
    SetLeaf("B", 1);
    RefObject* refnum = nullptr;
    EXPECT_EQ(Open(&chain, 0, &refnum), kNoErr);
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    EXPECT_THAT(gCalls, ElementsAre("open for 1 layers.out LayerOpen A 0/1", "open for 11 others.out LayerOpen B 1/1",
                                    "close for 11 others.out LayerClose B 1/1", "close for 1 layers.out LayerClose A 0/1"));
}

TEST_F(StrictInheritanceTest, VariablesThatWereClosedStayClosed)
{
    Chain chain({{"A", "layers.out"}}, "Variable");
    SetLeaf("A");
    const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("v"));
    RefObject* refnum = nullptr;
    ASSERT_EQ(RefObjFindOrCreate(*name.Get(), &refnum, TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Variable", "A")), kTakesLock, nullptr, nullptr), kNoErr);
    ASSERT_EQ(NewUniquifiedRefObj(&refnum), kNoErr);
    EXPECT_EQ(Open(&chain, 0, &refnum), kNoErr);
    uint32_t session = 0, pair[2] = {};
    GMSesnInfo info;
    EXPECT_EQ(GMCookieAndClassToSesnExt2(refnum, &chain.classes[0], &session, &info, pair, nullptr), kNoErr);
    EXPECT_GT(pair[1], 1u);
    EXPECT_STREQ(info.className, "A");
    (void)GMCloseSesn(refnum);
    EXPECT_EQ(Open(&chain, 0, &refnum), -1950678961);
}

TEST_F(StrictInheritanceTest, ThreadsSeeAllSessionsOrNone)
{
    Call(1, "LayerStart", &NoteCall, 100000u, 0u);
    Chain chain({{"A", "layers.out"}, {"B", "others.out"}}, "Layers");
    SetLeaf("B");
    RefObject* shared = nullptr;
    const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("dev"));
    ASSERT_EQ(RefObjFindOrCreate(*name.Get(), &shared, TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Layers", "A")), kTakesLock, nullptr, nullptr), kNoErr);
    std::vector<std::thread> threads;
    for (int32_t t = 0; t < 6; t++)
        threads.emplace_back([&, t] {
            for (int32_t i = 0; i < 60; i++) {
                RefObject* refnum = shared;
                EXPECT_EQ(Open(&chain, 0, &refnum), kNoErr);
                const uint32_t session = SessionOf(refnum, chain.classes[1]);
                EXPECT_TRUE(!session || session >= 100000) << session;
                if ((i + t) % 2)
                    (void)GMCloseSesn(refnum);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    (void)GMCloseSesn(shared);
    EXPECT_FALSE(gCalls.empty());
    EXPECT_TRUE(IsAllClosed());
}

TEST_F(StrictInheritanceTest, WithoutMemoryNothingStaysHalfOpen)
{
    Chain chain({{"A", "layers.out"}, {"B", "others.out"}}, "Layers");
    SetLeaf("B");
    RefObject* refnum = nullptr;
    ASSERT_EQ(Open(&chain, 0, &refnum), kNoErr);
    (void)GMCloseSesn(refnum);
    DSTM map;
    ASSERT_EQ(map.AddEntry(TypeMapEntry(TDRRefnum(TDRUserDefinedDAZu(kRefUserDefined, "Layers", "A")), 0)), kNoErr);
    ForEachFailingAllocation([&] {
        RefObject* opened = nullptr;
        const MgErr err = GMOpenSesnWithClassDef(&chain.classes[0], kRefUserDefined, &opened, &map, 0, true);
        EXPECT_EQ(GMRefObjHasOpenSesn(opened), !err);
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        (void)GMDisposeSesnInternal(&opened);
        EXPECT_EQ(RefObjListCount(false), 0);
        EXPECT_TRUE(IsAllClosed());
        gAllocRefuseProc = refuse;
        return !err;
    });
}
