// The module that reads and writes streaming data files. It is loaded for the first call that needs it, and leaves memory when
// no file is open any more. Everything here is called under gVntMutex, which a call of a program holds from its start to its end.
#pragma once
#include "core/Types.h"
#include "core/threads/ThMutex.h"
#include "services/vantrel/Routines.h"

// Programs know these by number.
enum VantrelErr : MgErr {
    kVntFailedErr = -2500,          // an exception that nobody knows, or the file is asynchronous
    kVntBadRefnumErr = -2501,
    kVntNoObjectErr = -2507,        // no such group or channel
    kVntFormatErr = -2510,
    kVntTooLargeErr = -2511,        // for the data of a program
    kVntPropertyTypeErr = -2513,    // no property can be of that type
    kVntChannelTypeErr = -2514,     // no channel can be of that type
    kVntDimensionsErr = -2518,
    kVntNoLibraryErr = -2519,       // missing, or incomplete
    kVntOtherTypeErr = -2525,       // a channel's values don't become those that the program wants
    kVntReadOnlyErr = -2526,
    kVntUnloadErr = -2531,
    kVntNothingErr = -2532,         // nothing in the file is so called
    kVntNotInterleavedErr = -2533,  // the data were written, one channel after the other
    kVntNotAsyncErr = -2545,
    kVntAsyncErr = -68003,
    kVntAdvancedErr = -68004,
};

// What the module throws, too: it makes one from the names of the type and its table, which the engine exports.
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
extern VantrelRoutines gVantrel;  // null unless the module is loaded

bool VantrelLibraryIsLoaded();
void LoadVantrelLibrary();                          // throws kVntNoLibraryErr; the next call tries again
[[nodiscard]] MgErr UnloadVantrelLibraryIfIdle();  // kVntUnloadErr, or what the module throws

// A text or table of the module's.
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
