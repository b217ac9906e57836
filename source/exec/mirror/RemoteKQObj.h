// A program unit as an object with mirrors: a development host's picture of a unit that runs here, or the other way round.
// Changes of the unit go to all of them, in transactions.
//
// Any thread may change the unit. Channels are added and removed by whoever owns them.
#pragma once
#include "components/Forward.h"
#include "core/threads/Lock.h"
#include "exec/charts/ChartPrevXValue.h"
#include "objects/remote/RemoteObj.h"
#include <map>

class RemoteKQObj : public fq::jq::remoteobject::RemoteObj {
public:
    // The server is the object of the engine where the unit runs. Throws std::bad_alloc.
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
    // How much of each of the element's charts went by the channel. For whoever sends by it just now.
    std::span<uint32_t> PreviousXValues(OrNull<const fq::jq::remoteobject::RChannel*> channel, int32_t element);
    void RestartChart(int32_t element, int32_t chartIndex);  // its points are counted from 0 again. Who calls holds the chart's lock
    void ForgetCharts();                                // with the unit's data space

private:
    void CountMirrors();
    void CommitTransaction(const fq::jq::remoteobject::RTransaction& transaction) override;

    fq::jq::remoteobject::LocalChannel m_toItself{this};
    fq::jq::remoteobject::TxBuilder m_builder;
    Lock<"RemoteKQObj counts"> m_countLock;
    std::atomic<bool> m_hasMirrors = false;
    Lock<"RemoteKQObj charts"> m_chartLock;
    std::map<uint32_t, ChartPrevXValue> m_charts;  // by the channel's reference
};

// Whether changes of the unit go to its mirrors as methods; else its remote panels get messages of their own.
bool RemoteKQObjReady(Gexon* unit);
