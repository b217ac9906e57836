// Why a unit couldn't be loaded: an error of the system, and the loader's own reason.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"
#include <string>

enum LoadErrorCode : int32_t {
    kLoadNoError = 0,
    kLoadNoCode = 1,             // no compiled code, which this unit needs
    kLoadNoUnit = 8,             // a damaged header, or a wrong kind, version or date
    kLoadTooNew = 9,
    kLoadTooOld = 10,
    kLoadNoConnectorPane = 12,
    kLoadBadTypeMap = 14,        // or bad default values for the unit's data
    kLoadNoDataSpace = 15,
    kLoadBadDataLinks = 16,
    kLoadBadLinks = 17,
    kLoadOtherPlatform = 22,
    kLoadFailed = 23,            // anything else, mostly a lack of memory
    kLoadNobodyAsks = 26,
    kLoadCannotUncompress = 38,
    kLoadBadTaggedData = 40,
    kLoadContextEnds = 42,
    kLoadBadCloneNames = 46,
    kLoadAttributeAccess = 48,
    kLoadBadSignature = 49,
    kLoadBadKindData = 51,
    kLoadBadFriends = 53,
    kLoadOldLibraryMember = 54,
    kLoadNoPackedLibrary = 55,
    kLoadNotInPackedLibrary = 56,
    kLoadOtherProcessor = 57,
    kLoadHeaderOnly = 58,        // the file holds compiled code, but not the unit
};

struct LoadError {
    MgErr system = kNoErr;
    LoadErrorCode load = kLoadNoError;

    static const LoadError kSuccess;
    bool Failed() const { return system || load; }
    bool operator==(const LoadError&) const = default;

    // Completes an error that has only one of the two parts: a missing system error follows from the reason; a missing
    // reason is reported.
    void Normalize();
};
inline constexpr LoadError LoadError::kSuccess{};

LoadError LoadFailure(MgErr system, LoadErrorCode load);  // normalized
std::string LoadErrorText(LoadError error);            // text for people, such as "its code is damaged"
CPP_API void LoadErrorForAttributeAccess(LoadError* error);
