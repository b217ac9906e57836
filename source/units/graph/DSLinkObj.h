// The node of a unit's data space in the link graph; it is an alias of the unit's node. Its references are written into
// the data space, and into all data spaces with the same layout: those of the unit's clones.
#pragma once
#include "components/Forward.h"
#include "linker/graph/RealLinkObj.h"

class DSLinkObj final : public KQAliasLinkObj {
public:
    DSLinkObj(DataSpace* dataSpace, const LinkIdentity& identity);

    DataSpace* GetDS() const { return m_dataSpace; }
    GenericList<DataSpace*>* GetMultiPubs() { return &m_parallel; }
    // Add or remove a clone's data space. All references are written into it at once, or removed from it. Return
    // kMemErr, and kArgErr if the data space to remove wasn't there.
    [[nodiscard]] MgErr AddParallelDS(DataSpace* dataSpace);
    MgErr RemoveParallelDS(DataSpace* dataSpace);
    // Copies the data as it was loaded, for clones that are made after the unit has run by itself. Without memory for
    // the copy, such clones start with the data that the unit's run left.
    void KeepDataForClones();
    DataSpace* DataForClones() const { return m_dataForClones ? m_dataForClones : m_dataSpace; }

    bool InheritsFrom(KindCode type) const override { return type == kDSLinkObjType || KQAliasLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kDSLinkObjType; }
    LinkObj* GetRealLinkObj() override;
    bool CanBePurged_Recurse() override { return true; }
    MgErr Resolve(OrNull<LoadState*> load) override { return LinkObj::Resolve(load); }

private:
    ~DSLinkObj() override;

    DataSpace* m_dataSpace;
    DataSpace* m_dataForClones = nullptr;  // null: the unit never ran in its own data space
    GenericList<DataSpace*> m_parallel;
};

DSLinkObj* FindDSLinkObjForKQ(OrNull<DataSpace*> dataSpace);  // null if `dataSpace` is null or has no object
// Returns null after an error, with the reason in *err: kArgErr if the data space of that identity already has an
// object.
DSLinkObj* FindOrCreateDSLinkObj(MgErr* err, DataSpace* dataSpace, const LinkIdentity& identity);

// Disposes of the data space of a clone, and of the clone with it. `object` belongs to the original's data space; if
// null, it is looked up.
void DisposeParallelDS(DataSpace* dataSpace, OrNull<DSLinkObj*> object);
