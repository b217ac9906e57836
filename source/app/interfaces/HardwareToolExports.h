// Functions that tools for programmable hardware call by name. Such hardware is programmed on the development
// computer, so here each function ignores its arguments and returns a fixed answer.
#pragma once
#include "core/MgErr.h"

// X(name, answer)
#define HARDWARE_TOOL_EXPORTS(X) \
    X(FpgaCreateToplevelPort, 0) X(FpgaGetToplevelPortData, 0) X(FpgaUpdateToplevelPortData, 0) X(FpgaCreateVirtualRes, 0) \
    X(FpgaGetVirtualResData, 0) X(FpgaUpdateVirtualResData, 0) X(FpgaCreateRes, 0) X(FpgaGetResData, 0) X(FpgaUpdateResData, 0) \
    X(FpgaCreateResPort, 0) X(FpgaGetPortData, 0) X(FpgaUpdateResPortData, 0) X(FpgaAddClockDuringCodeGen, 1) \
    X(FPGAIntfDynamicGetError, 0) X(FPGAIntfDynamicCompareUserData, 0) X(FPGAIntfDynamicWidenUserData, 0) \
    X(FPGAIntfDynamicGetRightClickMenuItems, 0) X(FPGAIntfDynamicHandleRightClickMenuItem, 0) \
    X(FpgaPortStringForPrim, 0) X(FpgaCodeGenTimeMapBadChars, 0) X(FpgaRemapReservedPortNames, 0) X(FpgaEditTimeMapBadChars, 0) \
    X(FpgaCancelCompile, 0) X(FpgaGetCompileStatus, 0) \
    X(FpgaSdkVariantToBinaryString, kNotSupportedErr) X(FpgaSdkVariantToDisplayString, kNotSupportedErr) \
    X(FpgaSdkArrayToArrayOfDisplayStrings, kNotSupportedErr) X(FpgaSdkBinaryStringToVariant, kNotSupportedErr) \
    X(FpgaSdkConvertVariantData, kNotSupportedErr) X(FpgaSdkModGenGetNumberOfTerminal, kNotSupportedErr) \
    X(FpgaSdkModGenGetTerminalType, kNotSupportedErr) X(FpgaSdkModGenGetTerminalName, kNotSupportedErr) \
    X(FpgaSdkModGenGetConstAsVariant, kNotSupportedErr) X(FpgaSdkModGenIsTerminalConnected, kNotSupportedErr) \
    X(FpgaSdkModGenGetTerminalJqConnectorPaneId, kNotSupportedErr) X(FpgaSdkModGenGetTerminalIndexFromConnectorPaneId, kNotSupportedErr)

#define HARDWARE_TOOL_EXPORT(name, answer) extern "C" int32_t name(...);
HARDWARE_TOOL_EXPORTS(HARDWARE_TOOL_EXPORT)
#undef HARDWARE_TOOL_EXPORT
