/*
 * Reads and writes one of a unit's four stored signatures, selected by a number.
 */
#include "units/Gexon.h"

static JQGuidType& SignatureOfKind(Gexon* unit, int32_t kind)
{
    // Kinds 1, 2 and 6 have fields of their own; every other value, such as 0 or 3, means the
    // plain signature.
    switch (kind) {
    case 1: return unit->m_signatures.kind1;
    case 2: return unit->m_signatures.kind2;
    case 6: return unit->m_signatures.kind6;
    default: return unit->m_signatures.plain;
    }
}

JQGuidType GetKQSignature(const Gexon* unit, int32_t kind)
{
    if (kind > 6)
        DBG_REPORT(kDWarnInternal, "GetKQSignature can return only one signature at time");
    return SignatureOfKind(const_cast<Gexon*>(unit), kind);
}

void UnsafeSetKQSignature(Gexon* unit, const JQGuidType& value, int32_t kind)
{
    // Above 6 nothing is stored, whereas GetKQSignature reports and still returns the plain
    // signature.
    if (kind > 6)
        DBG_REPORT(kDWarnInternal, "UnsafeSetKQSignature can set only one signature at time");
    else
        SignatureOfKind(unit, kind) = value;
}
