// Program units as the folders below them see them. Main thread, except for the plain queries about a unit that the
// caller keeps alive.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class IKQExecutionState;

class IGexon {
public:
    virtual JQContext* GetContext(const Gexon* unit) { return nullptr; }
    virtual IKQExecutionState* GetExecutionInterface(OrNull<Gexon*> unit) { return nullptr; }
    virtual KQExecState GetKQExecState(const Gexon* unit) { return KQExecState(0); }
    virtual int16_t GetReservedCount(const Gexon* unit) { return 0; }
    virtual int32_t CountCallers(Gexon* unit) { return 0; }        // units that call it
    virtual int32_t CountKQRefs(const Gexon* unit) { return -1; }  // references of clients to the unit; -1: no list
    virtual void GetKQName(const Gexon* unit, PStr name) { name[0] = 0; }         // its whole delimited name
    virtual void GetKQDebugString(OrNull<const Gexon*> unit, PStr text) { text[0] = 0; }  // for messages
    virtual Gexon* GetDataSpaceKQ(DataSpace* dataSpace) { return nullptr; }

    // The units of a context, chained; null at the ends.
    virtual Gexon* GetNextInstrument(const Gexon* unit) { return nullptr; }
    virtual Gexon* GetPreviousInstrument(const Gexon* unit) { return nullptr; }
    virtual bool OnTestSetCheap(const Gexon* unit, OrNull<const Gexon*> first) { return false; }

    // Units that are stored inside the file of another one.
    virtual bool IsEmbeddedInstanceIdentity(const LinkIdentity& identity) { return false; }
    // Whether the candidate is the unit that the reference names from that refer.
    virtual bool InstanceMatchByName(const LinkIdentity& reference, const LinkIdentity& candidate, const LinkIdentity& refer)
    {
        return false;
    }

    // Takes a unit out of use: its clients, its run, its panel. Requests: 0 also removes it if nobody holds it, 1 and 2
    // leave it loaded, 3 removes it in any case.
    // request: how a unit is taken out of use. 0: it is also removed if nobody holds it. 1: it stays loaded. 2: the same, and its run ends whoever holds it. 3: it is removed in any case.
    virtual void PhasedCloseDisconnectResetAndRemove(Gexon* unit, int32_t request) {}
};
