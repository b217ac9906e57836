// What the file of a program unit says of it, without loading it. Main thread.
//
// Codes: kNotFoundErr; kNotResourceFileErr: it is no unit; kCorruptErr. Outputs may be null.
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
[[nodiscard]] MgErr GetKQRevisionFromFile(const PathRef& path, int32_t* revision);  // 0: it has no history
// An instance's path runs into its owner's file.
[[nodiscard]] MgErr GetKQSignaturesFromFile(const PathRef& path, JQGuidType* first, OrNull<JQGuidType*> second, bool isInstance);
[[nodiscard]] MgErr GetKQSignatureFromImage(std::span<const uint8_t> file, JQGuidType* signature);  // the first one, of a file in memory

// What is missing is empty.
struct KQDescription {
    std::string title, text, helpTag;
    PathRef helpPath;
};
[[nodiscard]] MgErr GetKQDescriptionFromFile(const PathRef& path, KQDescription* description);

// Appends the values that hang on the unit.
[[nodiscard]] MgErr ReadTaggedData(LoadInstrumentSource* source, const LinkIdentity& unit, uint32_t version, TagDataTable* tags);
[[nodiscard]] MgErr ReadTaggedDataOfFile(const PathRef& path, OrNull<JQContext*> context, TagDataTable* tags);

// Of the unit in memory, if it is there. Null without an error: the file is no unit, or it has none.
[[nodiscard]] MgErr GetConnectorPaneTypeOfFile(TDR* type, OrNull<JQContext*> context, const PathRef& path, WantedFileType wantedOrAny);
