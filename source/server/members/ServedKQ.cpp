#include "server/members/ServedKQ.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"

static constexpr KqroFlags kMayUnlock = kKqroAuthenticated | kKqroAccessGranted;

Gexon* KQOfRef(const KQRef* ref)
{
    const DataSpace* const dataSpace = KQRefEffectiveDS(ref, false);
    return dataSpace ? dataSpace->Header()->unit : ref->targetKQ;
}

ServedKQ::ServedKQ(Gexon* unit, const KQRef& ref, const char* caller)
    : m_unit(unit), m_reference(ref.selfRef), m_servedBefore(unit->m_clientRefs.served), m_wasServed(unit->m_flags6 & kKQNoDocMods)
{
    if (m_servedBefore)
        DBG_REPORT(kDPrintf, "YIKES!!! " << caller << ": already has curRef set to " << m_servedBefore << "!!!");
    unit->m_clientRefs.served = ref.selfRef;
    if (!(ref.refFlags & 0x1))
        unit->m_flags6 |= kKQNoDocMods;
}

ServedKQ::~ServedKQ()
{
    if (m_reserved)
        (void)KQRefSetRefReservation(m_reference, kKQRefFree);
    if (!m_unit)
        return;
    m_unit->m_clientRefs.served = m_servedBefore;
    if (!m_wasServed)
        m_unit->m_flags6 &= ~kKQNoDocMods;
    if (m_unlocked)
        m_unit->m_persistFlags1 |= kKQIdleLocked;
}

MgErr ServedKQ::Unlock(const KQRef& ref, bool runsUnit)
{
    if (!m_unit)
        return kBadKQRefErr;
    if (!(m_unit->m_persistFlags1 & kKQIdleLocked))
        return kNoErr;
    if (!runsUnit && (ref.kqroFlags & kMayUnlock) != kMayUnlock)
        return kKQLockedErr;
    m_unit->m_persistFlags1 &= ~kKQIdleLocked;
    m_unlocked = true;
    return kNoErr;
}

MgErr ServedKQ::Reserve(KQRef* ref, bool runsUnit)
{
    if (ref->reservation == kKQRefReserved)
        return kWrongStateErr;
    if (ref->reservation == kKQRefHeld)
        return kNoErr;
    if (const MgErr err = Unlock(*ref, runsUnit))
        return err;
    const MgErr err = KQRefSetRefReservation(ref, kKQRefHeld);
    m_reserved = !err;
    return err;
}
