// Makes the configuration manager know the types of settings: texts, numbers, paths and lists of them.
#pragma once
#include "config/ConfigTypeRegistry.h"
#include "core/ServiceRegistry.h"

BasicService* ConfigCoreTypesService();

// Only that service uses these. ConfigTypes.h describes the types.
std::span<const ConfigTypeEntry> ConfigTextTypes();
std::span<const ConfigTypeEntry> ConfigNumberTypes();
std::span<const ConfigTypeEntry> ConfigPathTypes();

inline std::string ConfigQuoteText(std::string_view text) { return std::string("\"").append(text).append("\""); }
// Blanks and semicolons before an item of a list don't count. False: there is no other item.
inline bool ConfigSkipToItem(std::string_view* listInOut)
{
    listInOut->remove_prefix(std::min(listInOut->find_first_not_of("; "), listInOut->size()));
    return !listInOut->empty();
}
