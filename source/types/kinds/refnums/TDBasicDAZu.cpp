/*
 * Passes ids that consist of a kind alone to visitors, and creates them for the kinds listed in
 * IsBasicKind.
 */
#include "types/kinds/refnums/TDBasicDAZu.h"

void TDBasicDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRBasicDAZu, TDWBasicDAZu>(this, visitor); }

static bool IsBasicKind(RefnumKind kind)
{
    switch (kind) {
    case kRefGeneric:
    case kRefByteStream:
    case kRefDevice:
    case kRefOccurrence:
    case kRefTCPNetConn:
    case kRefMenu:
    case kRefFeedlink:
    case kRefUDPNetConn:
    case kRefIrdaNetConn:
    case kRefBlueTooth:
    case kRefVantrelFile:
        return true;
    default: break;
    }
    return false;
}

// A kind outside the list, such as kRefQueue, gives a null reference.
TDRBasicDAZu::TDRBasicDAZu(RefnumKind kind)
    : TDROMIdOfKind(IsBasicKind(kind) ? TDBasicDAZuImp(kind).CheckIn() : gNullDAZuImpPtr)
{
}
