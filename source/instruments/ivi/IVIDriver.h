// The functions of IVI drivers. Either a driver is a library of its own, whose functions begin with its prefix. Or its sessions are
// accessed through the library on which all drivers are based; the program then names that library's functions for reading and writing
// values.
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

// The code is below 0 for errors, and above 0 for warnings. Only codes of the driver can be explained by it.
struct IVIStatus {
    int32_t code = kNoErr;
    bool isOfDriver = false;
};

// Any thread may call a driver; hold no lock meanwhile. Values have the types that programs use: a Boolean is a byte.
class IVIDriver {
public:
    IVIDriver(const IVIDriver&) = delete;
    virtual ~IVIDriver();  // unloads the library

    virtual IVIStatus Get(const IVIPlace& place, IVITypeCode typeCode, void* value) const = 0;  // for all types but texts
    virtual IVIStatus Set(const IVIPlace& place, IVITypeCode typeCode, const void* value) const = 0;
    virtual IVIStatus SetText(const IVIPlace& place, const char* value) const = 0;
    virtual IVIStatus Reset(const IVIPlace& place) const = 0;
    IVIStatus GetText(const IVIPlace& place, LStrHandle* value) const;  // *value becomes null for an empty text, or after an error

    // For a session of a class driver: gives the session of the instrument's own driver. Returns kVisaInvalidObject if the driver can't
    // tell.
    virtual int32_t GetSpecificSession(uint32_t session, uint32_t* specific) const;
    // Returns the driver's text for a status, for the source text of an error; may be empty.
    virtual std::string Explain(uint32_t session, int32_t status) const { return {}; }

protected:
    explicit IVIDriver(ExtLib_t* libraryGivenAway) : m_library(libraryGivenAway) {}
    // Without `text`, returns the size that the text needs, including its final 0.
    virtual IVIStatus ReadText(const IVIPlace& place, int32_t size, OrNull<char*> text) const = 0;

private:
    ExtLib_t* const m_library;
};

// `names` holds texts that each end with a 0 byte: the driver's prefix, its library, and for "ivi.dll" also the functions that get and
// set values. Returns kArgErr if a text is too long, kResourceNotFoundErr if the library lacks a necessary function, or the loader's
// error.
[[nodiscard]] MgErr LoadIVIDriver(const char* names, IVIDriverPtr* driver);
// Gives a session and its driver, which is loaded if necessary. Returns kVisaInvalidObject if the refnum has no IVI sessions.
int32_t IVIGetEntry(const RefObject* refnum, IVISessionIndex index, const char* names, IVISesnRecord::Entry* entry);
