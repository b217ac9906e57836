// What stopped the loading of a unit: the system's error, and the loader's own reason.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"
#include <string>

enum LoadErrorCode : int32_t {
    kLoadNoError = 0,
    kLoadNoCode = 1,             // nothing compiled, and the unit can't do without
    kLoadNoUnit = 8,             // its header, kind, versions or date
    kLoadTooNew = 9,
    kLoadTooOld = 10,
    kLoadNoConnectorPane = 12,
    kLoadBadTypeMap = 14,        // or the defaults of its data
    kLoadNoDataSpace = 15,
    kLoadBadDataLinks = 16,
    kLoadBadLinks = 17,
    kLoadOtherPlatform = 22,
    kLoadFailed = 23,            // anything else, mostly memory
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
    kLoadHeaderOnly = 58,        // the file has compiled code without its unit
};

struct LoadError {
    MgErr system = kNoErr;
    LoadErrorCode load = kLoadNoError;

    static const LoadError kSuccess;
    bool Failed() const { return system || load; }
    bool operator==(const LoadError&) const = default;

    // An error of the system without a reason is reported; a reason without an error gets the one it stands for.
    void Normalize();
};
inline constexpr LoadError LoadError::kSuccess{};

LoadError LoadFailure(MgErr system, LoadErrorCode load);  // normalized
std::string LoadErrorText(LoadError error);            // for people: "its code is damaged"
OUTSIDE_API void LoadErrorForAttributeAccess(LoadError* error);
