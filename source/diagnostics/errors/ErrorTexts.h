// What the engine, its libraries and programs say about an error code. The texts come from error-code files, which are
// read when somebody first asks, and from the development host. Any thread may call.
#pragma once
#include "core/Int32Array.h"
#include "core/ServiceRegistry.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include <string>
#include <vector>

// False: the code has no text. Each output may be null, but not both; *handle is overwritten, and is the caller's.
bool GetErrorText(MgErr code, OrNull<PStr> text, OrNull<UnsetLStr> handle);  // one of them at least

// The folders with error-code files, in groups of three: one, below it that of English, which is not a path while the
// engine speaks English, and that of its language. The later ones of a group come first. Throws JQExcept.
std::vector<PathRef> ErrorFolders();
// Adds the folders behind that of the engine's resources in which error-code files lie. The start hands it over.
extern void (*gAddErrorFolders)(std::vector<PathRef>* folders);

// Takes a text that the development host has for a code. kMemErr: all texts are read again from the files.
struct HostErrorText {
    int32_t code;
    std::string text;
};
[[nodiscard]] MgErr SetHostErrorTexts(const std::vector<HostErrorText>& texts);

extern "C" {

// The code's text, or that of an unspecified error; empty for 0. text has 256 bytes.
void GetErrorString(MgErr code, PStr text);
int32_t GGetOneErrorCode(int32_t code, LStrHandle* text);  // 1: found; a handle there is disposed of first
OUTSIDE_API int32_t FQGetOneErrorCode(int32_t code, LStrHandle* text);
OUTSIDE_API int32_t GValidateErrorCodes(int32_t firstCode);  // the first code from there on that should have a text but has none; 0: none

// The caller asks for the number, makes arrays of that size, and has them filled. 1: done.
int32_t GGetNumErrorFamilies(int32_t* count);
OUTSIDE_API int32_t GGetAllErrorFamilies(LStrArrayHandle namesWithRoom, LStrArrayHandle displayNamesWithRoom);
OUTSIDE_API void GGetNumErrorCodesInFamily(LStrHandle family, int32_t* count);
OUTSIDE_API int32_t GGetErrorCodes(LStrHandle family, Int32ArrayHandle codesWithRoom, LStrArrayHandle textsWithRoom);

}

IServiceObject* GetJQErrorsService();
