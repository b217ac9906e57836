// The functions of IVI drivers. A driver is a library of its own, whose functions carry its prefix; or sessions are reached
// through the library that all drivers are made with, whose functions for values the program names.
#pragma once
#include "external/ExtCode.h"
#include "instruments/ivi/IVIReferences.h"
#include <string>

// One attribute of a session. The channel may be "".
struct IVIPlace {
    uint32_t session;
    const char* channel;
    uint32_t attribute;
};

// Below 0: errors, above: warnings. An answer of the engine's own has no explanation by the driver.
struct IVIStatus {
    int32_t code = kNoErr;
    bool isOfDriver = false;
};

// Any thread may call; nobody holds a lock meanwhile. Values are those of programs: a Boolean is a byte.
class IVIDriver {
public:
    IVIDriver(const IVIDriver&) = delete;
    virtual ~IVIDriver();  // unloads it

    virtual IVIStatus Get(const IVIPlace& place, IVITypeCode typeCode, void* value) const = 0;  // no text
    virtual IVIStatus Set(const IVIPlace& place, IVITypeCode typeCode, const void* value) const = 0;
    virtual IVIStatus SetText(const IVIPlace& place, const char* value) const = 0;
    virtual IVIStatus Reset(const IVIPlace& place) const = 0;
    IVIStatus GetText(const IVIPlace& place, LStrHandle* value) const;  // an empty text gives null, as an error does

    // The session of the instrument's own driver behind that of a class. kVisaInvalidObject: it can't tell
    virtual int32_t GetSpecificSession(uint32_t session, uint32_t* specific) const;
    virtual std::string Explain(uint32_t session, int32_t status) const { return {}; }  // for the source text of an error; may be empty

protected:
    explicit IVIDriver(ExtLib_t* libraryGivenAway) : m_library(libraryGivenAway) {}
    // Without room: the size that the text needs, with its end.
    virtual IVIStatus ReadText(const IVIPlace& place, int32_t size, OrNull<char*> text) const = 0;

private:
    ExtLib_t* const m_library;
};

// names: texts that end with a 0 byte: the prefix, the library, and for "ivi.dll" its functions that get and set values.
// kArgErr: too long. kResourceNotFoundErr: it lacks functions that are needed. Or the loader's error.
[[nodiscard]] MgErr LoadIVIDriver(const char* names, IVIDriverPtr* driver);
// A session with its driver, which is loaded if need be. kVisaInvalidObject: the refnum has no sessions.
int32_t IVIGetEntry(const RefObject* refnum, IVISessionIndex index, const char* names, IVISesnRecord::Entry* entry);
