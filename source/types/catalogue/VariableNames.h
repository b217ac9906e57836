// What the refnums of shared variables and network streams are called; programs store these names.
#pragma once

constexpr char kVariableTypeName[] = "Variable", kDataExchangeTypeName[] = "DataExchange";

constexpr char kVariableClassName[] = "Variable", kIOVariableClassName[] = "IOVariable", kWSQVariableClassName[] = "WSQVariable",
               kVariableObjectClassName[] = "VariableObject", kNetworkStreamClassName[] = "NetworkStream";
