// Program units, as lower folders see them. Main thread only, except for simple queries about a unit that the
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
    virtual bool RunsItself(const Gexon* unit) { return false; }  // and not for a caller
    virtual int16_t GetReservedCount(const Gexon* unit) { return 0; }
    virtual int32_t CountCallers(Gexon* unit) { return 0; }        // number of units that call it
    // Number of references that clients have to the unit; -1 if there is no list of them.
    virtual int32_t CountKQRefs(const Gexon* unit) { return -1; }
    virtual void GetKQName(const Gexon* unit, PStr name) { name[0] = 0; }         // full name, with the libraries that contain it
    virtual void GetKQDebugString(OrNull<const Gexon*> unit, PStr text) { text[0] = 0; }  // for messages
    virtual Gexon* GetDataSpaceKQ(DataSpace* dataSpace) { return nullptr; }

    // Next and previous unit of the context; null at the ends.
    virtual Gexon* GetNextInstrument(const Gexon* unit) { return nullptr; }
    virtual Gexon* GetPreviousInstrument(const Gexon* unit) { return nullptr; }
    virtual bool OnTestSetCheap(const Gexon* unit, OrNull<const Gexon*> first) { return false; }

    // Whether the unit is stored inside the file of another unit.
    virtual bool IsEmbeddedInstanceIdentity(const LinkIdentity& identity) { return false; }
    // Whether the candidate is the unit that `refer` refers to by the name `reference`.
    virtual bool InstanceMatchByName(const LinkIdentity& reference, const LinkIdentity& candidate, const LinkIdentity& refer)
    {
        return false;
    }

    // Takes a unit out of use: disconnects its clients, ends its run and closes its panel.
    // request: 0 also removes the unit if nothing uses it. 1 leaves it loaded. 2 leaves it loaded, and ends its
    // run even if it is in use. 3 always removes it.
    virtual void PhasedCloseDisconnectResetAndRemove(Gexon* unit, int32_t request) {}
};
