// Makes and changes archives. On this target archives on the disk are only read, and their lists for menus are never
// changed: what needs either gives kNotSupportedErr and changes nothing. Main thread.
#pragma once
#include "core/Flags.h"
#include "loading/containers/ArchiveDirectory.h"
#include "platform/OutsideApi.h"

using MenuFileType = QuadChar;  // 'JQIN' or 'JQCC'

class TMTypeList;

OUTSIDE_API [[nodiscard]] MgErr ArchiveCreateInMemory(int32_t* refnum);

enum ArchiveAddFlags : uint32_t { kAddPlain = 0, kAddTopLevel = 0x10000, kAddToPalette = 0x40000000 };
FLAGS(ArchiveAddFlags)
struct ArchiveNewFile {
    uint32_t modified, created;  // 0: as the archive itself
    QuadChar type;
    uint32_t version;  // of the data's format
    bool noPalette;    // units must not go into the archive's menu
    ArchiveAddFlags flags;
};
// Adds the file, or replaces the one of that name, which keeps its number and creation date. The data is disposed of or
// taken, also after an error. The id may be null, and the types, which read a unit's connector pane.
OUTSIDE_API [[nodiscard]] MgErr ArchiveAddMemoryFile(int32_t refnum, UHandle dataGivenAway, ConstPStr name, const ArchiveNewFile& file, OrNull<int32_t*> id,
                                                     OrNull<TMTypeList*> types);
[[nodiscard]] MgErr ArchiveRemoveFile(int32_t refnum, ConstPStr name);  // kResourceNotFoundErr: there is none
[[nodiscard]] MgErr RemoveEntryResources(int32_t refnum, int32_t id);
OUTSIDE_API [[nodiscard]] MgErr ArcSetEntryFlags(int32_t refnum, ConstPStr name, uint32_t entryFlagsToSet, uint32_t entryFlagsToClear);  // of ADEntry::Flags

// The archive's menu of units ('JQIN') or controls ('JQCC'). kArgErr: another type, or no such name.
OUTSIDE_API [[nodiscard]] MgErr RenamePALMEntry(int32_t refnum, MenuFileType type, ConstPStr oldName, ConstPStr newName);
OUTSIDE_API [[nodiscard]] MgErr ExistsPALMEntry(int32_t refnum, ConstPStr name, MenuFileType type, bool* exists);

// Takes a file out of an archive: 0 removes, 1 moves, 2 copies it. The text, which may be null, says which step failed.
enum ArchiveMoveMode : int32_t { kArchiveRemove = 0, kArchiveMove = 1, kArchiveCopy = 2 };
[[nodiscard]] MgErr ArchiveMoveFile(const PathRef& absoluteSource, OrNull<const PathRef*> absoluteDestination, OrNull<PStr> errorText, ArchiveMoveMode mode,
                                    QuadChar* type);  // destination: null only to remove
OUTSIDE_API [[nodiscard]] MgErr FRemoveUseArc(const PathRef& path);  // on the disk, or in an archive
