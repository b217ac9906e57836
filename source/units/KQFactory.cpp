#include "units/KQFactory.h"
#include "core/JQExcept.h"
#include "units/KQKinds.h"

constexpr MgErr kKindRefusedErr = 1553;

template <class Kind> class KQFactoryWithStandardErrors final : public KQFactoryInterface {
public:
    Gexon* CreateInstance(const LinkIdentity& identity, MgErr* err) const override
    {
        Gexon* unit = nullptr;
        const MgErr made = CodeOf([&] { unit = new Kind(identity); });
        if (made && err)
            *err = made;
        return unit;
    }
};

template <MgErr kErr> class KQFactoryWithStubbedOutError final : public KQFactoryInterface {
public:
    Gexon* CreateInstance(const LinkIdentity&, MgErr* err) const override
    {
        if (err)
            *err = kErr;
        return nullptr;
    }
};

static constexpr KQFactoryWithStandardErrors<ProbeKQ> gProbeKQFactory;
static constexpr KQFactoryWithStandardErrors<StandardKQ> gStandardKQFactory;
static constexpr KQFactoryWithStandardErrors<GlobalKQ> gGlobalKQFactory;
static constexpr KQFactoryWithStandardErrors<ControlKQ> gControlKQFactory;
static constexpr KQFactoryWithStandardErrors<PxCallerKQ> gPxCallerKQFactory;
static constexpr KQFactoryWithStandardErrors<PxCalleeKQ> gPxCalleeKQFactory;
static constexpr KQFactoryWithStandardErrors<SubSystemKQ> gSubSystemKQFactory;
static constexpr KQFactoryWithStubbedOutError<kKindRefusedErr> gPolyStubFactory;
static constexpr KQFactoryWithStandardErrors<FacadeKQ> gFacadeKQFactory;
static constexpr KQFactoryWithStandardErrors<StatechartKQ> gStatechartKQFactory;
static constexpr KQFactoryWithStandardErrors<LadderKQ> gLadderKQFactory;

static constexpr const KQFactoryInterface* M_KQFactoryCallbackTable[kKQKinds] = {
    nullptr, &gProbeKQFactory, &gStandardKQFactory, nullptr, &gGlobalKQFactory, nullptr, &gControlKQFactory, nullptr,
    &gPxCallerKQFactory, &gPxCalleeKQFactory, &gSubSystemKQFactory, &gPolyStubFactory, &gFacadeKQFactory, nullptr,
    &gStatechartKQFactory, &gLadderKQFactory,
};

const KQFactoryInterface* KQFactory::GetFactory(uint32_t kind)
{
    if (kind < kKQKinds)
        return M_KQFactoryCallbackTable[kind];
    DBG_REPORT(kDWarn, "Attempting to GetFactory of " << kind << " with KQFactory, however it is not a valid KQType");
    return nullptr;
}

Gexon* KQFactory::CreateInstance(uint32_t kind, const LinkIdentity& identity, MgErr* err)
{
    const KQFactoryInterface* factory = GetFactory(kind);
    return factory ? factory->CreateInstance(identity, err) : nullptr;
}
