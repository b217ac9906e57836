// The kinds of references that a unit's file can hold, each with the reader of its records. A record has no length, so
// what nobody can read ends the reading of its block.
#pragma once
#include "linker/graph/LinkRef.h"
#include <span>

class JQDataReader;

struct LinkRefKind {
    QuadChar kind;
    // Reads one record and makes its reference on the refer, or merges it into one that is there.
    MgErr (*unFlatten)(JQDataReader* reader, LinkObj* refer, LoadState* load);
};

// At the start, before the first unit is loaded. A kind that is there already is reported and stays as it was.
void RegisterLinkRefKinds(std::span<const LinkRefKind> kinds);
void UnregisterLinkRefKinds();  // all of them
const LinkRefKind* FindLinkRefKind(KindCode kind);

// Old files name the kind of the refee instead. What is no such name stays as it is.
QuadChar MapOldLinkRefType(KindCode referType, QuadChar oldKind);

// For readers. A damaged file may have records in the block of another kind of refer.
template <QuadChar referType, auto unFlatten> MgErr OnlyFor(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    return refer->InheritsFrom(referType) ? unFlatten(reader, refer, load) : kCorruptErr;
}
void ReportRedundantLinkRef(const LinkObj* refer, const LinkRef* ref);  // a second record of what is there
