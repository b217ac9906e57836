// Makes program units by their kind.
#pragma once
#include "headless/interfaces/Forward.h"
#include "units/Gexon.h"

class KQFactoryInterface {
public:
    constexpr virtual ~KQFactoryInterface() = default;
    // Null after an error, which goes to *err; err may be null. Never throws.
    virtual Gexon* CreateInstance(const LinkIdentity& identity, MgErr* err) const = 0;
};

namespace KQFactory {
// Null: units of that kind can't be made. A number that is no kind is reported.
const KQFactoryInterface* GetFactory(uint32_t kind);
// Null and no error for a kind without factory; 1553 for one that is refused.
Gexon* CreateInstance(uint32_t kind, const LinkIdentity& identity, MgErr* err);
}
inline Gexon* CreateKQOfKind(uint32_t kind, const LinkIdentity& identity, MgErr* err)
{
    return KQFactory::CreateInstance(kind, identity, err);
}
