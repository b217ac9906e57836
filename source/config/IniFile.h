// Text files of sections and keys as people write them, read and written back with their comments and order.
//
//     ; a comment
//     [Section]
//     key=value
//
// Names are compared without regard to case and to blanks around them. Indexes count from 1. Texts that are given
// out stay valid until the next change of the object. One thread at a time uses an object.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct IniFile;

enum IniStatus : int32_t {
    kIniOk = 0,
    kIniNoRoomErr = -2,          // the limit of a line leaves no room for a value beside its key
    kIniCharacterSetErr = -3,    // the file is UTF-16 or UTF-32
    kIniNoPathErr = -4,          // nothing was loaded or saved yet
    kIniNoNameErr = -6,          // an empty section name or key
    kIniMemErr = -12,
    kIniPermissionErr = -13,
    kIniStatusErr = -22,         // no path, or the file cannot be looked at
    kIniTooManyFilesErr = -24,
    kIniDiskFullErr = -28,
    kIniNotFoundErr = -5001,
    kIniReadErr = -5002,
    kIniNoTempNameErr = -5003,
    kIniWriteErr = -5004,
    kIniBadTextErr = -5021,      // a name or value that could not be read back: it holds a line break, for example
};

enum IniReadFlags : uint32_t {
    kIniReadEmptyValues = 1,     // "key=" is a key; otherwise it is a line like a comment
    kIniReadDoubleQuotes = 2,    // a value between double quotes loses them
    kIniReadSingleQuotes = 4,
    kIniReadLoose = 8,           // ":" separates too; keys before the first section are kept, in "(null)"
    kIniReadComments = 16,       // comments and lines that cannot be read are kept, unless the object is sorted
};

enum IniWriteFlags : uint32_t {
    kIniWriteBOM = 1,
    kIniWriteSafeSave = 2,       // the file is replaced in one step once the new one is complete
    kIniWriteSpacedSeparator = 8,  // "key = value"
    kIniWriteComments = 16,
};

IniFile* IniNew(bool sorted);    // null without memory
void IniDispose(IniFile* ini);
struct IniDeletor { void operator()(IniFile* ini) const { IniDispose(ini); } };
using IniFileHolder = std::unique_ptr<IniFile, IniDeletor>;

void IniSetReadFlags(IniFile* ini, uint32_t flags);  // at first kIniReadDoubleQuotes
// A longer line is split into "key Line0001=...", "key Line0002=..." and so on, behind a splitChar where there is
// one; reading joins them again. -1: no limit. At first 80, 0, kIniWriteSafeSave | kIniWriteSpacedSeparator.
void IniSetWriteOptions(IniFile* ini, int32_t maxLineLength, char splitChar, uint32_t flags);

// These give 0 or an IniStatus.
int32_t IniLoadFile(IniFile* ini, const char* path);  // after an error the object is as it was
int32_t IniSaveFile(IniFile* ini, const char* path);  // after an error the file is as it was
int32_t IniFileChanged(const IniFile* ini);           // 1: somebody else wrote the file since it was loaded or saved
int32_t IniParse(IniFile* ini, std::string_view text);
int32_t IniWriteBody(const IniFile* ini, std::string* text);

int32_t IniGetNumSections(const IniFile* ini);
bool IniGetSectionAt(const IniFile* ini, int32_t index, const char** name);
bool IniSectionExists(const IniFile* ini, const char* section);
int32_t IniGetNumKeys(const IniFile* ini, const char* section);
bool IniGetKeyAt(const IniFile* ini, const char* section, int32_t index, const char** key);
bool IniGetValueAt(const IniFile* ini, const char* section, int32_t index, const char** value);
bool IniKeyExists(const IniFile* ini, const char* section, const char* key);
bool IniGetValue(const IniFile* ini, const char* section, const char* key, const char** value);

// 0 or an IniStatus. The value loses blanks at its ends, unless it is written in quotes.
int32_t IniWriteString(IniFile* ini, const char* section, const char* key, const char* value);
int32_t IniWriteStringQuoted(IniFile* ini, const char* section, const char* key, const char* value);
// False: there is nothing of that name. The comments of what is removed stay.
bool IniRenameSection(IniFile* ini, const char* section, const char* newName);
bool IniRemoveSection(IniFile* ini, const char* section);
bool IniRemoveKey(IniFile* ini, const char* section, const char* key);
void IniSortAll(IniFile* ini);
