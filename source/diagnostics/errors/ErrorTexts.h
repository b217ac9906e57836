// Texts for the error codes of the engine, its libraries and programs. They come from error-code files, which
// are read on the first request, and from the development host. Any thread may call.
#pragma once
#include "core/Int32Array.h"
#include "core/ServiceRegistry.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include <string>
#include <vector>

// Returns false if the code has no text. One of text and handle may be null. *handle is overwritten without
// being disposed; the caller owns the new handle.
bool GetErrorText(MgErr code, OrNull<PStr> text, OrNull<LStrHandle*> newHandle);

// Returns the folders with error-code files, in groups of three: a folder, its subfolder for English, and its
// subfolder for the engine's language. The second is an invalid path while the engine speaks English. Within
// a group, later folders take precedence. Throws JQExcept.
std::vector<PathRef> ErrorFolders();
// Adds further folders with error-code files after the folder of the engine's resources. Start-up sets this
// function.
extern void (*gAddErrorFolders)(std::vector<PathRef>* folders);

// Stores texts that the development host has for error codes. If that fails, for example with kMemErr, all
// texts are read again from the files when next needed.
struct HostErrorText {
    int32_t code;
    std::string text;
};
[[nodiscard]] MgErr SetHostErrorTexts(const std::vector<HostErrorText>& texts);

extern "C" {

// Gives the text of the code, or that of an unspecified error if it has none. The text is empty for code 0.
// text must have room for 256 bytes.
void GetErrorString(MgErr code, PStr text);
int32_t GGetOneErrorCode(int32_t code, LStrHandle* text);  // returns 1 if found; disposes the handle that *text held before
OUTSIDE_API int32_t FQGetOneErrorCode(int32_t code, LStrHandle* text);
// Returns the first code from firstCode on that should have a text but has none, or 0.
OUTSIDE_API int32_t GValidateErrorCodes(int32_t firstCode);

// Call the GetNum function first, then pass arrays of that size to be filled. Functions with a result return
// 1 on success.
int32_t GGetNumErrorFamilies(int32_t* count);
OUTSIDE_API int32_t GGetAllErrorFamilies(LStrArrayHandle namesWithRoom, LStrArrayHandle displayNamesWithRoom);
OUTSIDE_API void GGetNumErrorCodesInFamily(LStrHandle family, int32_t* count);
OUTSIDE_API int32_t GGetErrorCodes(LStrHandle family, Int32ArrayHandle codesWithRoom, LStrArrayHandle textsWithRoom);

}

IServiceObject* GetJQErrorsService();
