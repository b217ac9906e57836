// Makes program units by their kind.
#pragma once
#include "units/Gexon.h"

namespace KQFactory {
// Null after an error, which goes to *err unless err is null. Never throws.
using Factory = Gexon* (*)(const LinkIdentity& identity, MgErr* err);
// Null: there are no such units. A number that is no kind is reported.
Factory GetFactory(KQTypes kind);
// Null, and no error, for a kind without factory; kKQKindErr for one that is refused.
Gexon* CreateInstance(KQTypes kind, const LinkIdentity& identity, OrNull<MgErr*> err);
}
inline Gexon* CreateKQOfKind(KQTypes kind, const LinkIdentity& identity, OrNull<MgErr*> err)
{
    return KQFactory::CreateInstance(kind, identity, err);
}
