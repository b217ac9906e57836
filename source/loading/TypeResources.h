// Types that a unit's file stores in resources of their own, mainly the type of its connector pane.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDR.h"

class LoadInstrumentSource;
struct JQDataOptions;

constexpr QuadChar kConnectorPaneResource = MakeQuadChar("CONP");
constexpr QuadChar kAnyKQFileType = MakeQuadChar("KQ* ");

// `options` has the file's version and types. Returns kArgErr if `td` is null, kResourceNotFoundErr and kCorruptErr.
[[nodiscard]] MgErr ReadTypeResourceFromSource(const JQDataOptions& options, TDR* td, LoadInstrumentSource* source, QuadChar type,
                                               int32_t id);

bool HeapResourceExists(int32_t resFile, QuadChar type, int32_t id);  // a panel's resource
// kAnyKQFileType accepts units and controls, and with allowTemplates also their templates.
bool IsAcceptableFileType(QuadChar fileType, QuadChar wantedOrAny, bool allowTemplates);
