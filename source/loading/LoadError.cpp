/*
 * Builds the errors of a failed load, each a pair of a system error and the loader's reason, and
 * puts them into words. LoadFailure passes the pair through Normalize, so a caller may give just
 * one part and still get a complete error. LoadErrorText turns the pair into a phrase that ends
 * with both numbers.
 */
#include "loading/LoadError.h"
#include "core/DebugStream.h"

// Gives the system's code for a failed load that has no system error of its own.

static MgErr SystemErrorFor(LoadErrorCode load)
{
    switch (load) {
    case kLoadTooOld: return kOlderVersionErr;
    case kLoadTooNew: return kNewerVersionErr;
    case kLoadContextEnds: return kContextEndsErr;
    case kLoadFailed: return kMemErr;
    default: return kUnitCannotLoadErr;
    }
}

void LoadError::Normalize()
{
    // An error with both parts, or with neither, stays as it is, so a second call changes nothing.
    // For example, LoadFailure(kNoErr, kLoadTooNew) comes out with kNewerVersionErr.
    if (system && !load) {
        DBG_REPORT(kDWarn, "error set (" << system << ") but no load error code");
        load = kLoadFailed;
    } else if (!system && load) {
        system = SystemErrorFor(load);
    }
}

LoadError LoadFailure(MgErr system, LoadErrorCode load)
{
    LoadError error{system, load};
    error.Normalize();
    return error;
}

void LoadErrorForAttributeAccess(LoadError* error) { *error = LoadFailure(kNotSupportedErr, kLoadAttributeAccess); }

std::string LoadErrorText(LoadError error)
{
    struct Reason {
        LoadErrorCode load;
        const char* text;
    };
    static constexpr Reason kReasons[] = {
        {kLoadNoUnit, "this is no program unit"},
        {kLoadTooNew, "a newer version saved it"},
        {kLoadTooOld, "an older version saved it"},
        {kLoadNoCode, "it has no compiled code, or damaged code"},
        {kLoadOtherPlatform, "it was compiled for another processor"},
        {kLoadOtherProcessor, "it was compiled for another processor"},
        {kLoadHeaderOnly, "the file holds only compiled code, without its unit"},
        {kLoadNoConnectorPane, "its connector pane is missing or damaged"},
        {kLoadBadTypeMap, "the description of its data is missing or damaged"},
        {kLoadNoDataSpace, "its data are damaged"},
        {kLoadBadDataLinks, "the list of what its code uses is damaged"},
        {kLoadBadLinks, "the list of what it calls is damaged, or such a unit is loaded already"},
        {kLoadCannotUncompress, "the file is damaged"},
    };
    // Lack of memory outranks the reason, which the loop then ignores. A reason without an entry
    // in the table, such as kLoadBadFriends, keeps the general text.
    std::string text = error.system == kMemErr ? "there is not enough memory" : "it cannot be loaded";
    for (const Reason& reason : kReasons)
        if (reason.load == error.load && error.system != kMemErr)
            text = reason.text;
    return text + " (error " + std::to_string(error.system) + "." + std::to_string(error.load) + ")";
}
