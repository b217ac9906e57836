// Makes the sources that units are loaded from. Each function returns an error, or stores a source that the caller must
// close.
#pragma once
#include "platform/OutsideApi.h"
#include "units/LoadInstrumentSource.h"

class KQRF;
class QualifiedName;
struct FilePlace;

// Makes a source from a handle that holds a whole resource file. With kTakesHandle the handle no longer belongs to the
// caller, even after an error; with kCopiesHandle the source has a copy.
enum HandleUse : uint8_t { kTakesHandle, kCopiesHandle };
[[nodiscard]] MgErr OpenKQSourceFromHandle(LoadInstrumentSource** source, UHandle handle, HandleUse use, bool allowConglomerate = true);
// Takes over the open files. Returns kArgErr if filesGivenAway is null.
CPP_API [[nodiscard]] MgErr OpenKQSourceFromResFileState(LoadInstrumentSource** source, KQRF* filesGivenAway);
// Make a source from the identity's file: from an open resource file, from a place that was found, or from the
// identity's path. An open file belongs to the source after success, and to the caller after an error.
[[nodiscard]] MgErr OpenKQFileSource(LoadInstrumentSource** source, const LinkIdentity& identity, int32_t refnum, bool allowConglomerate);
[[nodiscard]] MgErr OpenKQFileSource(LoadInstrumentSource** source, const LinkIdentity& identity, const FilePlace& place, bool allowConglomerate);
[[nodiscard]] MgErr OpenKQFileSourceAtPath(LoadInstrumentSource** source, const LinkIdentity& identity, bool allowConglomerate);

// Opens a copy of a resource file that lies in memory: its size as a number of 4 bytes, then its content. Returns
// kArgErr if the content is empty or shorter than that size.
[[nodiscard]] MgErr OpenMemResFileFromBuffer(const void* countedImage, uint32_t size, int32_t* refnum);

// Returns the names of the libraries around a unit, which its file lists; empty if it lists none. Throws if the list
// can't be read, because without these names the unit's own name would be wrong.
QualifiedName ReadLibraryNames(int32_t resFile, OrNull<JQContext*> context);
// Adds the library names that the file lists to the identity's name. Returns the unit of that name if it is loaded,
// else null.
Gexon* QualifyKQIdentityFromResFile(int32_t resFile, LinkIdentity* identityInOut);
// Replaces the text in *name with the whole name of the unit in that file.
[[nodiscard]] MgErr GetKQQualifiedNameFromFile(ConstPath path, LStrHandle* name);
