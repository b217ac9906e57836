// The kinds of references that a unit's file can contain, each with a function that reads its records. Records don't
// contain their length, so reading of a block ends at the first record of an unknown kind.
#pragma once
#include "linker/graph/LinkRef.h"
#include <span>

class JQDataReader;

struct LinkRefKind {
    QuadChar kind;
    // Reads one record and creates its reference in refer, or merges it into an existing reference.
    MgErr (*unFlatten)(JQDataReader* reader, LinkObj* refer, LoadState* load);
};

// Call at start-up, before the first unit is loaded. A kind that is already registered is reported and remains
// unchanged.
void RegisterLinkRefKinds(std::span<const LinkRefKind> kinds);
void UnregisterLinkRefKinds();  // removes all kinds
const LinkRefKind* FindLinkRefKind(KindCode kind);

// Converts a kind from an old file, which names the kind of the refee instead. Returns other codes unchanged.
QuadChar MapOldLinkRefType(KindCode referType, QuadChar oldKind);

// Wraps a reader so that it returns kCorruptErr for refers of another kind, which damaged files may contain.
template <QuadChar referType, auto unFlatten> MgErr OnlyFor(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    return refer->InheritsFrom(referType) ? unFlatten(reader, refer, load) : kCorruptErr;
}
void ReportRedundantLinkRef(const LinkObj* refer, const LinkRef* ref);  // reports a second record for the same reference
