// Identifies a linkable object by its qualified name, its application context and the path of its file. Equal
// identities share one counted record, so an identity is as small as a pointer and cheap to copy. Any thread may
// copy, compare and delete identities. Their records never change, except for the file state, which only the linker's
// thread uses.
#pragma once
#include "files/paths/PathRef.h"
#include "types/core/descriptors/QualifiedName.h"
#include <utility>

class JQContext;

// What the path of an identity points to.
enum LinkFileState : int32_t {
    kFileInContainer = 0,  // into a file that contains others, not into a folder
    kFilePlain = 1,
    kFileUnchecked = 2,    // determined on first use
    kFileInZip = 3,
    kFileInPackedLibrary = 4,
};

// Returns the name's bucket in the link table, 0 to 750. Only the last part of the name counts, and its case is
// ignored. The hash must treat the same letters as equal as comparisons without case do; otherwise equal names
// wouldn't be found.
int32_t LinkIdentityBucketHash(const QualifiedName& name);

enum NameOfPath : int32_t { kNameStays = 0, kNameFollowsPath = 1 };
// All functions that make an identity throw a JQExcept or std::bad_alloc if memory is exhausted.
class LinkIdentity {
public:
    LinkIdentity() = default;  // the null identity: all functions accept it, but it equals no identity
    // A fileState other than kFileUnchecked is stored only if this record has no file state yet.
    LinkIdentity(const QualifiedName& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path, LinkFileState fileState = kFileUnchecked);
    static LinkIdentity LinkIdentityOrEmptyPath(const QualifiedName& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path,
                                                LinkFileState fileState = kFileUnchecked);
    // May take over the name.
    static LinkIdentity LinkIdentityOrEmptyPath(QualifiedName&& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path);
    static LinkIdentity LinkIdentityFromPath(OrNull<ConstPath> path, OrNull<JQContext*> context, LinkFileState fileState = kFileUnchecked);
    // Return a copy of the identity with one part changed. The null identity gives the null identity.
    static LinkIdentity LinkIdentityRenamed(const LinkIdentity& identityOrNone, const QualifiedName& newName);
    static LinkIdentity LinkIdentityInContext(const LinkIdentity& identityOrNone, OrNull<JQContext*> context);
    static LinkIdentity LinkIdentityWithPath(const LinkIdentity& identityOrNone, OrNull<ConstPath> path, LinkFileState fileState = kFileUnchecked);
    static LinkIdentity LinkIdentityWithPathOrEmpty(const LinkIdentity& identityOrNone, OrNull<ConstPath> path,
                                                    LinkFileState fileState = kFileUnchecked);
    // Reads an identity. Either relativeTo or context may be null, but not both: that gives kFailureErr. After an
    // error, returns the null identity and stores this or the reader's error in *err.
    static LinkIdentity LinkIdentityUnflatten(OrNull<MgErr*> err, JQDataReader* reader, OrNull<const LinkIdentity*> relativeTo,
                                              OrNull<JQContext*> context);
    static LinkIdentity GetEmptyLinkIdentity();  // has no name, context or path; always the same record

    LinkIdentity(const LinkIdentity& other) noexcept;
    LinkIdentity(LinkIdentity&& other) noexcept : m_instance(std::exchange(other.m_instance, nullptr)) {}
    LinkIdentity& operator=(LinkIdentity other) noexcept
    {
        std::swap(m_instance, other.m_instance);
        return *this;
    }
    ~LinkIdentity();
    explicit operator bool() const { return m_instance != nullptr; }

    // These functions change this identity. They return kArgErr for the null identity, or kMemErr. After an error it
    // is unchanged.
    [[nodiscard]] MgErr SetName(const QualifiedName& newName);
    // With kNameFollowsPath, the last part of the name is replaced by the last element of the path.
    [[nodiscard]] MgErr SetPath(OrNull<ConstPath> path, NameOfPath mode = kNameStays, LinkFileState fileState = kFileUnchecked);
    [[nodiscard]] MgErr SetPathOrEmpty(OrNull<ConstPath> path, NameOfPath mode = kNameStays, LinkFileState fileState = kFileUnchecked);

    const QualifiedName& GetName() const;
    JQContext* GetContext() const;
    ConstPath GetPath() const;     // null unless the path is absolute or relative
    ConstPath GetRawPath() const;  // the path as it was given; never null
    const std::string& GetDelimitedName() const;
    ConstPStr GetDelimitedNamePStr() const;  // only the last 254 characters of a long name; null for the null identity
    const std::string& SimpleName() const { return FileName(); }
    const std::string& FileName() const;  // the last part of the name
    int32_t GetBucket() const;
    bool HasEmptyPath() const;

    // These functions may access the file system, but only once for each identity.
    LinkFileState GetFileState() const;
    void SetFileStateIfUnchecked(LinkFileState state) const;
    void ResetFileState() const;
    bool IsInContainerFile() const { return GetFileState() == kFileInContainer; }
    bool IsInZip() const;
    bool IsInPackedLibrary() const;
    PathRef GetPackedLibraryPath() const;  // empty if there is none

    // Compares the names without case, and the contexts, but not the paths. The null identity equals no identity, not
    // even another null identity.
    bool operator==(const LinkIdentity& other) const;
    bool SameLastPartAndPath(const LinkIdentity& other) const;
    // Return a negative number, 0 or a positive number, or -1 if either identity is null. They compare:
    int32_t CompareIgnoringPath(const LinkIdentity& other) const;          // name, context
    int32_t CompareLastPartIgnoringPath(const LinkIdentity& other) const;  // last part, context
    int32_t CompareLastPart(const LinkIdentity& other) const;              // last part, context, path
    int32_t CompareFull(const LinkIdentity& other) const;                  // name, context, path
    bool LessIgnoringPath(const LinkIdentity& other) const;                // false if either is null
    bool SharesLeadingParts(const LinkIdentity& other, int32_t count) const;
    // Returns whether the other name begins with this one, also if both are equal. With `direct`, only direct members
    // count.
    bool IsOwnerOf(const LinkIdentity& other, bool direct) const;
    // Returns the same number for equal identities.
    uint32_t HashIgnoringPath() const;
    // Faster versions of operator== and HashIgnoringPath, which needn't make an identity. Searches call them very
    // often.
    bool IsNamed(const QualifiedName& name, OrNull<const JQContext*> context) const;
    static uint32_t HashIgnoringPath(const QualifiedName& name, OrNull<const JQContext*> context);

    // Writes the identity, with its path relative to that of relativeTo unless that is null. If it returns kMemErr,
    // nothing was written.
    [[nodiscard]] MgErr Flatten(JQDataWriter* writer, OrNull<const LinkIdentity*> relativeTo) const;

    static void Shutdown();  // reports identities that are still in use; they can still be deleted later

private:
    struct LIInstance;
    class InternTable;
    explicit LinkIdentity(LIInstance* counted) : m_instance(counted) {}
    template <class Make> MgErr Become(Make make);  // make() returns a LinkIdentity

    LIInstance* m_instance = nullptr;
};
static_assert(sizeof(void*) != 4 || sizeof(LinkIdentity) == 4);

DebugStream& operator<<(DebugStream& stream, const LinkIdentity& identity);
