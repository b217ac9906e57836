// The tables of the properties of applications.
//
// Add a new row to the table of its subject, sorted by number. Numbers below 10000 without a row
// aren't free: they belong to systems in which programs are written. Clients know them, and are
// refused here.
#pragma once
#include "server/members/Member.h"
#include "server/ThisApp.h"

using AppProperty = Property<ThisApp&>;

std::span<const AppProperty> AppInfoProperties();
std::span<const AppProperty> AppSettingProperties();
std::span<const AppProperty> AppNetworkProperties();
