// Text files of sections and keys as people write them, read and written back with their comments and order.
//
//     ; a comment
//     [Section]
//     key=value
//
// Names are compared without regard to case and to blanks around them. Indexes count from 1. Texts that are given
// out stay valid until the next change of the object. One thread at a time uses an object.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

// One line without "]", and not empty. The section "(null)" holds the keys above the first one.
using IniSectionName = std::string_view;

struct IniFile;

enum IniStatus : int32_t {
    kIniOk = 0,
    kIniIsChanged = 1,           // an answer, no error
    kIniNoRoomErr = -2,          // the limit of a line leaves no room for a value beside its key
    kIniCharacterSetErr = -3,    // the text is UTF-16 or UTF-32
    kIniNoPathErr = -4,          // nothing was loaded or saved yet
    kIniNoNameErr = -6,          // an empty section name or key
    kIniMemErr = -12,
    kIniPermissionErr = -13,
    kIniPathErr = -22,           // no path, or there is no file any more
    kIniTooManyFilesErr = -24,
    kIniDiskFullErr = -28,
    kIniNotFoundErr = -5001,
    kIniReadErr = -5002,
    kIniNoTempNameErr = -5003,
    kIniWriteErr = -5004,
    kIniBadTextErr = -5021,      // a name or value that would not be read back as it is, such as a line break
    kIniChangedErr = -5022,      // somebody else has written the file meanwhile
};

enum IniReadFlags : uint32_t {
    kIniReadEmptyValues = 1,     // "key=" is a key; otherwise it is a line like a comment
    kIniReadDoubleQuotes = 2,    // a value between double quotes loses them here, and gets them back in the file
    kIniReadSingleQuotes = 4,
    kIniReadLoose = 8,           // ":" separates too; keys before the first section are kept, in "(null)"
    kIniReadComments = 16,       // comments and lines that cannot be read are kept, unless the object is sorted
};
FLAGS(IniReadFlags)

enum IniWriteFlags : uint32_t {
    kIniWritePlain = 0,
    kIniWriteBOM = 1,
    kIniWriteSpacedSeparator = 8,  // "key = value"
    kIniWriteComments = 16,        // and zero bytes that were read: they still tell of what is lost
};
FLAGS(IniWriteFlags)

IniFile* IniNew(bool sorted);  // null without memory; a sorted one keeps its names in order
void IniDispose(IniFile* ini);
struct IniDeletor { void operator()(IniFile* ini) const { IniDispose(ini); } };
using IniFileHolder = std::unique_ptr<IniFile, IniDeletor>;

void IniSetReadFlags(IniFile* ini, IniReadFlags flags);  // at first kIniReadDoubleQuotes
// A longer line is split into "key Line0001=...", "key Line0002=..." and so on, behind a splitChar where there is
// one; reading joins them again. -1: no limit. At first 80, 0, kIniWriteSpacedSeparator.
void IniSetWriteOptions(IniFile* ini, int32_t maxLengthOrNone, char splitCharOrNone, IniWriteFlags flags);

// After an error the object and the file are as they were.
IniStatus IniLoadFile(IniFile* ini, const char* path);
// Replaces the file in one step. kIniChangedErr: the file there is not the one last loaded or saved; load it first.
IniStatus IniSaveFile(IniFile* ini, const char* path);
IniStatus IniFileChanged(const IniFile* ini);  // kIniIsChanged: somebody else wrote the file since it was loaded or saved
IniStatus IniParse(IniFile* ini, std::string text);
IniStatus IniWriteBody(const IniFile* ini, std::string* text);  // appends

int32_t IniGetNumSections(IniFile* ini);
bool IniGetSectionAt(IniFile* ini, int32_t number, std::string_view* name);
OUTSIDE_API bool IniSectionExists(IniFile* ini, IniSectionName section);
OUTSIDE_API int32_t IniGetNumKeys(IniFile* ini, IniSectionName section);
bool IniGetKeyAt(IniFile* ini, IniSectionName section, int32_t number, std::string_view* key);
bool IniGetValueAt(IniFile* ini, IniSectionName section, int32_t number, std::string_view* value);
bool IniKeyExists(IniFile* ini, IniSectionName section, std::string_view key);
bool IniGetValue(IniFile* ini, IniSectionName section, std::string_view key, std::string_view* value);
// A power cut can leave zero bytes in a file. They end lines; whether the key, or the end of its value, may have stood in their place.
bool IniMayLack(IniFile* ini, IniSectionName section, std::string_view key);

// Makes the section and the key when they are missing. The value loses blanks at its ends.
IniStatus IniWriteString(IniFile* ini, IniSectionName section, std::string_view key, std::string_view value,
                         bool quoted = false);  // a line each; no "=" or ":" in the key
// False: there is nothing of that name, or no memory. The comments of what is removed stay.
bool IniRenameSection(IniFile* ini, IniSectionName section, IniSectionName newName);
bool IniRemoveSection(IniFile* ini, IniSectionName section);
bool IniRemoveKey(IniFile* ini, IniSectionName section, std::string_view key);
void IniSortAll(IniFile* ini);
