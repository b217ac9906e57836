/*
 * Loads compiled object files as code nodes and checks that the code is told when it comes and
 * goes, and that a unit's data points to the code as long as the node exists. Calls arriving at
 * TestCalled are gathered in gCalled and compared by number and order.
 */
#include "linker/external/NodeLinkRefs.h"
#include "external/ExtCode.h"
#include "linker/dataspace/UnitsWithData.h"
#include <fstream>

static std::vector<int> gCalled;
// C linkage keeps the function's name unmangled, so that loaded code can refer to it by that name.
extern "C" void TestCalled(int routine) { gCalled.push_back(routine); }

class NodeLinkRefsTest : public UnitsWithData {
protected:
    NodeLinkRefsTest() { EXPECT_EQ(InitExtCode(), kNoErr); }

    static CINLinkObj* Node(const char* file)
    {
        std::ifstream in(std::string(TEST_OBJECTS "/") + file, std::ios::binary);
        const std::string code{std::istreambuf_iterator<char>(in), {}};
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
        gCalled.clear();
        CINLinkObj* const node = Node(file);
        ASSERT_TRUE(node);
        EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);
        EXPECT_EQ(gCalled, expected) << file;
    }
}

TEST_F(NodeLinkRefsTest, TheUnitsCodeFindsIt)
{
    DSLinkObj* const caller = UnitWithData("Caller");
    GenericList<int32_t> offsets;
    // Lists the places in the caller's data that receive the code's address; here there is just
    // one.
    ASSERT_EQ(offsets.Insert(kFirst, kListEnd), kNoErr);
    auto* const ref = new DSToCINLinkRef(Ident("table.o"), caller, offsets);
    ref->SetFlags(true, false);
    EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, 1), kNoErr);
    EXPECT_TRUE(ref->PatchStatusBad());
    // The reference was completed first and is bad for want of a node. Creating the node writes
    // its code's address into the caller's data, and removal must set it back to null, or the unit
    // would be left with a pointer to code that has gone.
    CINLinkObj* const node = Node("table.o");
    EXPECT_EQ(At<EXT_CODE_HEADER*>(caller, kFirst), node->Code());
    EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(At<EXT_CODE_HEADER*>(caller, kFirst), nullptr);
}
