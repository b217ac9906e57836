// Units that are loaded from files, and a development host that knows them.
#pragma once
#include "host/HostFixture.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "host/connection/Channels.h"
#include "linker/graph/LinkerInterface.h"
#include "links/StandardKinds.h"
#include "loading/KQLoadingCallbacks.h"
#include "support/UnitFiles.h"
#include "types/kinds/TestDatum.h"
#include "units/graph/KQLinkObj.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"

class HostUnitTest : public HostTest {
protected:
    explicit HostUnitTest(const char* file = "panel.kq", const std::string& settings = "") : HostTest(settings)
    {
        RegisterLinkRefKinds(StandardLinkRefKinds());
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
        m_unit = Load(file);
        m_lines.Take();
    }
    ~HostUnitTest() override
    {
        m_hosts.clear();
        RunLoopUntil([this] { return !m_protocol->ListedConnection(); });
        while (m_context->FirstKQ())
            RemoveUnit(m_context->FirstKQ());
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
        UnregisterLinkRefKinds();
    }

    Gexon* Load(const char* file)
    {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitFile(file, m_context, &err);
        EXPECT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
        MakeReady(unit);
        return unit;
    }

    // Connects a host, which then knows the unit by a number of its own and shows its panel.
    Host& ConnectAndAttach()
    {
        Host& host = ConnectAndEstablish();
        Attach();
        return host;
    }
    void Attach()
    {
        ChanInfo* channel = nullptr;
        EXPECT_EQ(CreateChannel(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj), &channel), kNoErr);
        channel->hostChannel = kHostChannel;
        Header()->windowOpen = 1;
    }

    DataSpace* Space() const { return m_unit->m_execution.dataBlock; }
    DSHeader* Header() const { return Space()->Header(); }
    template <class T> T& Operate(int32_t element) const { return *static_cast<T*>(m_unit->m_fpData.GetOperateDataPtr(element)); }

    static constexpr uint32_t kHostChannel = 1000;
    AlignedTypes m_types;
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLoadingCallbacks> m_callbacks;
    Gexon* m_unit = nullptr;

private:
    // The unit's own code needs routines that the application installs. So the engine's own procedures take its place.
    static void MakeReady(Gexon* unit)
    {
        DataSpace* const dataSpace = unit->m_execution.dataBlock;
        unit->m_persistFlags1 &= ~kKQCompileBad;
        CodeDisposeCodePtrs(dataSpace->Header());
        dataSpace->Header()->procs = new CodeProc[kCodeProcs]{};
        KQNormalInitCProcsHelper(dataSpace->Header());
        EXPECT_EQ(CodeSetExecSystemMsg(dataSpace), kNoErr);
    }
};
