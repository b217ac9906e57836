// Program units without files, and calls between them.
#pragma once
#include "linker/TestGraph.h"
#include "types/kinds/TestDatum.h"
#include "units/graph/KQLinkerCallbacks.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"
#include "units/KQFactory.h"

class LinkedUnits : public LinkGraphTest {
protected:
    LinkedUnits()
    {
        Component<IExecKQ>::Provide(GetExecKQ());
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IKQLinkerCallbacks>::Provide(&m_callbacks);
    }
    ~LinkedUnits() override
    {
        for (const LinkObjWatcher& object : WatchLinkObjs(kAnyKQLinkObjType))
            if (object.Get())
                (void)object.Get()->RemoveNoRecurse();
        Component<IKQLinkerCallbacks>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
        Component<IExecKQ>::Provide(nullptr);
    }

    // Returns the unit of that name. Makes it if there is none.
    Gexon* Unit(const std::string& name, KQPersistFlags1 flags = KQPersistFlags1())
    {
        if (LinkObj* const object = LinkObjFindByName(Ident(name), kAnyKQLinkObjType))
            return GetKQFromLinkObj(object);
        Gexon* const unit = CreateKQOfKind(kStandardKQ, Ident(name), nullptr);
        unit->m_persistFlags1 = flags;
        MgErr err = kNoErr;
        EXPECT_TRUE(CreateKQLinkObj(&err, nullptr, unit, kKQLinkObjType, unit->m_identity, false)) << err;
        return unit;
    }
    static KQLinkObj* ObjectOf(Gexon* unit) { return static_cast<KQLinkObj*>(unit->m_linkObj); }
    static KQToKQLinkRef* Call(Gexon* caller, const std::string& callee, QuadChar kind = kCallRef)
    {
        MgErr err = kNoErr;
        KQToKQLinkRef* const ref = KQToKQLinkRef::Create(&err, Ident(callee), ObjectOf(caller), TDR(), kind, false, gNullJQGuid);
        EXPECT_EQ(err, kNoErr);
        return ref;
    }
    // Makes calls between units, given as "A>B B>C".
    void Calls(const std::string& calls)
    {
        std::istringstream words(calls);
        for (std::string call; words >> call;) {
            const size_t arrow = call.find('>');
            Unit(call.substr(arrow + 1));
            Call(Unit(call.substr(0, arrow)), call.substr(arrow + 1));
        }
    }

    AlignedTypes m_types;
    KQLinkerCallbacks m_callbacks;
};
