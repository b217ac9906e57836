// Registers the basic types of settings with the configuration manager: texts, numbers, paths, and lists of them.
#pragma once
#include "config/ConfigTypeRegistry.h"
#include "core/ServiceRegistry.h"

BasicService* ConfigCoreTypesService();

// Used only by ConfigCoreTypesService. ConfigTypes.h describes the types.
std::span<const ConfigTypeEntry> ConfigTextTypes();
std::span<const ConfigTypeEntry> ConfigNumberTypes();
std::span<const ConfigTypeEntry> ConfigPathTypes();

inline std::string ConfigQuoteText(std::string_view text) { return std::string("\"").append(text).append("\""); }
// Skips blanks and semicolons before the next item of a list. Returns false if there is no further item.
inline bool ConfigSkipToItem(std::string_view* listInOut)
{
    listInOut->remove_prefix(std::min(listInOut->find_first_not_of("; "), listInOut->size()));
    return !listInOut->empty();
}
