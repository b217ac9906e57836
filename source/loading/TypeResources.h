// Types that a unit's file holds one by one, each in a resource of its own: that of its connector pane above all.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDR.h"

using WantedFileType = QuadChar;    // of a file, or kAnyKQFileType
using HeapResourceType = QuadChar;  // 'FPHP'

class LoadInstrumentSource;
struct JQDataOptions;

constexpr QuadChar kConnectorPaneResource = MakeQuadChar("CONP");
constexpr QuadChar kAnyKQFileType = MakeQuadChar("KQ* ");

// The options have the file's version and types. kArgErr: no output. kResourceNotFoundErr; kCorruptErr.
[[nodiscard]] MgErr ReadTypeResourceFromSource(const JQDataOptions& options, TDR* td, LoadInstrumentSource* source, QuadChar type,
                                               int32_t id);

bool HeapResourceExists(int32_t resFile, HeapResourceType type, int32_t id);  // of panels
// kAnyKQFileType takes units and controls, and their templates if they are allowed.
bool IsAcceptableFileType(QuadChar fileType, WantedFileType wantedOrAny, bool allowTemplates);
