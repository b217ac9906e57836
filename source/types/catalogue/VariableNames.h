// The type and class names of refnums for shared variables and network streams. Programs store these names, so they
// never change.
#pragma once

constexpr char kVariableTypeName[] = "Variable", kDataExchangeTypeName[] = "DataExchange";

constexpr char kVariableClassName[] = "Variable", kIOVariableClassName[] = "IOVariable", kWSQVariableClassName[] = "WSQVariable",
               kVariableObjectClassName[] = "VariableObject", kNetworkStreamClassName[] = "NetworkStream";
