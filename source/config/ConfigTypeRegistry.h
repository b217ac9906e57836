// Converts values of settings to text and back. Services register the types that they know; only the configuration manager
// looks them up.
#pragma once
#include "config/ConfigTypes.h"
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include <span>
#include <string>

// These return 0 or an error; exceptions are converted to errors. They run one at a time, and must not call the registry or
// the configuration manager. If the text isn't a valid value, parsing leaves *value unchanged.
using ConfigParseProc = MgErr (*)(const std::string& text, void* value);
using ConfigFormatProc = MgErr (*)(const void* value, std::string* text);

// All functions here return kFailureErr unless the configuration manager's service is running.

// kFailureErr also if the type is already registered.
MgErr RegisterConfigType(SettingType type, ConfigParseProc parse, ConfigFormatProc format);
MgErr UnregisterConfigType(SettingType type);
// These return kConfigNoTypeErr if the type isn't registered.
[[nodiscard]] MgErr ConfigTypeValueFromString(SettingType type, const std::string& text, void* value);
[[nodiscard]] MgErr ConfigTypeValueToString(SettingType type, const void* value, std::string* text);

// Called only by the configuration manager's service, before and after everything else.
[[nodiscard]] MgErr InitConfigTypeRegistry();
MgErr UninitConfigTypeRegistry();

// An entry of the list of types that a service registers. Older callers use a small number for most types.
constexpr QuadChar kNoOldNumber = 0xFFFFFFFF;
struct ConfigTypeEntry {
    QuadChar code, oldNumber;
    ConfigParseProc parse;
    ConfigFormatProc format;
};
void RegisterConfigTypes(std::span<const ConfigTypeEntry> types);
void UnregisterConfigTypes(std::span<const ConfigTypeEntry> types);

// These make the procs of a type from functions that know the type of the value:
//     MgErr ParseRect(const std::string& text, Rect& value);
//     std::string FormatRect(const Rect& value);
//     {kCfgRect, 1, ConfigParse<ParseRect>, ConfigFormat<FormatRect>}
// Parsing into a null value returns kArgErr. Formatting a null value gives an empty text or path; for other types it returns
// kArgErr.
template <auto kParse> MgErr ConfigParse(const std::string& text, void* value)
{
    if (!value)
        return kArgErr;
    return [&]<class T>(MgErr (*parse)(const std::string&, T&)) { return parse(text, *static_cast<T*>(value)); }(kParse);
}
template <auto kFormat> MgErr ConfigFormat(OrNull<const void*> value, std::string* text)
{
    return [&]<class T>(std::string (*format)(const T&)) -> MgErr {
        constexpr bool kMayBeEmpty = std::is_pointer_v<T> || std::is_same_v<T, std::string> || std::is_same_v<T, PathRef>;
        if (!value && !kMayBeEmpty)
            return kArgErr;
        *text = value ? format(*static_cast<const T*>(value)) : format(T());
        return kNoErr;
    }(kFormat);
}
