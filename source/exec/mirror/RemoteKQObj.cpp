/*
 * Tracks the channels that lead to a unit's mirrors and, for each channel, how far the unit's
 * charts have been sent. Adding or removing a channel updates the flag that senders test before
 * they open a transaction, and removing one also drops its chart positions. The unit holds a local
 * channel to itself from construction to destruction, which every count of channels has to allow
 * for. Whether changes travel as method calls at all is decided separately, from two settings and
 * the panels that are connected.
 */
#include "exec/mirror/RemoteKQObj.h"
#include "components/IRemotePanel.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/charts/StripChart.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"

using namespace fq::jq::remoteobject;

RemoteKQObj::RemoteKQObj(RDomain rDomain, bool isServer)
    : RemoteObj(rDomain, isServer), m_builder(this, nullptr, ServerRef(), rDomain)
{
    // The qualified call goes past the override, so nothing is counted here and m_hasMirrors keeps
    // its initial false.
    OrThrow(RemoteObj::AddRChannel(&m_toItself));
}

RemoteKQObj::~RemoteKQObj() { RemoteObj::RemoveRChannel(&m_toItself); }

void RemoteKQObj::SetServerRef(uint32_t refOrNone)
{
    RemoteObj::SetServerRef(refOrNone);
    // The builder was given the number at construction and keeps it apart from the base class, so
    // both have to be told.
    m_builder.SetServerRef(refOrNone);
}

MgErr RemoteKQObj::AddRChannel(OrNull<RChannel*> channel)
{
    const MgErr err = RemoteObj::AddRChannel(channel);
    CountMirrors();
    return err;
}

MgErr RemoteKQObj::RemoveRChannel(OrNull<RChannel*> channel)
{
    const MgErr err = RemoteObj::RemoveRChannel(channel);
    CountMirrors();
    if (channel) {
        const std::lock_guard lock(m_chartLock);
        // Otherwise a later channel with the same reference number would start in the middle of
        // the charts.
        m_charts.erase(channel->GetSelfRef());
    }
    return err;
}

// Counts the mirrors. If two threads do so at once, the one that stores last has also counted last.
void RemoteKQObj::CountMirrors()
{
    const std::lock_guard lock(m_countLock);
    // The unit's own local channel is counted too: 1 means no mirrors, 2 means one.
    m_hasMirrors = CountChannels() > 1;
}

std::span<uint32_t> RemoteKQObj::PreviousXValues(OrNull<const RChannel*> channel, int32_t element)
{
    ChartGroup* const group = channel && DataBlock() ? FindChartGroup(DataBlock()->Header(), element) : nullptr;
    if (!group)
        return {};
    const std::lock_guard lock(m_chartLock);
    ChartPrevXValue& charts = m_charts[channel->GetSelfRef()];
    if (int32_t(charts.GetPreviousXValues(element).size()) != group->count)  // the chart is new to this channel
        OrThrow(charts.Init(DataBlock()->Header()));
    return charts.GetPreviousXValues(element);
}

void RemoteKQObj::RestartChart(int32_t element, int32_t chartIndex)
{
    const std::lock_guard lock(m_chartLock);
    for (auto& [channel, charts] : m_charts)
        (void)charts.ResetPreviousXValue(element, chartIndex);  // no value of this chart was sent on the channel
}

void RemoteKQObj::ForgetCharts()
{
    const std::lock_guard lock(m_chartLock);
    m_charts.clear();
}

void RemoteKQObj::CommitTransaction(const RTransaction& transaction)
{
    if (transaction.ServerRef())
        Commit(transaction, m_toItself.GetSelfRef());
    else
        DBG_REPORT(kDPrintf, "RemoteKQObj::Commit No ServerRef!");
}

bool RemoteKQObjReady(Gexon* unit)
{
    // Both settings are read at the first call only; changing them later has no effect on a
    // running engine.
    static const bool mirrors = ReadSetting("RemoteKQObjReady");
    static const bool alsoWithPanels = ReadSetting("RemotePanelRemoteKQObjReady");
    if (!mirrors || alsoWithPanels)
        return mirrors;
    if (!ExecUnits().RemoteClientPanel(unit) && !ExecUnits().GetFPObservers(unit))
        return true;
    int32_t panels = 0, embedded = 0;
    // A single remote panel, counted as panels = 1 and embedded = 0, is enough to make this false,
    // and the unit's mirrors then get messages.
    return !Component<IRemotePanel>::Get().KQHasRemoteConnections(unit, &panels, &embedded, nullptr, nullptr) || (panels == 0 && embedded == 0);
}
