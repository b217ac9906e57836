// The node of a unit's data space in the link graph, an alias of the unit's. References from here write into the data
// space, and into all that have the same layout: those of the unit's clones.
#pragma once
#include "components/Forward.h"
#include "linker/graph/RealLinkObj.h"

class DSLinkObj final : public KQAliasLinkObj {
public:
    DSLinkObj(DataSpace* dataSpace, const LinkIdentity& identity);

    DataSpace* GetDS() const { return m_dataSpace; }
    GenericList<DataSpace*>* GetMultiPubs() { return &m_parallel; }
    // Every reference is written into it at once, and taken out again. kMemErr; kArgErr: it was not there.
    [[nodiscard]] MgErr AddParallelDS(DataSpace* dataSpace);
    MgErr RemoveParallelDS(DataSpace* dataSpace);
    // Clones begin as the unit was loaded, also when it has run itself since. Without memory they begin as it is then.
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

DSLinkObj* FindDSLinkObjForKQ(OrNull<DataSpace*> dataSpace);  // null: it has none, or there is no data space
// Null: *err says why; kArgErr: that identity's data space has one.
DSLinkObj* FindOrCreateDSLinkObj(MgErr* err, DataSpace* dataSpace, const LinkIdentity& identity);

// Ends one of the data spaces that a unit's clones have, and with it the clone. Without an object, that of the unit.
void DisposeParallelDS(DataSpace* dataSpace, OrNull<DSLinkObj*> object);
