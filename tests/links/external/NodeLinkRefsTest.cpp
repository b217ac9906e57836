/*
 * Loads compiled code into node objects and checks that it is called, found and linked to units.
 * The object files call TestCalled, which records the routine numbers in gCalled. Code comes
 * straight from an object file through Node, or from resources through LoadCINLinkObjForRef.
 */
#include "links/external/NodeLinkRefs.h"
#include "external/ExtCode.h"
#include "loading/KQRF.h"
#include "loading/LoadSources.h"
#include "support/Places.h"
#include "support/TempRoot.h"
#include "units/graph/UnitsWithData.h"
#include <fstream>

static std::vector<int> gCalled;
// C linkage keeps the name plain, so that the loaded object files can find this function by it.
extern "C" void TestCalled(int routine) { gCalled.push_back(routine); }

class NodeLinkRefsTest : public UnitsWithData {
protected:
    NodeLinkRefsTest() { EXPECT_EQ(InitExtCode(), kNoErr); }

    static std::string CodeIn(const char* file)
    {
        std::ifstream in(std::string(TEST_OBJECTS "/") + file, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }
    static CINLinkObj* Node(const char* file)
    {
        const std::string code = CodeIn(file);
        MgErr err = kNoErr;
        CINLinkObj* const node = CreateCINLinkObjFromCode(&err, Ident(file), nullptr, code.data(), code.size());
        EXPECT_EQ(err, kNoErr);
        return node;
    }
};

TEST_F(NodeLinkRefsTest, CodeIsToldWhenItComesAndGoes)
{
    const std::pair<const char*, std::vector<int>> nodes[] = {{"table.o", {7, 4, 6}}, {"old.o", {16, 24}}};
    for (const auto& [file, expected] : nodes) {
        // The numbers of the node before are still in the list. It is compared after the removal,
        // so it has to contain the calls at both ends of the node's life, in their order.
        gCalled.clear();
        CINLinkObj* const node = Node(file);
        ASSERT_TRUE(node);
        EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);
        EXPECT_EQ(gCalled, expected) << file;
    }
}

// A unit in a library knows its nodes by their whole names, while files only contain the last part.
TEST_F(NodeLinkRefsTest, ItsCodeComesFromTheUnitsFileOrFromOneOfItsOwn)
{
    constexpr QuadChar kAny = MakeQuadChar("JQIN");
    const TempRoot root;
    const PathRef path = UnixPath("/Node");
    int32_t file = 0;
    ASSERT_EQ(RCreateFile(&path, 1, kAny, kAny, 0), kNoErr);
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
    const std::string code = CodeIn("table.o");
    // The same code is stored under two types with one name, so this file can serve as the node's
    // own file and as the unit's.
    for (const QuadChar type : {CINLinkObj::kType, MakeQuadChar("PLAT")}) {
        UHandle data = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&data, code.data(), code.size()), kNoErr);
        ASSERT_EQ(RAdd(data, file, type, 0, reinterpret_cast<ConstPStr>("\x4Node")), kNoErr);
    }
    ASSERT_EQ(RCloseFile(file), kNoErr);

    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    MgErr err = kNoErr;
    // This identity has a path, so the code comes from the node's own file. Its resource is called
    // Node, without Lib.
    LinkObj* node = LoadCINLinkObjForRef(&err, Ident("Lib:Node", "/Node"), &load);
    ASSERT_TRUE(node) << err;
    // The node has to go, so that the one below can't simply be this one.
    EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);

    KQRF files;
    ASSERT_EQ(ROpenFile(&path, kFMReadOnly, &file, nullptr, nullptr), kNoErr);
    ASSERT_EQ(files.Attach(&file, 0x10008000, nullptr), kNoErr);
    // The identities below have no path, so the code has to come from the current source, which is
    // now the unit's file.
    ASSERT_EQ(OpenKQSourceFromResFileState(&load.currentSource, &files), kNoErr);
    node = LoadCINLinkObjForRef(&err, Ident("Lib:Node"), &load);
    EXPECT_TRUE(node) << err;
    EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(LoadCINLinkObjForRef(&err, Ident("Lib:None"), &load), nullptr);
    EXPECT_EQ(err, kResourceNotFoundErr);
    // The source works with files, so it is closed while that still exists.
    EXPECT_EQ(load.currentSource->Close(nullptr), kNoErr);
}

TEST_F(NodeLinkRefsTest, TheUnitsCodeFindsIt)
{
    DSLinkObj* const caller = UnitWithData("Caller");
    GenericList<int32_t> offsets;
    ASSERT_EQ(offsets.Insert(kFirst, kListEnd), kNoErr);
    auto* const ref = new DSToCINLinkRef(Ident("table.o"), caller, offsets);
    ref->SetFlags(true, false);
    // The reference comes before its node. Creating it succeeds, but it is bad until a node of the
    // same name appears, which then writes its address to kFirst. Removing the node sets the place
    // to null again.
    EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, true), kNoErr);
    EXPECT_TRUE(ref->PatchStatusBad());
    CINLinkObj* const node = Node("table.o");
    EXPECT_EQ(At<EXT_CODE_HEADER*>(caller, kFirst), node->Code());
    EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(At<EXT_CODE_HEADER*>(caller, kFirst), nullptr);
}
