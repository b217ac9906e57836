// Reads facts about a program unit from its file, without loading it. Main thread.
//
// The functions return kNotFoundErr if there is no such file, kNotResourceFileErr if it isn't a unit's, and
// kCorruptErr.
#pragma once
#include "core/JQGuid.h"
#include "files/paths/PathRef.h"
#include "loading/TypeResources.h"
#include "types/core/descriptors/TDR.h"
#include <span>
#include <string>

class JQContext;
class LinkIdentity;
class LoadInstrumentSource;
class TagDataTable;

bool IsKQTemplateFileName(const PathRef& path);

[[nodiscard]] MgErr GetKQVersionOfFile(const PathRef& path, OrNull<uint32_t*> version, OrNull<std::string*> text);
[[nodiscard]] MgErr GetKQRevisionFromFile(const PathRef& path, int32_t* revision);  // 0: the unit has no history
// If isInstance, the path continues into the owner's file.
[[nodiscard]] MgErr GetKQSignaturesFromFile(const PathRef& path, JQGuidType* first, OrNull<JQGuidType*> second, bool isInstance);
// Reads the first signature from a unit's file in memory.
[[nodiscard]] MgErr GetKQSignatureFromImage(std::span<const uint8_t> file, JQGuidType* signature);

// Fields that the file doesn't have are empty.
struct KQDescription {
    std::string title, text, helpTag;
    PathRef helpPath;
};
[[nodiscard]] MgErr GetKQDescriptionFromFile(const PathRef& path, KQDescription* description);

// Append the tagged values that are stored with the unit.
[[nodiscard]] MgErr ReadTaggedData(LoadInstrumentSource* source, const LinkIdentity& unit, uint32_t version, TagDataTable* tags);
[[nodiscard]] MgErr ReadTaggedDataOfFile(const PathRef& path, OrNull<JQContext*> context, TagDataTable* tags);

// Returns the type of the unit's connector pane, from memory if the unit is loaded. *type is null without an error if
// the file isn't a unit's, or the unit has no connector pane.
[[nodiscard]] MgErr GetConnectorPaneTypeOfFile(TDR* type, OrNull<JQContext*> context, const PathRef& path, QuadChar wantedOrAny);
