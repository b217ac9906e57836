// How values of a setting's type become text and back. The services that know the types register them; only the
// configuration manager looks them up.
#pragma once
#include "config/ConfigTypes.h"
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include <span>
#include <string>

// Each gives 0 or an error; what it throws becomes one. They run one at a time and must not call the registry or the
// configuration manager. A text that is no value leaves the value as it was.
using ConfigParseProc = MgErr (*)(const std::string& text, void* value);
using ConfigFormatProc = MgErr (*)(const void* value, std::string* text);

// All of these give kFailureErr unless the configuration manager's service runs.

MgErr RegisterConfigType(SettingType type, ConfigParseProc parse, ConfigFormatProc format);  // kFailureErr: it is taken
MgErr UnregisterConfigType(SettingType type);
// kConfigNoTypeErr: nobody registered the type.
[[nodiscard]] MgErr ConfigTypeValueFromString(SettingType type, const std::string& text, void* value);
[[nodiscard]] MgErr ConfigTypeValueToString(SettingType type, const void* value, std::string* text);

// For that service: before and after everything else.
[[nodiscard]] MgErr InitConfigTypeRegistry();
MgErr UninitConfigTypeRegistry();

// A type as its service lists it. Older callers know most types by a small number.
constexpr QuadChar kNoOldNumber = 0xFFFFFFFF;
struct ConfigTypeEntry {
    QuadChar code, oldNumber;
    ConfigParseProc parse;
    ConfigFormatProc format;
};
void RegisterConfigTypes(std::span<const ConfigTypeEntry> types);
void UnregisterConfigTypes(std::span<const ConfigTypeEntry> types);

// Makes these procs of functions that know what the value is:
//     MgErr ParseRect(const std::string& text, Rect& value);
//     std::string FormatRect(const Rect& value);
//     {kCfgRect, 1, ConfigParse<ParseRect>, ConfigFormat<FormatRect>}
// Null is no value to read into. Written it is an empty one, for the types that have such a value.
template <auto kParse> MgErr ConfigParse(const std::string& text, OrNull<void*> value)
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
