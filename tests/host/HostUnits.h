// What units need that come from files, in tests of what a development host hears of them.
#pragma once
#include "context/ContextTesting.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "linker/units/KQLinkerCallbacks.h"
#include "support/UnitFiles.h"
#include "types/kinds/TestDatum.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"

class HostUnitTest : public ContextTest {
protected:
    explicit HostUnitTest(const char* file = "panel.kq")
    {
        InitLinker();
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
        m_context = Open("Cell");
        MgErr err = kNoErr;
        m_unit = LoadUnitFile(file, m_context, &err);
        EXPECT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
        MakeReady();
        m_lines.Take();
    }
    ~HostUnitTest() override
    {
        RemoveUnit(m_unit);
        CloseJQContextObj(&m_context);
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
    }

    // Its own code needs routines that the application installs: the engine's own procedures take its place.
    void MakeReady()
    {
        m_unit->m_persistFlags1 &= ~kKQCompileBad;
        CodeDisposeCodePtrs(Header());
        Header()->procs = new CodeProc[kCodeProcs]{};
        KQNormalInitCProcsHelper(Header());
        EXPECT_EQ(CodeSetExecSystemMsg(Space()), kNoErr);
    }

    DataSpace* Space() const { return m_unit->m_execution.dataBlock; }
    DSHeader* Header() const { return Space()->Header(); }
    template <class T> T& Operate(int32_t element) const { return *static_cast<T*>(m_unit->m_fpData.GetOperateDataPtr(element)); }

    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLinkerCallbacks> m_callbacks;
    JQContext* m_context = nullptr;
    Gexon* m_unit = nullptr;
};
