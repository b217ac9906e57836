// Creates and changes archives in memory. On this target, archives on the disk can only be read, and their lists for
// menus never change: functions that would change either return kNotSupportedErr. Main thread.
#pragma once
#include "core/Flags.h"
#include "loading/containers/ArchiveDirectory.h"
#include "platform/OutsideApi.h"

class TMTypeList;

CPP_API [[nodiscard]] MgErr ArchiveCreateInMemory(int32_t* refnum);

enum ArchiveAddFlags : uint32_t { kAddPlain = 0, kAddTopLevel = 0x10000, kAddToPalette = 0x40000000 };
FLAGS(ArchiveAddFlags)
struct ArchiveNewFile {
    uint32_t modified, created;  // 0: the date of the archive itself
    QuadChar type;
    uint32_t version;  // version of the data's format
    bool noPalette;    // true keeps units out of the archive's menu
    ArchiveAddFlags flags;
};
// Adds a file, or replaces the file of that name, which keeps its number and creation date. The data no longer belongs
// to the caller, even after an error. The types are needed to read a unit's connector pane.
CPP_API [[nodiscard]] MgErr ArchiveAddMemoryFile(int32_t refnum, UHandle dataGivenAway, ConstPStr name, const ArchiveNewFile& file, OrNull<int32_t*> id,
                                                     OrNull<TMTypeList*> types);
[[nodiscard]] MgErr ArchiveRemoveFile(int32_t refnum, ConstPStr name);  // returns kResourceNotFoundErr if there is no such file
[[nodiscard]] MgErr RemoveEntryResources(int32_t refnum, int32_t id);
// The flags are sums of ADEntry::Flags.
CPP_API [[nodiscard]] MgErr ArcSetEntryFlags(int32_t refnum, ConstPStr name, uint32_t entryFlagsToSet, uint32_t entryFlagsToClear);

// Rename or find an entry in the archive's menu of units ('JQIN') or controls ('JQCC'). Return kArgErr for any other
// type, and if there is no entry of that name.
CPP_API [[nodiscard]] MgErr RenamePALMEntry(int32_t refnum, QuadChar type, ConstPStr oldName, ConstPStr newName);
CPP_API [[nodiscard]] MgErr ExistsPALMEntry(int32_t refnum, ConstPStr name, QuadChar type, bool* exists);

// Removes a file from an archive, or moves or copies it out of there. errorText says which step failed.
enum ArchiveMoveMode : int32_t { kArchiveRemove = 0, kArchiveMove = 1, kArchiveCopy = 2 };
[[nodiscard]] MgErr ArchiveMoveFile(const PathRef& absoluteSource, OrNull<const PathRef*> absoluteDestination, OrNull<PStr> errorText, ArchiveMoveMode mode,
                                    QuadChar* type);  // the destination may only be null for kArchiveRemove
CPP_API [[nodiscard]] MgErr FRemoveUseArc(const PathRef& path);  // removes a file from the disk or from an archive
