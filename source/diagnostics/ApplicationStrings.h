// Texts that the application may replace. The service asks the application for them when it starts.
#pragma once
#include "core/ServiceRegistry.h"
#include "text/strings/CPStr.h"

class ApplicationStrings : public BasicService {
public:
    // The selectors are those of GetApplicationString in gMGApp.
    ApplicationStrings(const char* nameToKeep, int32_t firstSelector, int32_t count);
    MgErr Init() override;
    MgErr Uninit() override;
    // Returns null if the application has no texts. An index beyond the last text gives the last one.
    ConstPStr Text(int32_t index) const;

private:
    int32_t m_firstSelector;
    int32_t m_count;
    CPStrHandle m_strings = nullptr;
};
