// Settings of a context, written by the type of their value. JQContext::CfgWrite believes the type it is told, whatever the address
// beside it leads to.
#pragma once
#include "config/ConfigTypes.h"
#include "context/JQContext.h"
#include <string>

[[nodiscard]] inline MgErr WriteSetting(JQContext& context, const std::string& name, const std::string& text, bool inMemoryOnly = false)
{
    return context.CfgWrite(kCfgStdString, name.c_str(), &text, inMemoryOnly);
}

[[nodiscard]] inline MgErr WriteSetting(JQContext& context, const std::string& name, OrNull<LStrHandle> text, bool inMemoryOnly = false)
{
    return context.CfgWrite(kCfgLStr, name.c_str(), text, inMemoryOnly);
}

[[nodiscard]] inline MgErr WriteSetting(JQContext& context, const std::string& name, bool on, bool inMemoryOnly = false)
{
    const int32_t value = on;
    return context.CfgWrite(kCfgBool, name.c_str(), &value, inMemoryOnly);
}

// Any other address, which would else go as a Boolean.
MgErr WriteSetting(JQContext& context, const std::string& name, const void* value, bool inMemoryOnly = false) = delete;
