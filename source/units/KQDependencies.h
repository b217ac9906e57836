// Which units a unit needs, for a client that copies them. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"
#include <set>

class Gexon;
class LinkObj;

struct IdentityLess {
    bool operator()(const LinkIdentity& a, const LinkIdentity& b) const { return a.LessIgnoringPath(b); }
};

struct KQDependencyOptions {
    enum ClassMethods { kNoMethods = 0, kCalledMethods = 1, kAllOverrides = 2 };
    enum Clones { kCloneItself = 0, kItsOriginal = 1, kCloneAndOriginal = 2 };

    bool recursive = false;
    bool staticCalls = false;   // by references to units that are named, not called
    ClassMethods classMethods = kNoMethods;
    bool missing = false;       // also units that are not in memory, by their identity
    bool standardUnits = false;
    Clones clones = kCloneItself;
    bool polymorphicUnits = false, globals = false, controls = false;
    bool hiddenUnits = false;   // of packed libraries
};

using KQIdentities = std::set<LinkIdentity, IdentityLess>;

// The outputs are emptied first; one may be null. kFailureErr: both are. kMemErr. kNoErr, and no units, for one without link object.
[[nodiscard]] MgErr GetKQDependencies(Gexon* unit, OrNull<KQIdentities*> identities, OrNull<std::set<LinkObj*>*> objects,
                                      const KQDependencyOptions& options);  // identities, objects or both
