#include "units/KQFactory.h"
#include "core/JQExcept.h"
#include "units/KQKinds.h"

template <class Kind> static Gexon* Make(const LinkIdentity& identity, OrNull<MgErr*> err)
{
    Gexon* unit = nullptr;
    const MgErr made = CodeOf([&] { unit = new Kind(identity); });
    if (made && err)
        *err = made;
    return unit;
}

static Gexon* Refuse(const LinkIdentity&, OrNull<MgErr*> err)
{
    if (err)
        *err = kKQKindErr;
    return nullptr;
}

static constexpr KQFactory::Factory kFactories[kKQKinds] = {
    nullptr, Make<ProbeKQ>, Make<StandardKQ>, nullptr, Make<GlobalKQ>, nullptr, Make<ControlKQ>, nullptr,
    Make<PxCallerKQ>, Make<PxCalleeKQ>, Make<SubSystemKQ>, Refuse, Make<FacadeKQ>, nullptr, Make<StatechartKQ>, Make<LadderKQ>,
};

KQFactory::Factory KQFactory::GetFactory(KQTypes kind)
{
    if (uint32_t(kind) < kKQKinds)
        return kFactories[kind];
    DBG_REPORT(kDWarn, "Attempting to GetFactory of " << int32_t(kind) << " with KQFactory, however it is not a valid KQType");
    return nullptr;
}

Gexon* KQFactory::CreateInstance(KQTypes kind, const LinkIdentity& identity, OrNull<MgErr*> err)
{
    const Factory make = GetFactory(kind);
    return make ? make(identity, err) : nullptr;
}
