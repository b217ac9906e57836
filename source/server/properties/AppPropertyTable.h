// The tables of the properties of applications.
#pragma once
#include "server/members/Member.h"
#include "server/ThisApp.h"

using AppProperty = Property<ThisApp&>;

std::span<const AppProperty> AppInfoProperties();
std::span<const AppProperty> AppSettingProperties();
std::span<const AppProperty> AppNetworkProperties();
