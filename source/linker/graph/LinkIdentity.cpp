/*
 * Keeps one counted record in a table for a combination of name, context and path, and hands out
 * LinkIdentity objects that merely point to it. Intern finds or builds the record under a lock,
 * and Release frees it with its last reference. Since records are shared, a change of name or path
 * makes another identity and swaps it in; only the file state is written in place, usually on
 * first request. The table tells names apart by case but operator== doesn't, so equal identities
 * may have different records. Flatten and ReadNewForm must keep the same order and alignment.
 */
#include "linker/graph/LinkIdentity.h"
#include "context/IPaths.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/lists/HashChains.h"
#include "core/threads/ThMutex.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "linker/graph/FileState.h"
#include "linker/graph/LinkListIterator.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <vector>

constexpr QuadChar kZippedAppResource = MakeQuadChar("JQzp");
constexpr uint32_t kLastRelativeTextVersion = 0x08002107;  // until this version a name was a single text, and paths were relative

// Filled at compile time. Only a to z are changed; bytes from 128 up map to themselves.
static constexpr auto kUpperCase = [] {
    std::array<uint8_t, 256> upper{};
    for (uint32_t c = 0; c < upper.size(); c++)
        upper[c] = uint8_t(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
    return upper;
}();

// Shifts each letter in by four bits. For "ab" or "AB": 65, then 65 * 16 + 66 = 1106, and with 751
// buckets 1106 % 751 gives bucket 355. An empty last part gives bucket 0.
int32_t LinkIdentityBucketHash(const QualifiedName& name)
{
    uint32_t hash = 0;
    for (char c : std::string_view(name.GetLastPart()).substr(0, 255)) {
        // The cast matters where char is signed: a byte above 127 would otherwise become a huge
        // index outside the table.
        hash = (hash << 4) + kUpperCase[uint8_t(c)];
        // Folds the top four bits back into bits 4 to 7 and then clears them, so the next shift
        // loses nothing: 0x32345678 becomes 0x02345648.
        hash = (hash ^ (hash >> 24 & 0xF0)) & 0x0FFFFFFF;
    }
    return int32_t(hash % kLinkBuckets);
}

// Made on first use, so identities created by static initialisers elsewhere find it ready.
static const QualifiedName& EmptyPart()
{
    static const QualifiedName emptyPart("");
    return emptyPart;
}

// Treats a name without parts as a name with one empty part, so that both lead to the same record.
// Making, hashing and IsNamed must all apply this, or such a name wouldn't be found again.
static const QualifiedName& NameOrEmptyPart(const QualifiedName& name) { return name.GetNumParts() ? name : EmptyPart(); }

// Hashes the whole name: clones are numbered, so thousands may share a last part, and with it a bucket. Drops the bit that upper and lower
// case differ in, so that equal names have equal hashes.
uint32_t LinkIdentity::HashIgnoringPath(const QualifiedName& named, OrNull<const JQContext*> context)
{
    const QualifiedName& name = NameOrEmptyPart(named);
    // Starts from the context's address, so the value holds only within one run of the program and
    // mustn't be saved.
    uint32_t hash = uint32_t(reinterpret_cast<uintptr_t>(context));
    // The mask also makes some unequal characters alike, such as '[' and '{'. That only costs a
    // further comparison, because equal hashes are never taken as proof of equal names.
    const auto mix = [&hash](uint32_t word) { hash = (hash ^ (word & 0xDFDFDFDF)) * 0x9E3779B1, hash ^= hash >> 15; };
    for (int32_t i = 0; i < name.GetNumParts(); i++) {
        const std::string& part = name.GetPart(i);
        uint32_t word = 0, last = 0;
        // Some letters count twice then, which is faster than handling the rest one by one.
        if (part.size() >= 4)
            std::memcpy(&last, part.data() + part.size() - 4, 4);
        else
            for (char c : part)
                last = last << 8 | uint8_t(c);
        // Adding the length makes the hash depend on where one part ends and the next begins.
        hash += uint32_t(part.size());
        // Stops before the last four bytes, which `last` already holds. A part of 10 letters mixes
        // bytes 0 to 3 and 4 to 7 here, then 6 to 9 as `last`; a part of 8 has no overlap.
        for (size_t at = 0; at + 4 < part.size(); at += 4)
            std::memcpy(&word, part.data() + at, 4), mix(word);
        mix(last);
    }
    return hash;
}

struct LinkIdentity::LIInstance {
    // Makes a record that takes the name over. The name as a Pascal string, and a zero, follow the record in memory.
    static LIInstance* New(QualifiedName&& name, OrNull<JQContext*> context, OrNull<ConstPath> path, uint32_t hash)
    {
        // Joining and allocating can fail, so both come before the constructor, which is noexcept.
        // If either throws, the name hasn't been moved yet and no memory is lost.
        std::string joined;
        if (name.GetNumParts() > 1)
            OrThrow(name.ToString(joined));
        // The two extra bytes allocated below hold the length byte and the closing zero.
        const size_t size = std::min<size_t>((joined.empty() ? name.GetLastPart() : joined).size(), 254);
        return new (::operator new(sizeof(LIInstance) + size + 2)) LIInstance(std::move(name), context, path, hash, std::move(joined));
    }
    static void Delete(LIInstance* record)
    {
        // Memory from New is larger than the type, so it is released by hand; a delete expression
        // could pass sizeof(LIInstance) to operator delete as the size.
        record->~LIInstance();
        ::operator delete(record);
    }
    // The text lies directly behind the record, so a record must be made by New and can't be
    // copied as a plain object.
    uint8_t* DelimitedPStr() { return reinterpret_cast<uint8_t*>(this + 1); }

    LinkFileState FindFileState() const;
    // A name of one part is its own delimited form, so no second copy of the text is stored.
    const std::string& DelimitedName() const { return name.GetNumParts() > 1 ? joinedName : name.GetLastPart(); }

    // The fields that searches read stand together: with thousands of records, most of the time goes into touching memory.
    const QualifiedName name;
    // Not owned: the record neither counts nor deletes its context, and compares it by address.
    JQContext* const context;
    const uint32_t hash;
    const PathRef path;
    const bool hasValidPath;
    LIInstance* next = nullptr;  // next record in the table
    // Starts at 0, because Intern adds the first reference to new and found records alike.
    std::atomic<uint32_t> references = 0;
    std::atomic<LinkFileState> fileState = kFileUnchecked;
    // Members are initialised in the order of their declaration, so `name` must stay above
    // `bucket`, and `path` above `hasValidPath`.
    const int32_t bucket;
    const std::string joinedName;  // only for names of several parts

private:
    LIInstance(QualifiedName&& itsName, OrNull<JQContext*> itsContext, OrNull<ConstPath> itsPath, uint32_t itsHash, std::string&& joined) noexcept
        : name(std::move(itsName)), context(itsContext), hash(itsHash), path(itsPath), hasValidPath(path.IsValid()),
          bucket(LinkIdentityBucketHash(name)), joinedName(std::move(joined))
    {
        const std::string& whole = DelimitedName();
        const size_t size = std::min<size_t>(whole.size(), 254);
        uint8_t* const text = DelimitedPStr();
        text[0] = uint8_t(size);
        // Keeps the end of a long name, where the last part is: of 300 characters, those from 46
        // on are copied.
        std::memcpy(text + 1, whole.data() + whole.size() - size, size);
        // Lets the text be read as a C string too. The length byte doesn't count this zero.
        text[1 + size] = 0;
    }
    ~LIInstance() = default;
};

// All records in use. One lock covers both finding a record and dropping its last reference: otherwise one thread could find a record while
// another frees it.
class LinkIdentity::InternTable {
public:
    // Finds or makes a record. `path` may be null. A new record takes the name over if `taken` allows it.
    static LIInstance* Intern(const QualifiedName& name, OrNull<JQContext*> context, OrNull<ConstPath> path, OrNull<QualifiedName*> taken = nullptr)
    {
        // Computed before the lock is taken, to hold the lock for a shorter time.
        const uint32_t hash = HashIgnoringPath(name, context);
        const PathItemElement* const pathItem = path ? path->Item() : nullptr;
        const auto isSame = [&](const LIInstance* record) {
            // Cheap tests come first. The name is compared with its case, so "Foo" and "foo" get
            // separate records and each keeps its spelling. Paths match here by item pointer, not
            // by text.
            return record->path.Item() == pathItem && record->context == context && record->name.EqualsExact(name);
        };
        ThMutexHolder hold(Lock());
        if (!s_records)
            s_records = new Records;
        LIInstance* record = s_records->Find(hash, isSame);
        if (!record) {
            QualifiedName copy;
            // Copies the name only now that a record is really needed; a search that succeeds
            // copies nothing.
            if (!taken)
                taken = &(copy = name);
            record = LIInstance::New(std::move(*taken), context, path, hash);
            s_records->Add(record);
        }
        // Must happen under the lock, before another thread can drop the last reference to a
        // record just found.
        record->references.fetch_add(1, std::memory_order_relaxed);
        return record;
    }

    static void Release(LIInstance* record)
    {
        // Gives up a reference without the lock as long as others remain. A failed exchange
        // reloads `count`, so the loop ends either with a decrement or at 1, where the lock is
        // needed.
        for (uint32_t count = record->references.load(std::memory_order_relaxed); count > 1;)
            if (record->references.compare_exchange_weak(count, count - 1, std::memory_order_release, std::memory_order_relaxed))
                return;
        ThMutexHolder hold(Lock());
        // Another thread may have found the record between the loop and the lock. The count is
        // then 2, drops to 1, and the record stays.
        if (--record->references > 0)
            return;
        // After Close the table is null while records may still be in use; then only the memory is
        // left to free.
        if (s_records)
            s_records->Remove(record);
        LIInstance::Delete(record);
    }

    // Deletes the table but not the records left in it: these belong to the identities that count
    // them, and Release frees them later.
    static void Close()
    {
        ThMutexHolder hold(Lock());
        if (!s_records)
            return;
        std::vector<const LIInstance*> left;
        s_records->ForEach([&](const LIInstance* record) { left.push_back(record); });
        // Lists the remaining names in the order of their buckets.
        std::sort(left.begin(), left.end(), [](auto* a, auto* b) { return a->bucket < b->bucket; });
        for (const LIInstance* record : left)
            DBG_REPORT(kDPrintf, "Identity remaining: \"" << record->DelimitedName().c_str() << "\"");
        delete std::exchange(s_records, nullptr);
    }

private:
    struct Link {
        static LIInstance*& Next(LIInstance* record) { return record->next; }
        static uint32_t Hash(const LIInstance* record) { return record->hash; }
    };
    using Records = HashChains<LIInstance, Link>;

    static ThMutex Lock()
    {
        // Created once, on the first call, even if several threads come at the same time. If
        // creation throws, the next call tries again.
        static const ThMutex lock = [] {
            ThMutex made;
            OrThrow(ThMutexCreate(&made, "LinkIdentities"));
            return made;
        }();
        return lock;
    }

    // A plain pointer, null before any initialiser runs and without a destructor at exit, so
    // static identities can use it early and late.
    static inline constinit Records* s_records = nullptr;
};

// -- Making

LinkIdentity::LinkIdentity(const QualifiedName& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path, LinkFileState fileState)
    : m_instance(InternTable::Intern(NameOrEmptyPart(nameOrNone), context, path))
{
    SetFileStateIfUnchecked(fileState);
}

LinkIdentity LinkIdentity::LinkIdentityOrEmptyPath(const QualifiedName& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path,
                                                   LinkFileState fileState)
{
    // A null path becomes an empty absolute one here, whereas the constructor passes null on.
    if (path)
        return LinkIdentity(nameOrNone, context, path, fileState);
    const PathRef empty(PathRef::kAbsolute);
    return LinkIdentity(nameOrNone, context, &empty, fileState);
}

LinkIdentity LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName&& nameOrNone, OrNull<JQContext*> context, OrNull<ConstPath> path)
{
    // Names or paths that need a replacement go to the copying version, which makes it.
    if (!path || !nameOrNone.GetNumParts())
        return LinkIdentityOrEmptyPath(std::as_const(nameOrNone), context, path);
    // The same name serves as search key and as source. It is moved from only if a new record is
    // made, so the caller mustn't rely on its content afterwards.
    return LinkIdentity(InternTable::Intern(nameOrNone, context, path, &nameOrNone));
}

LinkIdentity LinkIdentity::LinkIdentityFromPath(OrNull<ConstPath> path, OrNull<JQContext*> context, LinkFileState fileState)
{
    // A null path gives an empty name.
    return LinkIdentity(QualifiedName(path ? path->Name() : std::string()), context, path, fileState);
}

LinkIdentity LinkIdentity::LinkIdentityRenamed(const LinkIdentity& identityOrNone, const QualifiedName& newName)
{
    // The file stays the same, so a state already found goes along and needn't be looked up again.
    return identityOrNone ? LinkIdentity(newName, identityOrNone.GetContext(), identityOrNone.GetRawPath(), identityOrNone.m_instance->fileState) : LinkIdentity();
}

LinkIdentity LinkIdentity::LinkIdentityInContext(const LinkIdentity& identityOrNone, OrNull<JQContext*> context)
{
    return identityOrNone ? LinkIdentity(identityOrNone.GetName(), context, identityOrNone.GetRawPath(), identityOrNone.m_instance->fileState) : LinkIdentity();
}

LinkIdentity LinkIdentity::LinkIdentityWithPath(const LinkIdentity& identityOrNone, OrNull<ConstPath> path, LinkFileState fileState)
{
    // Another path may lead to another kind of file, so the old state isn't carried over; the
    // caller may supply one.
    return identityOrNone ? LinkIdentity(identityOrNone.GetName(), identityOrNone.GetContext(), path, fileState) : LinkIdentity();
}

LinkIdentity LinkIdentity::LinkIdentityWithPathOrEmpty(const LinkIdentity& identityOrNone, OrNull<ConstPath> path, LinkFileState fileState)
{
    return identityOrNone ? LinkIdentityOrEmptyPath(identityOrNone.GetName(), identityOrNone.GetContext(), path, fileState) : LinkIdentity();
}

// Unlike the null identity, this one has a record: it converts to true and equals itself.
LinkIdentity LinkIdentity::GetEmptyLinkIdentity() { return LinkIdentityOrEmptyPath(QualifiedName::kEmpty, nullptr, nullptr); }

LinkIdentity::LinkIdentity(const LinkIdentity& other) noexcept : m_instance(other.m_instance)
{
    // Needs no lock: `other` holds a reference, so the count can't reach 0 meanwhile.
    if (m_instance)
        m_instance->references.fetch_add(1, std::memory_order_relaxed);
}

LinkIdentity::~LinkIdentity()
{
    // Null after a move, when the reference belongs to another identity.
    if (m_instance)
        InternTable::Release(m_instance);
}

void LinkIdentity::Shutdown() { InternTable::Close(); }

// -- Replacing

template <class Make> MgErr LinkIdentity::Become(Make make)
{
    // Tested here because the make functions accept a null identity and would report no error.
    if (!m_instance)
        return kArgErr;
    // The new identity is complete before the assignment, which only swaps pointers. If make()
    // throws, this identity still has its old record.
    return CodeOf([&] { *this = make(); });
}

MgErr LinkIdentity::SetName(const QualifiedName& newName)
{
    return Become([&] { return LinkIdentityRenamed(*this, newName); });
}

static QualifiedName NameWithLastPart(const QualifiedName& name, const std::string& lastPart)
{
    QualifiedName changed = name;
    // Names in records have at least one part, because those without get EmptyPart, so the index
    // is never negative. {"Lib", "Old"} with "New" becomes {"Lib", "New"}.
    changed.RemovePart(changed.GetNumParts() - 1);
    OrThrow(changed.InsertPart(lastPart, changed.GetNumParts()));
    return changed;
}

MgErr LinkIdentity::SetPath(OrNull<ConstPath> path, NameOfPath mode, LinkFileState fileState)
{
    return Become([&] {
        // With a null path there is nothing to follow, so the name stays in either mode.
        return LinkIdentity(mode == kNameFollowsPath && path ? NameWithLastPart(GetName(), path->Name()) : GetName(), GetContext(), path, fileState);
    });
}

MgErr LinkIdentity::SetPathOrEmpty(OrNull<ConstPath> path, NameOfPath mode, LinkFileState fileState)
{
    const PathRef empty(PathRef::kAbsolute);
    // SetPath never sees null from here. With kNameFollowsPath the last part is therefore replaced
    // even if no path was given, by the Name() of the empty path.
    return SetPath(path ? path : &empty, mode, fileState);
}

// -- Asking

static const std::string kNoText;
static const PathRef kNoPath;

// The references and pointers that these functions return lead into the record. They hold only as
// long as some identity keeps it, so changing this identity may end them.
const QualifiedName& LinkIdentity::GetName() const { return m_instance ? m_instance->name : QualifiedName::kEmpty; }
JQContext* LinkIdentity::GetContext() const { return m_instance ? m_instance->context : nullptr; }
ConstPath LinkIdentity::GetPath() const { return m_instance && m_instance->hasValidPath ? &m_instance->path : nullptr; }
ConstPath LinkIdentity::GetRawPath() const { return m_instance ? &m_instance->path : &kNoPath; }
const std::string& LinkIdentity::GetDelimitedName() const { return m_instance ? m_instance->DelimitedName() : kNoText; }
const std::string& LinkIdentity::FileName() const { return GetName().GetLastPart(); }
int32_t LinkIdentity::GetBucket() const { return m_instance ? m_instance->bucket : 0; }
uint32_t LinkIdentity::HashIgnoringPath() const { return m_instance ? m_instance->hash : 0; }

ConstPStr LinkIdentity::GetDelimitedNamePStr() const
{
    return m_instance ? m_instance->DelimitedPStr() : nullptr;
}

bool LinkIdentity::HasEmptyPath() const
{
    const ConstPath path = GetPath();
    return !path || FIsEmptyPath(path);
}

// -- Where the path leads

static bool LiesInBoundFile(OrNull<const JQContext*> context, const PathRef& path)
{
    Path boundPath = nullptr;
    // Each test guards those after it; a nonzero result of GetBoundFilePath is an error and counts
    // as "no".
    const bool lies = context && context->GetBoundFile() && !context->GetBoundFilePath(&boundPath) &&
                      boundPath && !FIsEmptyPath(boundPath) && path.IsWithin(*boundPath, kIgnoreCase);
    // Comes after the result is stored, because IsWithin still reads the path.
    FDestroyPath(&boundPath);
    return lies;
}

LinkFileState LinkIdentity::LIInstance::FindFileState() const
{
    if (LiesInBoundFile(context, path)) {
        int32_t zipped = 0;
        // If the resource is missing or can't be queried, the bound file counts as an ordinary
        // container.
        return !RExists(context->GetBoundFile(), kZippedAppResource, 0, &zipped) && zipped ? kFileInZip : kFileInContainer;
    }
    return FileStateIn(Component<IPaths>::Get().FindContainerKind(&path));
}

LinkFileState LinkIdentity::GetFileState() const
{
    if (!m_instance)
        return kFileUnchecked;
    LinkFileState state = m_instance->fileState.load(std::memory_order_relaxed);
    // While the path isn't absolute nothing is searched or stored, and the caller gets
    // kFileUnchecked.
    if (state == kFileUnchecked && FIsAbsPath(GetPath()))
        m_instance->fileState = state = m_instance->FindFileState();
    return state;
}

void LinkIdentity::SetFileStateIfUnchecked(LinkFileState state) const
{
    LinkFileState unchecked = kFileUnchecked;
    if (m_instance && state != unchecked)
        m_instance->fileState.compare_exchange_strong(unchecked, state);
}

// Acts on the shared record, so all identities that use it look up their state again.
void LinkIdentity::ResetFileState() const
{
    if (m_instance)
        m_instance->fileState = kFileUnchecked;
}

bool LinkIdentity::IsInZip() const { return GetFileState() == kFileInZip; }

bool LinkIdentity::IsInPackedLibrary() const
{
    if (!m_instance)
        return false;
    // Avoids the search in GetFileState if the path can't be divided at a packed library. The name
    // isn't examined then either.
    if (m_instance->fileState.load(std::memory_order_relaxed) == kFileUnchecked && GetPath() &&
        Component<IPaths>::Get().JQLibpDivideJQLibpPath(GetPath(), nullptr, nullptr))
        return false;
    if (GetFileState() == kFileInPackedLibrary)
        return true;
    // Finds members by name: "Tools.jqlibp:Sub" matches, "Tools.jqlibp" alone doesn't.
    return GetDelimitedName().find(".jqlibp:") != std::string::npos;
}

// Returns other paths unchanged. If a pseudo path can't be resolved, the result is empty and the
// caller's IsFile test passes over it.
static PathRef RealPath(const PathRef& path, OrNull<JQContext*> context)
{
    if (!Component<IPaths>::Get().PathIsPseudoPath(&path, false))
        return path;
    Path real = nullptr;
    PathRef result;
    if (!path.CopyToPath(&real) && !Component<IPaths>::Get().ResolvePseudoPath(context, &real))
        result = PathRef(ConstPath(real));
    FDestroyPath(&real);
    return result;
}

PathRef LinkIdentity::GetPackedLibraryPath() const
{
    // Walks from the path up through its parents and takes the innermost match. For T.jqlibp/b/c
    // it tries c, b, then T.jqlibp; a folder with that extension is skipped.
    if (IsInPackedLibrary())
        for (PathRef path(GetPath()); path.IsValid(); path = path.Parent())
            if (PathRef::HasExtensionOfType(path.Name(), kInPackedLibrary))
                if (PathRef real = RealPath(path, GetContext()); real.IsFile())
                    return real;
    return PathRef();
}

// -- Comparing

static int32_t ComparePointers(const void* a, const void* b) { return a == b ? 0 : std::less<>()(a, b) ? -1 : 1; }

bool LinkIdentity::operator==(const LinkIdentity& other) const
{
    if (!m_instance || !other.m_instance)
        return false;
    // Different records can still be equal, if they differ in path or in the case of the name. The
    // stored hashes rule out most others without touching the names.
    return m_instance == other.m_instance || (m_instance->hash == other.m_instance->hash && m_instance->context == other.m_instance->context &&
                                              m_instance->name.Equals(other.m_instance->name));
}

bool LinkIdentity::IsNamed(const QualifiedName& name, OrNull<const JQContext*> context) const
{
    if (!m_instance || m_instance->context != context)
        return false;
    const QualifiedName& asked = NameOrEmptyPart(name);
    // Equals alone would decide; the exact test is a shortcut for names spelled alike.
    return m_instance->name.EqualsExact(asked) || m_instance->name.Equals(asked);
}

bool LinkIdentity::SameLastPartAndPath(const LinkIdentity& other) const
{
    return m_instance && other.m_instance && PathRef::StringsEqual(FileName(), other.FileName(), kIgnoreCase) &&
           m_instance->path.IsEqual(other.m_instance->path, kIgnoreCase);
}

// With a null identity, each side is "less" than the other, so sorting by this needs identities
// that aren't null.
int32_t LinkIdentity::CompareIgnoringPath(const LinkIdentity& other) const
{
    if (!m_instance || !other.m_instance)
        return -1;
    const int32_t order = GetName().Compare(other.GetName());
    // Contexts are ordered by address, so this order may differ from run to run.
    return order ? order : ComparePointers(GetContext(), other.GetContext());
}

int32_t LinkIdentity::CompareLastPartIgnoringPath(const LinkIdentity& other) const
{
    if (!m_instance || !other.m_instance)
        return -1;
    const int32_t order = PathRef::CompareStrings(FileName(), other.FileName(), kIgnoreCase);
    return order ? order : ComparePointers(GetContext(), other.GetContext());
}

int32_t LinkIdentity::CompareLastPart(const LinkIdentity& other) const
{
    const int32_t order = CompareLastPartIgnoringPath(other);
    // Reached only with order 0, which rules out null identities, so both records exist.
    return order ? order : FPathCmpLexical(&m_instance->path, &other.m_instance->path);
}

// Compares names with their case, because a unit may be renamed by changing only the case.
int32_t LinkIdentity::CompareFull(const LinkIdentity& other) const
{
    if (!m_instance || !other.m_instance)
        return -1;
    if (m_instance == other.m_instance)
        return 0;
    if (int32_t order = GetName().CompareExact(other.GetName()))
        return order;
    const int32_t order = ComparePointers(GetContext(), other.GetContext());
    return order ? order : PathCompareOrdered(&m_instance->path, &other.m_instance->path);
}

bool LinkIdentity::LessIgnoringPath(const LinkIdentity& other) const
{
    // The null tests must come first, since the comparison's -1 for null would otherwise read as
    // "less".
    return m_instance && other.m_instance && CompareIgnoringPath(other) < 0;
}

bool LinkIdentity::SharesLeadingParts(const LinkIdentity& other, int32_t count) const
{
    return m_instance && other.m_instance && GetContext() == other.GetContext() && GetName().EqualsPrefix(other.GetName(), count);
}

bool LinkIdentity::IsOwnerOf(const LinkIdentity& other, bool direct) const
{
    const int32_t parts = GetName().GetNumParts();
    // With `direct`, {"A", "B"} owns {"A", "B", "C"} but neither {"A", "B", "C", "D"} nor itself.
    // The null identity has no parts and owns nothing.
    return parts > 0 && SharesLeadingParts(other, parts) && (!direct || other.GetName().GetNumParts() == parts + 1);
}

// -- Saving

static MgErr ReadPathTo(JQDataReader* reader, PathRef& path)
{
    Path read = reader->ReadPath();
    path = PathRef(ConstPath(read));
    FDestroyPath(&read);
    // In the old form this is the only check of the reader's error, after both the text and the
    // path.
    return reader->GetError();
}

// Appends the Pascal strings in the text, up to an empty one or the end of the text.
static MgErr AppendPascalParts(const std::string& text, QualifiedName& name)
{
    // The bytes 3 "Lib" 1 "A" give "Lib" at 0 and "A" at 4, and end at 6.
    for (size_t at = 0; at < text.size() && text[at];) {
        const size_t length = uint8_t(text[at]);
        // `at` is below the size, so the subtraction can't wrap. In the example, a length of 2 at
        // position 4 exceeds the 1 byte left.
        if (length > text.size() - at - 1)
            return kCorruptErr;
        if (MgErr err = name.InsertPart(text.substr(at + 1, length), name.GetNumParts()))
            return err;
        at += 1 + length;
    }
    return kNoErr;
}

static MgErr ReadOldForm(JQDataReader* reader, OrNull<const LinkIdentity*> relativeTo, QualifiedName& name, PathRef& path)
{
    std::string text;
    reader->ReadLStrAsNarrow(&text);
    if (MgErr err = ReadPathTo(reader, path))
        return err;
    if (relativeTo) {
        Path resolved = nullptr;
        const MgErr err = Component<IPaths>::Get().ResolveRelPathForLinker(&path, relativeTo->GetPath(), &resolved);
        // `path` must take its value before `resolved` is destroyed, which happens on failure too.
        if (!err)
            path = PathRef(ConstPath(resolved));
        FDestroyPath(&resolved);
        if (err)
            return err;
    }
    return AppendPascalParts(text, name);
}

static MgErr ReadNewForm(JQDataReader* reader, QualifiedName& name, PathRef& path)
{
    // The alignments mirror those in Flatten; changing one side alone would make saved data
    // unreadable.
    reader->Align(4);
    if (MgErr err = name.UnFlatten(reader))
        return err;
    reader->Align(2);
    return ReadPathTo(reader, path);
}

LinkIdentity LinkIdentity::LinkIdentityUnflatten(OrNull<MgErr*> err, JQDataReader* reader, OrNull<const LinkIdentity*> relativeTo,
                                                 OrNull<JQContext*> context)
{
    LinkIdentity identity;
    const MgErr result = CodeOf([&]() -> MgErr {
        if (!context && !relativeTo) {
            DBG_REPORT(kDWarn, "Do not pass NULL for both context & relativeTo");
            return kFailureErr;
        }
        QualifiedName name;
        PathRef path;
        // The last old version itself, 0x08002107, still takes the old form.
        if (MgErr readErr = reader->GetVersion() > kLastRelativeTextVersion ? ReadNewForm(reader, name, path)
                                                                            : ReadOldForm(reader, relativeTo, name, path))
            return readErr;
        // A given context wins over that of `relativeTo`. The identity is set only here, so it
        // stays null after any earlier failure.
        identity = LinkIdentity(name, context ? context : relativeTo->GetContext(), &path);
        return kNoErr;
    });
    if (err)
        *err = result;
    else if (result)
        DBG_REPORT(kDPrintf, "Error in LinkIdentity unflatten constructor = " << result);
    return identity;
}

// Returns the identity's context, or null for the class that all others descend from: it belongs to every context.
static const JQContext* OwnContext(const LinkIdentity& identity) { return identity.GetContext() == AnyContext() ? nullptr : identity.GetContext(); }

MgErr LinkIdentity::Flatten(JQDataWriter* writer, OrNull<const LinkIdentity*> relativeTo) const
{
    Path saved = nullptr;
    // The path is copied and converted before the first write, so a failure here leaves the writer
    // untouched. Without a path, `saved` stays null.
    if (GetPath()) {
        if (GetPath()->CopyToPath(&saved) ||
            !Component<IPaths>::Get().PathToPseudoOrRelPath(saved, relativeTo ? relativeTo->GetPath() : nullptr, kFoldersOfLinks,
                                                            JQContextGetTargetLibChain(OwnContext(*this)))) {
            FDestroyPath(&saved);
            return kMemErr;
        }
    }
    writer->Align(4);
    MgErr err = GetName().Flatten(writer);
    writer->Align(2);
    writer->WritePath(saved);
    FDestroyPath(&saved);
    // An error from the name comes first, although the path was still written after it.
    return err ? err : writer->GetError();
}

DebugStream& operator<<(DebugStream& stream, const LinkIdentity& identity)
{
    stream << "[LinkIdentity \"" << identity.GetDelimitedName().c_str() << "\" [ ";
    // An identity in the context that all others descend from also prints as "NULL Context".
    if (const JQContext* const context = OwnContext(identity))
        stream << DbgFmtPStr(context->Name());
    else
        stream << "NULL Context";
    return stream << "]";
}
