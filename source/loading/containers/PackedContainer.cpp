#include "loading/containers/PackedContainer.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/PackedLibraryPaths.h"
#include <algorithm>

// Members have paths through the library's file, which must not lead out of it.
static bool LeadsOut(const ZipEntry& entry)
{
    return entry.name.starts_with('/') || ("/" + entry.name + "/").find("/../") != std::string::npos;
}

PackedContainer::PackedContainer(const PathRef& file) : ZipContainer(kInPackedLibrary, file)
{
    OrThrow(ROpenFile(&file, kFMReadOnly, m_file.Slot(), nullptr, nullptr));
    if (m_zip.OpenZipResource(m_file) || std::ranges::any_of(Entries(), LeadsOut))
        OrThrow(kCorruptErr);
    for (const ZipEntry& entry : Entries())
        if (!entry.comment.empty())
            m_items.emplace(file.Name() + entry.comment, entry.name);
}

PackedContainer::~PackedContainer()
{
    if (m_zip.CloseZip())
        DBG_REPORT(kDWarnInternal, "JQPackedLibrary - error closing zip file!");
}

void PackedContainer::Close::operator()(int32_t refnum) const
{
    if (RCloseFile(refnum))
        DBG_REPORT(kDWarnInternal, "JQPackedLibrary - error closing resource file!");
}

// The description stands for the library as a whole.
MgErr PackedContainer::GetInfo(const PathRef& inside, CFInfoRec* info)
{
    const MgErr err = ZipContainer::GetInfo(inside, info);
    return err || inside.Name() != kEmbeddedDescription ? err : FGetInfo64(&path, info);
}

PathRef PackedContainer::PathOfItem(const std::string& qualifiedName) const
{
    const auto found = m_items.find(qualifiedName);
    return found == m_items.end() ? PathRef() : PathRef(found->second, PathRef::kStringPlatformIndependent);
}
