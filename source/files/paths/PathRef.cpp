/*
 * Implements the path object as a counted reference to its last item; null stands for "not a
 * path". Copying a path shares the item and changes its count, without copying names. All
 * assignments end in AdoptItem, which swaps the item and releases the old one. Init creates the
 * locks, the storage and the roots, and must succeed before paths of a standard kind can be made.
 */
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathItem.h"
#include "text/strings/StringUtils.h"
#include <cstring>
#include <utility>

static bool gPathRefNeedsInit = true;
static MgErr gPathRefInitErr = kNoErr;
bool PathRef::m_debugModeEnabled = false;

// Never destroyed: paths are printed until the process ends.
static std::string& NotAPathText()
{
    static auto* text = new std::string;
    return *text;
}

static MgErr MakeRoots()
{
    static constexpr std::pair<PathRef::PathType, const char*> kRoots[] = {
        {PathRef::kAbsolute, "[absolute]"},
        {PathRef::kRelative, "[relative]"},
        {PathRef::kUNC, "[unc]"},
        {PathRef::kNull, "[NULL]"},
    };
    ThMutexHolder lock(PathItemElement::mMutex);
    for (const auto& [kind, name] : kRoots) {
        PathItemElement* root = PathItemStorage::CreateElement(name, 0, nullptr);
        if (!root)
            return kMemErr;
        PathItemStorage::SetStandard(kind, root);
        // SetStandard took a reference of its own, so the one from the creation is given back: the
        // count goes from 1 to 2 to 1.
        PathItemElement::Release(root, kLockIsHeld);
    }
    return kNoErr;
}

static MgErr StartPaths()
{
    if (MgErr err = ThMutexCreate(&PathItemElement::mMutex, "PathItemElement::mMutex"))
        return err;
    if (MgErr err = PathItemStorage::Init())
        return err;
    return CodeOf(MakeRoots);
}

MgErr PathRef::Init()
{
    // Later calls return the stored result without starting again. After a failure, Uninit sets
    // the flag back to true, so the next call makes a new attempt.
    if (std::exchange(gPathRefNeedsInit, false)) {
        gPathRefInitErr = StartPaths();
        if (gPathRefInitErr)
            (void)Uninit();  // the next call may find more memory
    }
    return gPathRefInitErr;
}

MgErr PathRef::Uninit()
{
    const MgErr err = PathItemStorage::Uninit();
    // The storage takes the element lock while it stops, so this lock must be destroyed after it.
    ThMutexDestroy(std::exchange(PathItemElement::mMutex, nullptr));
    DisposeExtensionLists();
    gPathRefNeedsInit = true;
    return err;
}

const PathRef& PathRef::GetNotAPath()
{
    static const PathRef notAPath;
    if (gPathRefNeedsInit)
        DBG_REPORT(kDAbort, "Call to GetNotAPath before PathRef::Init() or after PathRef::Uninit()?");
    return notAPath;
}

void PathRef::SetNotAPathText(const std::string& text) { NotAPathText() = text; }
const std::string& PathRef::GetNotAPathText() { return NotAPathText(); }

void PathRef::SetDebugMode(const char* debugOrNodebug)
{
    if (!std::strcmp(debugOrNodebug, "debug"))
        m_debugModeEnabled = true;
    else if (!std::strcmp(debugOrNodebug, "nodebug"))
        m_debugModeEnabled = false;
}

PathRef::PathRef(const PathRef& other) { SetItem(other.m_pathElement); }
PathRef::PathRef(PathType kind) { (void)GetStandardPathItem(&m_pathElement, kind); }  // if there is no root, this is "not a path"
PathRef::PathRef(OrNull<ConstPath> path) { AssignFromPath(path); }
PathRef::~PathRef() { PathItemElement::Release(m_pathElement, kTakesLock); }

PathRef& PathRef::operator=(const PathRef& other)
{
    SetItem(other.m_pathElement);
    return *this;
}

void PathRef::AssignFromPath(OrNull<ConstPath> path) { SetItem(path ? path->m_pathElement : nullptr); }

void PathRef::SetItem(OrNull<PathItemElement*> item, LockUse lock)
{
    // Retaining first makes self-assignment work. If this path holds the only reference, the count
    // goes from 1 to 2 and back; the other order would free the item before it is stored again.
    RetainPathItem(item);
    AdoptItem(item, lock);
}

// Takes over a reference that the caller already holds, so the count of the new item isn't raised.
void PathRef::AdoptItem(OrNull<PathItemElement*> item, LockUse lock)
{
    PathItemElement::Release(std::exchange(m_pathElement, item), lock);
    if (m_debugModeEnabled)
        (void)CodeOf([this] { return ToString(kStringDisplay), kNoErr; });  // the text only serves debuggers
}

MgErr PathRef::CopyToPath(Path* out) const
{
    if (!out)
        return kArgErr;
    // An existing path is overwritten in place, so pointers to it stay valid. A new one belongs to
    // the caller, who frees it with DisposePath.
    return CodeOf([&] {
        if (!*out)
            *out = new PathRef;
        **out = *this;
        return kNoErr;
    });
}

MgErr PathRef::DisposePath(Path* path)
{
    delete std::exchange(*path, nullptr);
    return kNoErr;
}

MgErr PathRef::RegisterNamedPath(const char* name) const
{
    return CodeOf([&] {
        // kArgErr stands for both "not a path" and a name that is already taken.
        return m_pathElement && PathItemStorage::RegisterNamed(name, m_pathElement) ? kNoErr : kArgErr;
    });
}

int32_t PathRef::Depth() const { return PathItemDepth(m_pathElement); }

const std::string& PathRef::ItemAt(int32_t index) const
{
    const PathItemElement* item = PathItemAncestor(m_pathElement, index);
    if (!item)
        ThrowPathError(kCorruptErr, "PathRef ItemAt, invalid index");
    return item->Name();
}

const std::string& PathRef::Name() const
{
    // A root also has depth 0, so its internal name, such as "[absolute]", isn't returned. The
    // test also keeps null from being dereferenced.
    return Depth() == 0 ? StringUtils::kEmptyNarrowString : m_pathElement->Name();
}

MgErr PathRef::GetElementName(int32_t index, std::string* out) const
{
    const PathItemElement* item = PathItemAncestor(m_pathElement, index);
    if (!out || !item)
        return kArgErr;
    *out = item->Name();
    return kNoErr;
}

bool PathRef::IsOfType(PathType kind) const
{
    if (!m_pathElement)
        return kind == kNotAPath;
    // The range is tested before the table is read. For kNotAPath the table holds null, which no
    // item has as its root.
    return uint32_t(kind) < std::size(PathItemStorage::mStandard) && m_pathElement->Root() == PathItemStorage::mStandard[kind];
}

bool PathRef::IsValid() const
{
    if (!m_pathElement || !m_pathElement->InUse())
        return false;
    if (IsOfType(kAbsolute) || IsOfType(kRelative))
        return true;
    if (PathKindOfItem(m_pathElement) == kNotAPath)
        DBG_REPORT(kDWarnInternal, "Need to add sanity checking for other types");
    return false;
}

bool PathRef::IsSane(bool quick) const
{
    if (!m_pathElement)
        return true;
    // This test must come first, since it doesn't read the item, while the checks below follow its
    // links.
    if (!PathItemStorage::IsInStorage(m_pathElement)) {
        DBG_REPORT(kDWarn, "mPathElement not in storage");
        return false;
    }
    if (quick)
        return true;
    if (!PathItemElement::SanityCheck(m_pathElement)) {
        DBG_REPORT(kDWarn, "mPathElement is Insane");
        return false;
    }
    // UNC paths are tested separately, because IsValid accepts just absolute and relative ones.
    if (IsOfType(kUNC) || IsValid())
        return true;
    DBG_REPORT(kDWarn, "PathRef is not valid");
    return false;
}
