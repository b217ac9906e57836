// Opens files of any type on request. Call on the main thread.
#pragma once
#include "context/FileTypes.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

class JQContext;
struct WEvent;

// Finds the type of a file, which may lie inside another file. Returns the error met while reading it.
[[nodiscard]] MgErr GetDocumentType(const PathRef& path, QuadChar* type);
// flags is a sum of OpenFileOption values, see loading/OpenInstrument.cpp. Returns kNotSupportedErr if no
// component opens files of this type.
[[nodiscard]] MgErr OpenDocument(const PathRef& path, JQContext* context, int16_t flags);
// Opens all files, but stops after one that was cancelled. Returns the first error.
CPP_API [[nodiscard]] MgErr OpenDocumentList(const std::vector<PathRef>& paths, JQContext* context);

void HandleOpenDocument(WEvent* event);  // the event owns the path
