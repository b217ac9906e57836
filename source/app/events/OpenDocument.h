// Files that somebody asks the application to open, whatever they are. Main thread.
#pragma once
#include "context/FileTypes.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

class JQContext;
struct WEvent;

// Also of files that lie in others. What reading the file met.
[[nodiscard]] MgErr GetDocumentType(const PathRef& path, QuadChar* type);
// flags: of OpenFileOption (loading/OpenInstrument.cpp), added up.
[[nodiscard]] MgErr OpenDocument(const PathRef& path, JQContext* context, int16_t flags);  // kNotSupportedErr: nobody opens these
// All of them, but for those after a cancelled one. The first error.
OUTSIDE_API [[nodiscard]] MgErr OpenDocumentList(const std::vector<PathRef>& paths, JQContext* context);

void HandleOpenDocument(WEvent* event);  // which owns the path
