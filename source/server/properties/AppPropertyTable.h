// The tables of the properties of applications.
//
// A new row stands in the table of its subject, at the place of its number. Numbers below 10000 that have no row aren't free: clients know
// them from systems in which programs are written, and are refused here.
#pragma once
#include "server/members/Member.h"
#include "server/ThisApp.h"

using AppProperty = Property<ThisApp&>;

std::span<const AppProperty> AppInfoProperties();
std::span<const AppProperty> AppSettingProperties();
std::span<const AppProperty> AppNetworkProperties();
