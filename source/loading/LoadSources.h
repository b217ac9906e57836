// Makes the sources that units are loaded from. Each answers an error, or stores a source that its receiver closes.
#pragma once
#include "platform/OutsideApi.h"
#include "units/LoadInstrumentSource.h"

class KQRF;
class QualifiedName;
struct FilePlace;

// Over a handle that holds a whole resource file: a copy of it, or itself, which is then no longer the caller's, also after an error.
enum HandleUse : uint8_t { kTakesHandle, kCopiesHandle };
[[nodiscard]] MgErr OpenKQSourceFromHandle(LoadInstrumentSource** source, UHandle handle, HandleUse use, bool allowConglomerate = true);
// Takes the files over. kArgErr: null.
OUTSIDE_API [[nodiscard]] MgErr OpenKQSourceFromResFileState(LoadInstrumentSource** source, KQRF* filesGivenAway);
// The identity's file, which is open already, and the source's after success; or which lies there.
// refnum: that of an open resource file. It belongs to the source after success, and to the caller after an error.
[[nodiscard]] MgErr OpenKQFileSource(LoadInstrumentSource** source, const LinkIdentity& identity, int32_t refnum, bool allowConglomerate);
[[nodiscard]] MgErr OpenKQFileSource(LoadInstrumentSource** source, const LinkIdentity& identity, const FilePlace& place, bool allowConglomerate);
[[nodiscard]] MgErr OpenKQFileSourceAtPath(LoadInstrumentSource** source, const LinkIdentity& identity, bool allowConglomerate);

// A count and as many bytes, the image of a resource file: a copy of it, open. kArgErr: no bytes, or fewer than it counts.
[[nodiscard]] MgErr OpenMemResFileFromBuffer(const void* countedImage, uint32_t size, int32_t* refnum);

// The libraries around a unit, as its file lists them; none when it doesn't. Throws when that can't be read: under another name the
// unit would be one that nobody knows.
QualifiedName ReadLibraryNames(int32_t resFile, OrNull<JQContext*> context);
// Completes the identity's name by the libraries that the file lists; the unit of that name, if it is loaded.
Gexon* QualifyKQIdentityFromResFile(int32_t resFile, LinkIdentity* identityInOut);
// Replaces the text by the whole name of the unit in that file.
[[nodiscard]] MgErr GetKQQualifiedNameFromFile(ConstPath path, LStrHandle* name);
