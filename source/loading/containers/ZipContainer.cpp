#include "loading/containers/ZipContainer.h"
#include "core/JQExcept.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/BoundApp.h"

ZipContainer::ZipContainer(const PathRef& file) : Container(kInZip, file) { OrThrow(m_zip.OpenZipFile(file, kFMReadOnly)); }
ZipContainer::ZipContainer(const BoundApp& app) : Container(kInZip, app.path) { OrThrow(m_zip.OpenZipResource(app.refnum)); }

static std::string EntryName(const PathRef& inside)
{
    std::string name;
    OrThrow(inside.ToStringCore(&name, PathRef::kStringPlatformIndependent));
    return name;
}

// In the archive, names of folders end in a slash.
MgErr ZipContainer::GetInfo(const PathRef& inside, CFInfoRec* info)
{
    return CodeOf([&]() -> MgErr {
        const std::string name = EntryName(inside);
        const ZipEntry* const file = m_zip.Find(name);
        const ZipEntry* const entry = file ? file : m_zip.Find(name + "/");
        if (!entry)
            return kNotFoundErr;
        *info = {};
        info->type = entry->Type();
        info->creator = kArchiveCreator;
        info->created = info->modified = entry->date;
        return kNoErr;
    });
}

MgErr ZipContainer::Read(const PathRef& inside, UHandle* newContents)
{
    return CodeOf([&] {
        const ZipEntry* const entry = m_zip.Find(EntryName(inside));
        return entry ? m_zip.Read(*entry, newContents) : kNotFoundErr;
    });
}
