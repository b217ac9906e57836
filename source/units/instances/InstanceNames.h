// Instance units: units without a file of their own, which are stored inside the file of another one, their owner. An
// instance is named by its owner's name, the word "Instance" and its simple name, and its path runs into the owner's
// file. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"
#include <set>

class Gexon;
class LinkObj;

inline constexpr char kInstanceNamespaceStr[] = "Instance";

bool IsInstanceFormatName(const QualifiedName& name);
bool IsEmbeddedInstanceIdentity(const LinkIdentity& identity);

// *out may be the name itself. kArgErr: null; kFailureErr: not a name of an instance.
[[nodiscard]] MgErr ComputeOwnerName(const QualifiedName& instanceName, QualifiedName* out);
[[nodiscard]] MgErr ComputeInstanceName(const QualifiedName& owner, const std::string& simpleName, QualifiedName* out);
// The empty identity after an error. An instance without a path has no owner that could be found.
LinkIdentity ComputeOwnerIdentity(const LinkIdentity& instance);
LinkIdentity ComputeInstanceIdentity(const LinkIdentity& owner, const std::string& simpleName);  // cut at 255 bytes

// Names the outermost owner as its file is named, for an instance that is found by its path. Others stay as they are.
[[nodiscard]] MgErr NormalizeInstanceIdentityForFile(LinkIdentity* identityInOut);

// What a unit's file, or the directory of its archive, says.
bool IsEmbeddedKQInSource(int32_t resFile, ConstPStr nameOrNone, bool inArchive);

// The name that older files give an instance: "Instance", its number, and another name in one text. A name is cut at 228
// bytes. Reading answers false for other texts; its outputs may be null.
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
