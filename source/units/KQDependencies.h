// Finds the units that a unit needs, for clients that copy the unit together with them. Main thread.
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
    bool staticCalls = false;   // also units that are referred to by name, without being called
    ClassMethods classMethods = kNoMethods;
    bool missing = false;       // also units that are not in memory, by their identity
    bool standardUnits = false;
    Clones clones = kCloneItself;
    bool polymorphicUnits = false, globals = false, controls = false;
    bool hiddenUnits = false;   // units that a packed library hides
};

using KQIdentities = std::set<LinkIdentity, IdentityLess>;

// Empties the outputs, then fills them; pass identities, objects or both. Returns kFailureErr if both are null,
// kMemErr, and kNoErr without any units if the unit has no link object.
[[nodiscard]] MgErr GetKQDependencies(Gexon* unit, OrNull<KQIdentities*> identities, OrNull<std::set<LinkObj*>*> objects,
                                      const KQDependencyOptions& options);
