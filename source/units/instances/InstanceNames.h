// Instance units: units without a file of their own, which are stored in the file of another unit, their owner. An
// instance's name consists of its owner's name, the word "Instance" and its simple name. Its path continues into the
// owner's file. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"
#include <set>

class Gexon;
class LinkObj;

inline constexpr char kInstanceNamespaceStr[] = "Instance";

bool IsInstanceFormatName(const QualifiedName& name);
bool IsEmbeddedInstanceIdentity(const LinkIdentity& identity);

// `out` may point to the input name. Returns kArgErr if `out` is null, and kFailureErr if the name isn't that of an
// instance.
[[nodiscard]] MgErr ComputeOwnerName(const QualifiedName& instanceName, QualifiedName* out);
[[nodiscard]] MgErr ComputeInstanceName(const QualifiedName& owner, const std::string& simpleName, QualifiedName* out);
// These return the empty identity after an error. ComputeOwnerIdentity needs an instance with a path.
LinkIdentity ComputeOwnerIdentity(const LinkIdentity& instance);
LinkIdentity ComputeInstanceIdentity(const LinkIdentity& owner, const std::string& simpleName);  // cuts the simple name at 255 bytes

// Renames the outermost owner in an instance's identity after its file, for an instance that was found by its path.
// Other identities don't change.
[[nodiscard]] MgErr NormalizeInstanceIdentityForFile(LinkIdentity* identityInOut);

// Returns whether the file, or the directory of its archive, says that the unit is stored in an owner.
bool IsEmbeddedKQInSource(int32_t resFile, ConstPStr nameOrNone, bool inArchive);

// The name of an instance in older files: "Instance", a number and the simple name in one text. The simple name is cut
// at 228 bytes. Parsing returns false if the text isn't such a name.
std::string MakeUniqueInstanceName(std::string name, int32_t number);
bool ParseUniqueInstanceName(const std::string& text, OrNull<std::string*> name, OrNull<int32_t*> number);

// The units that are stored in an owner's file and loaded now, in no particular order.
class OwnedInstanceKQsIterator {
public:
    explicit OwnedInstanceKQsIterator(Gexon* owner);

    bool More() const { return m_position != m_instances.end(); }
    Gexon* Current() const;
    OwnedInstanceKQsIterator& Next();

private:
    std::set<LinkObj*> m_instances;
    std::set<LinkObj*>::const_iterator m_position;
};
