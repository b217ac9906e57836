#include "units/KQKinds.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JqVariantInterface.h"
#include "units/KQDisposal.h"
#include "units/LoadInstrumentSource.h"
#include "units/OptionsToRead.h"

// Clones the original. The clone's kind is that of the class whose CreateClone calls this.
template <class Kind> static Gexon* CloneAs(Kind* original, const LinkIdentity& identity, int32_t number)
{
    Gexon* clone = nullptr;
    if (CodeOf([&] { clone = new Kind(*original, identity); }))
        return nullptr;
    if (clone->CloneKQInit(original, number) == kNoErr)
        return clone;
    DisposeInstrument(clone, true);
    return nullptr;
}

Gexon* StandardKQ::CreateClone(const LinkIdentity& identity, int32_t cloneNumber) { return CloneAs(this, identity, cloneNumber); }
Gexon* SubSystemKQ::CreateClone(const LinkIdentity& identity, int32_t cloneNumber) { return CloneAs(this, identity, cloneNumber); }
Gexon* StatechartKQ::CreateClone(const LinkIdentity& identity, int32_t cloneNumber) { return CloneAs(this, identity, cloneNumber); }
Gexon* LadderKQ::CreateClone(const LinkIdentity& identity, int32_t cloneNumber) { return CloneAs(this, identity, cloneNumber); }
Gexon* FacadeKQ::CreateClone(const LinkIdentity& identity, int32_t cloneNumber) { return CloneAs(this, identity, cloneNumber); }

void StandardKQ::CloneKQUninit()
{
    if (IsClone())
        m_dataLog = nullptr;
    Gexon::CloneKQUninit();
}

SubSystemKQ::SubSystemKQ(const SubSystemKQ& original, const LinkIdentity& identity) : StandardKQ(original, identity)
{
    OrThrow(SetSimParam(original.m_simParams));
}

SubSystemKQ::~SubSystemKQ() { JqVariantDestroy(m_simParams); }

MgErr SubSystemKQ::SetSimParam(OrNull<const JqVariant*> value)
{
    if (value)
        return JqVariantCopy(value, &m_simParams);
    return JqVariantDestroy(std::exchange(m_simParams, nullptr));
}

MgErr SubSystemKQ::LoadClassSpecificResources(LoadInstrumentSource* source, int32_t id)
{
    UHandle data = nullptr;
    if (source->GetHandle(MakeQuadChar("SBSP"), id, &data))
        return SetSimParam(nullptr);
    (void)CodeOf([&] {  // a simulation without parameters can still be looked at
        MemInputBuf buffer(*data, DSGetHandleSize(data));
        JQDataOptions options = OptionsToRead(m_identity, gMGApp->GetJQAPIVersion());
        JQDataReader reader(&options, &buffer, GetNonSwappingEndianizer(), 0);
        reader.ReadData(GetJqVariantTD(), &m_simParams, 1);
    });
    RRelease(data);
    return kNoErr;
}

// A unit's disposal releases these members, so they stay with the original.
ProbeKQ::ProbeKQ(const ProbeKQ& original, const LinkIdentity& identity) : Gexon(original, identity)
{
    m_tagData = nullptr;
    m_dstm = nullptr;
    m_execution.codeBlock = nullptr;
}

MgErr ProbeKQ::CopyForCrossLoad(const LinkIdentity& identity, Gexon** unit) const
{
    if (!*unit)
        return CodeOf([&] { *unit = new ProbeKQ(*this, identity); });
    auto* const place = static_cast<ProbeKQ*>(*unit);
    place->~ProbeKQ();
    const MgErr err = CodeOf([&] { new (place) ProbeKQ(*this, identity); });
    if (err)
        new (place) ProbeKQ(LinkIdentity());
    return err;
}
