/*
 * Reads a packed library as the zip in its resource file, and refuses it if an entry's path leads
 * out of it. The constructor indexes the entries by their comments, which serve as names without
 * the library's own; PathOfItem and Exports both search this index through FindItem. Renamed
 * compares the file's present name with the one recorded in its units and keeps the answer.
 */
#include "loading/containers/PackedContainer.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "loading/LoadSources.h"
#include <algorithm>

// Tells whether the entry's path leads out of the library's file, which it must not.
static bool LeadsOut(const ZipEntry& entry)
{
    // The added slashes let one search find ".." at the start, in the middle and at the end:
    // "a/.." becomes "/a/../", which matches, while "a..b" doesn't.
    return entry.name.empty() || entry.name.starts_with('/') || ("/" + entry.name + "/").find("/../") != std::string::npos;
}

PackedContainer::PackedContainer(const PathRef& file) : ZipContainer(kInPackedLibrary, file)
{
    OrThrow(ROpenFile(&file, kFMReadOnly, m_file.Slot(), nullptr, nullptr));
    const MgErr err = m_zip.OpenZipResource(m_file);
    OrThrow(err == kArgErr ? kCorruptErr : err);  // kArgErr: the file is no archive
    OrThrow(std::ranges::any_of(Entries(), LeadsOut) ? kCorruptErr : kNoErr);
    for (const ZipEntry& entry : Entries())
        if (!entry.comment.empty())
            m_items.emplace(entry.comment, entry.name);
}

PackedContainer::~PackedContainer()
{
    // The zip is closed here, before the members are destroyed and the file under it is closed. A
    // destructor can't return an error, so it is only reported.
    if (m_zip.CloseZip())
        DBG_REPORT(kDWarnInternal, "JQPackedLibrary - error closing zip file!");
}

void PackedContainer::Close::operator()(int32_t refnum) const
{
    if (RCloseFile(refnum))
        DBG_REPORT(kDWarnInternal, "JQPackedLibrary - error closing resource file!");
}

// The library's description stands for the library as a whole.
MgErr PackedContainer::GetInfo(const PathRef& inside, CFInfoRec* info)
{
    const MgErr err = ZipContainer::GetInfo(inside, info);
    // The entry is looked up first, so a library without a description still gives an error.
    return err || inside.Name() != kEmbeddedDescription ? err : FGetInfo64(&path, info);
}

const PackedContainer::Items::value_type* PackedContainer::FindItem(const std::string& qualifiedName) const
{
    const std::string& library = path.Name();
    // The library's name may differ in case. A name shorter than the library's is compared whole
    // and can't match.
    if (!StdStringEqualNoCase(qualifiedName.substr(0, library.size()), library))
        return nullptr;
    const std::string name = qualifiedName.substr(library.size());
    const auto [first, last] = m_items.equal_range(name);
    // Several names may count as equal in the map. The one spelled exactly alike wins, otherwise
    // the first is taken.
    const auto exact = std::find_if(first, last, [&](const auto& item) { return item.first == name; });
    return exact != last ? &*exact : first != last ? &*first : nullptr;
}

PathRef PackedContainer::PathOfItem(const std::string& qualifiedName) const
{
    const auto* const item = FindItem(qualifiedName);
    return item ? PathRef(item->second, PathRef::kStringPlatformIndependent) : PathRef();
}

bool PackedContainer::Exports(const std::string& qualifiedName) const
{
    const auto* const item = FindItem(qualifiedName);
    // FindItem may settle for a name that is spelled differently, so the item's part is compared
    // again exactly. The library's part may still differ in case.
    return item && qualifiedName.ends_with(item->first);
}

// Finds the library's name at the time when it was built: each unit's file lists the libraries around it, unless it is damaged. Reads the
// smallest file, which takes the least unpacking.
std::string PackedContainer::NameInMembers()
{
    std::vector<const ZipEntry*> units;
    for (const ZipEntry& entry : Entries())
        if (entry.Type() == kUnitFileType || entry.Type() == kControlFileType)
            units.push_back(&entry);
    std::ranges::stable_sort(units, {}, &ZipEntry::size);
    for (const ZipEntry* const entry : units) {
        QualifiedName libraries;
        const MgErr err = CodeOf([&] {
            AutoDeletor<int32_t, Close> unit;
            OrThrow(Open(PathRef(entry->name, PathRef::kStringPlatformIndependent), unit.Slot()));
            libraries = ReadLibraryNames(unit, nullptr);
        });
        // A damaged unit is skipped and the next larger one is tried. A lack of memory or a failed
        // read is thrown instead, because going on could give a wrong name that Renamed would then
        // keep.
        if (err == kMemErr || err == kIOErr)
            OrThrow(err);
        if (libraries.GetNumParts() > 0)
            return libraries.GetPart(0);
    }
    // If no unit names a library, the present name is returned, and Renamed then finds no change.
    return path.Name();
}

std::shared_ptr<const RenamedLibrary> PackedContainer::Renamed()
{
    // An unset m_renamed means that nobody has asked yet, while a null pointer in it means that
    // the name is unchanged. The units are thus searched once, unless that throws; then the next
    // call tries again. Names that differ only in case count as renamed.
    if (!m_renamed) {
        const std::string before = NameInMembers();
        m_renamed = before == path.Name() ? nullptr : std::make_shared<const RenamedLibrary>(RenamedLibrary{before, path.Name()});
    }
    return *m_renamed;
}
