/*
 * Answers questions about files in an archive, in an archive within another container, or in an
 * application's own file. GetInfo, Read and Open reduce the path to a name in AskByName. GetInfo
 * and Open then search the directory through m_index, which serves the one refnum of this object,
 * while Read asks for the resource by its name.
 */
#include "loading/containers/ArchiveContainer.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/ArchiveData.h"
#include "loading/containers/ArchiveFiles.h"
#include "loading/containers/BoundApp.h"

ArchiveContainer::ArchiveContainer(const PathRef& file) : Container(kInArchive, file), m_isApplication(false)
{
    OrThrow(OpenArchive(file, &m_refnum, kFMReadOnly));
}

// The outer container opens the inner archive, by a path relative to itself, but this object
// closes it.
ArchiveContainer::ArchiveContainer(Container& outer, const PathRef& file) : Container(outer.kind, file), m_isApplication(false)
{
    OrThrow(outer.Open(outer.path.GetRelativePathFromThisToThat(file, kIgnoreCase), &m_refnum));
}

ArchiveContainer::ArchiveContainer(const BoundApp& app) : Container(kInArchive, app.path), m_refnum(app.refnum), m_isApplication(true) {}

ArchiveContainer::~ArchiveContainer()
{
    // The refnum of an application came from BoundApp and stays open.
    if (!m_isApplication)
        CloseArchive(m_refnum);
}

// Asks by the last name only, because archives hold no paths. Applications were built from whole folders, whose files are known by their
// last names.
template <class Ask> MgErr ArchiveContainer::AskByName(const PathRef& inside, Ask ask) const
{
    uint8_t name[256];
    // For the path sub/a.xml an archive says kNotFoundErr, while an application looks for a.xml.
    if (!m_isApplication && inside.Depth() != 1)
        return kNotFoundErr;
    const MgErr err = FNamePtr(&inside, name);
    return err ? err : CodeOf([&] { return ask(name); });
}

MgErr ArchiveContainer::GetInfo(const PathRef& inside, CFInfoRec* info)
{
    return AskByName(inside, [&](ConstPStr name) { return ArcGetInfoRefNum(m_refnum, m_index.Find(m_refnum, name), info); });
}

MgErr ArchiveContainer::Read(const PathRef& inside, UHandle* newContents)
{
    return AskByName(inside, [&](ConstPStr name) { return ArchiveExtractResourceHandle(m_refnum, name, newContents); });
}

MgErr ArchiveContainer::Open(const PathRef& inside, int32_t* refnum)
{
    return AskByName(inside, [&](ConstPStr name) {
        const ADEntry* const entry = m_index.Find(m_refnum, name);
        return entry ? ArchiveExtractResource(m_refnum, entry->id, nullptr, refnum) : kNotFoundErr;
    });
}
