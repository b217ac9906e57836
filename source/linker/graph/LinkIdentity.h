// What names one linkable thing: its qualified name, the application context that it belongs to, and the path of
// the file that it lives in. Equal ones share one counted record, so an identity is one pointer, and copies are
// cheap. Any thread may copy, compare and drop identities; their records never change but for the file state,
// which only the linker's thread asks for.
#pragma once
#include "files/paths/PathRef.h"
#include "types/core/descriptors/QualifiedName.h"
#include <utility>

class JQContext;

// Where the path of an identity leads.
enum LinkFileState : int32_t {
    kFileInContainer = 0,  // into a file that is no folder
    kFilePlain = 1,
    kFileUnchecked = 2,    // found out when somebody asks
    kFileInZip = 3,
    kFileInPackedLibrary = 4,
};

// The bucket of a name in the link table, 0 to 750: only its last part counts, without its case. "Upper case" and "ignoring case"
// mean the same letters here, or equal names would not be found.
int32_t LinkIdentityBucketHash(const QualifiedName& name);

enum NameOfPath : int32_t { kNameStays = 0, kNameFollowsPath = 1 };
// Everything that makes an identity throws JQExcept or std::bad_alloc when memory is short.
class LinkIdentity {
public:
    LinkIdentity() = default;  // the null identity: every question has an answer, but it equals nothing
    // A file state other than kFileUnchecked is kept only by the first who gives one for this record.
    LinkIdentity(const QualifiedName& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path, LinkFileState fileState = kFileUnchecked);
    static LinkIdentity LinkIdentityOrEmptyPath(const QualifiedName& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path,
                                                LinkFileState fileState = kFileUnchecked);
    static LinkIdentity LinkIdentityOrEmptyPath(QualifiedName&& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path);  // may keep the name
    static LinkIdentity LinkIdentityFromPath(OrNull<ConstPath> path, OrNull<JQContext*> context, LinkFileState fileState = kFileUnchecked);
    // The same but for one thing; null from null.
    static LinkIdentity LinkIdentityRenamed(const LinkIdentity& identityOrNone, const QualifiedName& newName);
    static LinkIdentity LinkIdentityInContext(const LinkIdentity& identityOrNone, OrNull<JQContext*> context);
    static LinkIdentity LinkIdentityWithPath(const LinkIdentity& identityOrNone, OrNull<ConstPath> path, LinkFileState fileState = kFileUnchecked);
    static LinkIdentity LinkIdentityWithPathOrEmpty(const LinkIdentity& identityOrNone, OrNull<ConstPath> path,
                                                    LinkFileState fileState = kFileUnchecked);
    // One of relativeTo and context may be null. An error gives null and goes to *err: kFailureErr for neither of
    // the two, or what the reader met.
    static LinkIdentity LinkIdentityUnflatten(OrNull<MgErr*> err, JQDataReader* reader, OrNull<const LinkIdentity*> relativeTo,
                                              OrNull<JQContext*> context);  // relativeTo or context is needed
    static LinkIdentity GetEmptyLinkIdentity();  // no name, context or path; all share one record

    LinkIdentity(const LinkIdentity& other) noexcept;
    LinkIdentity(LinkIdentity&& other) noexcept : m_instance(std::exchange(other.m_instance, nullptr)) {}
    LinkIdentity& operator=(LinkIdentity other) noexcept
    {
        std::swap(m_instance, other.m_instance);
        return *this;
    }
    ~LinkIdentity();
    explicit operator bool() const { return m_instance != nullptr; }

    // Each makes this another identity. kArgErr: this is null. kMemErr. A failure changes nothing.
    [[nodiscard]] MgErr SetName(const QualifiedName& newName);
    // A name that follows takes the path's last element as its last part.
    [[nodiscard]] MgErr SetPath(OrNull<ConstPath> path, NameOfPath mode = kNameStays, LinkFileState fileState = kFileUnchecked);
    [[nodiscard]] MgErr SetPathOrEmpty(OrNull<ConstPath> path, NameOfPath mode = kNameStays, LinkFileState fileState = kFileUnchecked);

    const QualifiedName& GetName() const;
    JQContext* GetContext() const;
    ConstPath GetPath() const;     // null unless it is absolute or relative
    ConstPath GetRawPath() const;  // as it was given; never null
    const std::string& GetDelimitedName() const;
    ConstPStr GetDelimitedNamePStr() const;  // of a long name the last 254 characters; null for null
    const std::string& SimpleName() const { return FileName(); }
    const std::string& FileName() const;  // the last part
    int32_t GetBucket() const;
    bool HasEmptyPath() const;

    // These may ask the file system, once.
    LinkFileState GetFileState() const;
    void SetFileStateIfUnchecked(LinkFileState state) const;
    void ResetFileState() const;
    bool IsInContainerFile() const { return GetFileState() == kFileInContainer; }
    bool IsInZip() const;
    bool IsInPackedLibrary() const;
    PathRef GetPackedLibraryPath() const;  // empty: there is none

    // Equal names without their case, and the same context; the path doesn't count. Null equals nothing, not even null.
    bool operator==(const LinkIdentity& other) const;
    bool SameLastPartAndPath(const LinkIdentity& other) const;
    // Negative, 0 or positive; -1 when either is null.
    int32_t CompareIgnoringPath(const LinkIdentity& other) const;          // name, context
    int32_t CompareLastPartIgnoringPath(const LinkIdentity& other) const;  // last part, context
    int32_t CompareLastPart(const LinkIdentity& other) const;              // last part, context, path
    int32_t CompareFull(const LinkIdentity& other) const;                  // name, context, path
    bool LessIgnoringPath(const LinkIdentity& other) const;                // false for null
    bool SharesLeadingParts(const LinkIdentity& other, int32_t count) const;
    // An identity owns itself, too, unless only direct members count.
    bool IsOwnerOf(const LinkIdentity& other, bool direct) const;
    // Equal identities give the same number.
    uint32_t HashIgnoringPath() const;
    // The same two questions about an identity that needn't be made: most of the time of a search went into that.
    bool IsNamed(const QualifiedName& name, OrNull<const JQContext*> context) const;
    static uint32_t HashIgnoringPath(const QualifiedName& name, OrNull<const JQContext*> context);

    // The path is stored relative to that of relativeTo, which may be null. kMemErr: nothing was written.
    [[nodiscard]] MgErr Flatten(JQDataWriter* writer, OrNull<const LinkIdentity*> relativeTo) const;

    static void Shutdown();  // reports identities that are still held; these may be dropped later

private:
    struct LIInstance;
    class InternTable;
    explicit LinkIdentity(LIInstance* counted) : m_instance(counted) {}
    template <class Make> MgErr Become(Make make);  // make() gives a LinkIdentity

    LIInstance* m_instance = nullptr;
};
static_assert(sizeof(void*) != 4 || sizeof(LinkIdentity) == 4);

DebugStream& operator<<(DebugStream& stream, const LinkIdentity& identity);
