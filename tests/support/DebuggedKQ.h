// A unit whose nodes can be marked.
#pragma once
#include "exec/debugging/Debuggee.h"
#include "support/TestKQ.h"

// Its table has four entries, so nodes 1 to 3, of which 1 is the unit as a whole.
struct DebuggedKQ : TestKQ {
    static constexpr int32_t kNodes = 4;

    DebuggedKQ()
    {
        Component<IDebuggee>::Provide(GetDebuggee());
        MakeDataSpace();
        const int32_t nodes = AddTable(kNodes * 8), startNodes = AddTable(8);  // the data space moves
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
