// A unit with nodes that can be marked.
#pragma once
#include "exec/debugging/Debuggee.h"
#include "support/TestKQ.h"

// The table of nodes has four entries: 1 is the unit as a whole, 2 and 3 are its nodes, and 0 isn't used.
struct DebuggedKQ : TestKQ {
    static constexpr int32_t kNodes = 4;

    DebuggedKQ()
    {
        Component<IDebuggee>::Provide(GetDebuggee());
        MakeDataSpace();
        const int32_t nodes = AddTable(kNodes * 8), startNodes = AddTable(8);  // may move the data space
        Init().debugNodeCount = kNodes;
        Init().debugTablePlace = nodes;
        Init().startNodesPlace = startNodes;
    }
    ~DebuggedKQ() override
    {
        Dispose();
        Component<IDebuggee>::Provide(nullptr);
    }

    DSInit& Init() { return *DSInitBlock(Header()); }
    int32_t AddTable(int32_t size)
    {
        uint32_t place = 0;
        EXPECT_EQ(DataSpaceAddEntry(dataSpace, TDRAlignedBlock(size, 4), &place, 0), kNoErr);
        return int32_t(place);
    }
    DSHeader* Start()
    {
        EXPECT_EQ(InitKQEntryRec(&Header()->entry, true, false), kNoErr);
        Header()->procs = new CodeProc[kCodeProcs]{};
        KQNormalInitCProcsHelper(Header());
        EXPECT_EQ(CodeSetExecSystemMsg(dataSpace), kNoErr);
        return Header();
    }
    int32_t Flags(int32_t node) { return GetDebuggee()->SStepFlag(Header(), node); }
};
