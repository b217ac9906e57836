// A program unit with mirrors on other machines: a development host's picture of a unit that runs
// here, or the reverse. Changes of the unit are sent to all mirrors, in transactions.
//
// Any thread may change the unit. Only the owner of a channel may add and remove it.
#pragma once
#include "components/Forward.h"
#include "core/threads/Lock.h"
#include "exec/charts/ChartPrevXValue.h"
#include "objects/remote/RemoteObj.h"
#include <map>

class RemoteKQObj : public fq::jq::remoteobject::RemoteObj {
public:
    // isServer is true on the engine where the unit runs. Throws std::bad_alloc.
    RemoteKQObj(RDomain rDomain, bool isServer);
    ~RemoteKQObj() override;

    virtual DataSpace* DataBlock() const = 0;
    virtual Gexon* OwnerKQ() const = 0;

    bool InheritsFrom(QuadChar type) const override { return type == MakeQuadChar("RKQO"); }
    void SetServerRef(uint32_t refOrNone) override;
    virtual fq::jq::remoteobject::TxBuilder* GetTxBuilder() { return &m_builder; }

    MgErr AddRChannel(OrNull<fq::jq::remoteobject::RChannel*> channel) override;
    MgErr RemoveRChannel(OrNull<fq::jq::remoteobject::RChannel*> channel) override;
    bool HasMirrors() const { return m_hasMirrors.load(std::memory_order_relaxed); }
    // For each chart of the element, how much of it was sent through the channel. Call only while
    // sending through that channel.
    std::span<uint32_t> PreviousXValues(OrNull<const fq::jq::remoteobject::RChannel*> channel, int32_t element);
    // Counts the chart's points from 0 again. The caller must hold the chart's lock.
    void RestartChart(int32_t element, int32_t chartIndex);
    void ForgetCharts();  // call when the unit's data space is deleted

private:
    void CountMirrors();
    void CommitTransaction(const fq::jq::remoteobject::RTransaction& transaction) override;

    fq::jq::remoteobject::LocalChannel m_toItself{this};
    fq::jq::remoteobject::TxBuilder m_builder;
    Lock<"RemoteKQObj counts"> m_countLock;
    std::atomic<bool> m_hasMirrors = false;
    Lock<"RemoteKQObj charts"> m_chartLock;
    std::map<uint32_t, ChartPrevXValue> m_charts;  // by the channel's reference number
};

// Whether changes of the unit are sent to its mirrors as method calls. If not, they receive
// messages, as panel clients always do.
bool RemoteKQObjReady(Gexon* unit);
