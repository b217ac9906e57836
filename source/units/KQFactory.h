// Makes program units by their kind.
#pragma once
#include "units/Gexon.h"

namespace KQFactory {
// Returns null after an error, and stores the error in *err unless err is null. Never throws.
using Factory = Gexon* (*)(const LinkIdentity& identity, MgErr* err);
// Returns null if there is no factory for this kind. A number that is no kind is reported.
Factory GetFactory(KQTypes kind);
// Returns null with kNoErr for a kind without factory, and null with kKQKindErr for a kind that is refused.
Gexon* CreateInstance(KQTypes kind, const LinkIdentity& identity, OrNull<MgErr*> err);
}
inline Gexon* CreateKQOfKind(KQTypes kind, const LinkIdentity& identity, OrNull<MgErr*> err)
{
    return KQFactory::CreateInstance(kind, identity, err);
}
