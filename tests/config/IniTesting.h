// Makes INI files from texts for tests, and shows them as text.
#pragma once
#include "config/IniFile.h"
#include <gtest/gtest.h>

// The flags with which the preference file is read and written.
constexpr uint32_t kPrefRead = kIniReadLoose | kIniReadComments;
constexpr uint32_t kPrefWrite = kIniWriteComments;

inline IniFileHolder Parsed(std::string text, uint32_t readFlags = kPrefRead, bool isSorted = false)
{
    IniFileHolder ini(IniNew(isSorted));
    IniSetReadFlags(ini.get(), IniReadFlags(readFlags));
    IniSetWriteOptions(ini.get(), -1, 0, IniWriteFlags(kPrefWrite));
    EXPECT_EQ(IniParse(ini.get(), std::move(text)), kIniOk);
    return ini;
}

// Shows sections and keys as "[Net]port=80|name=x[Other]", whatever the flags are.
inline std::string Shown(IniFile* ini)
{
    std::string shown;
    std::string_view section, key, value;
    for (int32_t i = 1; IniGetSectionAt(ini, i, &section); i++) {
        shown.append("[").append(section).append("]");
        for (int32_t k = 1; IniGetKeyAt(ini, section, k, &key) && IniGetValueAt(ini, section, k, &value); k++)
            shown.append(k > 1 ? "|" : "").append(key).append("=").append(value);
    }
    return shown;
}

// Returns the text that would be written, with "/" for each line end.
inline std::string Written(const IniFile* ini)
{
    std::string text;
    EXPECT_EQ(IniWriteBody(ini, &text), kIniOk);
    for (size_t at; (at = text.find("\r\n")) != text.npos;)
        text.replace(at, 2, "/");
    return text;
}
