// INI files: text files of sections and keys, as people write them. Comments and order are preserved when a file is written
// back.
//
//     ; a comment
//     [Section]
//     key=value
//
// Names are compared without regard to case and surrounding blanks. Indexes count from 1. Texts returned by an object stay
// valid until its next change. Only one thread at a time may use an object.
#pragma once
#include "core/Flags.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

// One line, not empty, without "]". The section "(null)" holds the keys that come before the first section.
using IniSectionName = std::string_view;

struct IniFile;

enum IniStatus : int32_t {
    kIniOk = 0,
    kIniIsChanged = 1,           // the result of a question, not an error
    kIniNoRoomErr = -2,          // the line length limit leaves no room for a value beside its key
    kIniCharacterSetErr = -3,    // the text is UTF-16 or UTF-32
    kIniNoPathErr = -4,          // no file was loaded or saved yet
    kIniNoNameErr = -6,          // an empty section name or key
    kIniMemErr = -12,
    kIniPermissionErr = -13,
    kIniPathErr = -22,           // the path is empty, or the file no longer exists
    kIniTooManyFilesErr = -24,
    kIniDiskFullErr = -28,
    kIniNotFoundErr = -5001,
    kIniReadErr = -5002,
    kIniNoTempNameErr = -5003,
    kIniWriteErr = -5004,
    kIniBadTextErr = -5021,      // a name or value that can't be read back unchanged, such as one with a line break
    kIniChangedErr = -5022,      // the file was changed by someone else since it was loaded or saved
};

enum IniReadFlags : uint32_t {
    kIniReadEmptyValues = 1,     // "key=" is a key; otherwise the line is treated as a comment
    kIniReadDoubleQuotes = 2,    // double quotes around a value are removed, and restored when the file is written
    kIniReadSingleQuotes = 4,
    kIniReadLoose = 8,           // ":" also separates; keys before the first section are kept, in "(null)"
    kIniReadComments = 16,       // comments and unreadable lines are kept, unless the object is sorted
};
FLAGS(IniReadFlags)

enum IniWriteFlags : uint32_t {
    kIniWritePlain = 0,
    kIniWriteBOM = 1,
    kIniWriteSpacedSeparator = 8,  // "key = value"
    kIniWriteComments = 16,        // writes the comments, and zero bytes that were read: they show where text was lost
};
FLAGS(IniWriteFlags)

IniFile* IniNew(bool sorted);  // null if there is no memory; a sorted object keeps its names in order
void IniDispose(IniFile* ini);
struct IniDeletor { void operator()(IniFile* ini) const { IniDispose(ini); } };
using IniFileHolder = std::unique_ptr<IniFile, IniDeletor>;

void IniSetReadFlags(IniFile* ini, IniReadFlags flags);  // default: kIniReadDoubleQuotes
// Lines longer than maxLength are split into "key Line0001=...", "key Line0002=..." and so on, after a splitChar if there is
// one. Reading joins them again. -1 means no limit. The defaults are 80, 0 and kIniWriteSpacedSeparator.
void IniSetWriteOptions(IniFile* ini, int32_t maxLengthOrNone, char splitCharOrNone, IniWriteFlags flags);

// If loading or saving fails, object and file are unchanged.
IniStatus IniLoadFile(IniFile* ini, const char* path);
// Replaces the file in one step. Returns kIniChangedErr if the file isn't the one last loaded or saved; load it first.
IniStatus IniSaveFile(IniFile* ini, const char* path);
IniStatus IniFileChanged(const IniFile* ini);  // kIniIsChanged if the file was changed by someone else since it was loaded or saved
IniStatus IniParse(IniFile* ini, std::string text);
IniStatus IniWriteBody(const IniFile* ini, std::string* text);  // appends to *text

int32_t IniGetNumSections(IniFile* ini);
bool IniGetSectionAt(IniFile* ini, int32_t number, std::string_view* name);
CPP_API bool IniSectionExists(IniFile* ini, IniSectionName section);
CPP_API int32_t IniGetNumKeys(IniFile* ini, IniSectionName section);
bool IniGetKeyAt(IniFile* ini, IniSectionName section, int32_t number, std::string_view* key);
bool IniGetValueAt(IniFile* ini, IniSectionName section, int32_t number, std::string_view* value);
bool IniKeyExists(IniFile* ini, IniSectionName section, std::string_view key);
bool IniGetValue(IniFile* ini, IniSectionName section, std::string_view key, std::string_view* value);
// Whether the key, or the end of its value, may have been lost: a power cut can leave zero bytes in a file. Zero bytes end a
// line.
bool IniMayLack(IniFile* ini, IniSectionName section, std::string_view key);

// Sets a value; creates the section and the key if they don't exist. Blanks at both ends of the value are removed. Section,
// key and value are one line each, and the key has no "=" or ":".
IniStatus IniWriteString(IniFile* ini, IniSectionName section, std::string_view key, std::string_view value,
                         bool quoted = false);
// These return false if there is nothing of that name, or no memory. Comments of removed sections and keys remain.
bool IniRenameSection(IniFile* ini, IniSectionName section, IniSectionName newName);
bool IniRemoveSection(IniFile* ini, IniSectionName section);
bool IniRemoveKey(IniFile* ini, IniSectionName section, std::string_view key);
void IniSortAll(IniFile* ini);
