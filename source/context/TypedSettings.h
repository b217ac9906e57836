// Write a context's setting, with the right type for the value. JQContext::CfgWrite can't check whether its
// address fits the type that it is given.
#pragma once
#include "config/ConfigTypes.h"
#include "context/JQContext.h"
#include <string>

[[nodiscard]] inline MgErr WriteSetting(JQContext& context, const std::string& name, const std::string& text, bool inMemoryOnly = false)
{
    return context.CfgWrite(kCfgStdString, name.c_str(), &text, inMemoryOnly);
}

[[nodiscard]] inline MgErr WriteSetting(JQContext& context, const std::string& name, LStrHandle text, bool inMemoryOnly = false)
{
    return context.CfgWrite(kCfgLStr, name.c_str(), text, inMemoryOnly);
}

[[nodiscard]] inline MgErr WriteSetting(JQContext& context, const std::string& name, bool on, bool inMemoryOnly = false)
{
    const int32_t value = on;
    return context.CfgWrite(kCfgBool, name.c_str(), &value, inMemoryOnly);
}

// Refuses other addresses, which would otherwise be converted to a Boolean.
MgErr WriteSetting(JQContext& context, const std::string& name, const void* value, bool inMemoryOnly = false) = delete;
