// Loads the module that reads and writes streaming data files. It is loaded for the first call that needs it, and unloaded
// when no file is open any more. Hold gVntMutex for everything here; each call of a program holds it from start to end.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include "services/vantrel/Routines.h"

// Programs rely on these numbers.
enum VantrelErr : MgErr {
    kVntFailedErr = -2500,          // an unknown exception, or the file is asynchronous
    kVntBadRefnumErr = -2501,
    kVntNoObjectErr = -2507,        // no such group or channel
    kVntFormatErr = -2510,
    kVntTooLargeErr = -2511,        // too large for a program's data
    kVntPropertyTypeErr = -2513,    // properties can't have this type
    kVntChannelTypeErr = -2514,     // channels can't have this type
    kVntDimensionsErr = -2518,
    kVntNoLibraryErr = -2519,       // missing, or incomplete
    kVntOtherTypeErr = -2525,       // the channel's values can't be converted to the type that the program wants
    kVntReadOnlyErr = -2526,
    kVntUnloadErr = -2531,
    kVntNothingErr = -2532,         // the file has nothing of this name
    kVntNotInterleavedErr = -2533,  // a warning: the data were written, but channel after channel
    kVntNotAsyncErr = -2545,
    kVntAsyncErr = -68003,
    kVntAdvancedErr = -68004,
};

// The exception that the module throws. The module creates it by the names of this type and its virtual table, which the
// engine exports.
class vntException {
public:
    explicit vntException(MgErr err) : m_err(err) {}
    virtual ~vntException();
    MgErr err() const { return m_err; }

private:
    MgErr m_err;
};
static_assert(sizeof(void*) != 4 || sizeof(vntException) == 8);

struct VantrelRoutines {
#define VANTREL_PLACE(name, arguments) int32_t(*name) arguments;
#define VANTREL_UNUSED(name) void* name;
    VANTREL_ROUTINES(VANTREL_PLACE, VANTREL_UNUSED)
#undef VANTREL_PLACE
#undef VANTREL_UNUSED
};

extern ThMutex gVntMutex;
extern VantrelRoutines gVantrel;  // all null while the module isn't loaded

bool VantrelLibraryIsLoaded();
void LoadVantrelLibrary();                          // throws kVntNoLibraryErr; the next call tries again
[[nodiscard]] MgErr UnloadVantrelLibraryIfIdle();  // returns kVntUnloadErr, or the error that the module throws

// Holds a text or table that the module has allocated, and frees it.
template <class T> class VntMemHolder {
public:
    VntMemHolder() = default;
    ~VntMemHolder();
    VntMemHolder(const VntMemHolder&) = delete;
    VntMemHolder& operator=(const VntMemHolder&) = delete;
    T* Get() const { return m_memory; }
    T** Slot() { return &m_memory; }

private:
    T* m_memory = nullptr;
};
using VntText = VntMemHolder<char>;

void FreeVantrelMemory(OrNull<void*> memory) noexcept;
template <class T> VntMemHolder<T>::~VntMemHolder() { FreeVantrelMemory(m_memory); }
