// Texts that the application may replace. It is asked when the service starts.
#pragma once
#include "core/ServiceRegistry.h"
#include "text/strings/CPStr.h"

class ApplicationStrings : public BasicService {
public:
    ApplicationStrings(const char* nameToKeep, int32_t firstSelector, int32_t count);  // selectors: those that GetApplicationString of gMGApp knows
    MgErr Init() override;
    MgErr Uninit() override;
    ConstPStr Text(int32_t index) const;  // null: the application has none. An index beyond the last means that one

private:
    int32_t m_firstSelector;
    int32_t m_count;
    CPStrHandle m_strings = nullptr;
};
