// One line for each property of applications that this engine has. A line without a reader or a writer answers as
// AppProperties.cpp lists it.
#pragma once
#include "server/properties/ValueCell.h"
#include "server/ThisApp.h"
#include <span>

struct AppProperty {
    uint32_t id;
    void (*read)(ThisApp& app, ValueCell value);
    void (*write)(ThisApp& app, ValueCell value) = nullptr;  // these throw JQExcept with the error
};

// Each by its ids.
std::span<const AppProperty> AppInfoProperties();
std::span<const AppProperty> AppSettingProperties();
std::span<const AppProperty> AppNetworkProperties();

constexpr uint32_t kWebServerStatusProperty = 46;
// kDoneLaterErr: the answer comes through *async. kArgErr: nobody would get it.
MgErr SetWebServerStatus(ThisApp& app, bool on, JQObjParamRec* entry, PropAsyncRefBase** async);
