// The external library "nbfifo.dll", which buffers the data of real-time FIFOs. FIFOs can only be created once it is loaded.
#pragma once
#include "core/times/Clock.h"
#include "core/MgErr.h"

constexpr MgErr kNoFifoLibraryErr = -2209;

struct FifoLibrary {
    using Fifo = struct CNBFIFO*;
    using Instance = struct CNBFIFOInstance*;  // one for each refnum

    Fifo (*create)(uint32_t depth, uint32_t slotBytes, uint32_t option1, uint32_t option2);
    Instance (*createInstance)(Fifo);
    void (*destroyInstance)(Instance);
    void (*destroyHintInstance)(Instance);  // call before destroyInstance: ends all waits for the instance
    void (*destroy)(Fifo);
    void (*resetCallback)(void*);
    void (*unreserveCallback)(void*);
    MgErr (*readWithTimestamp)(Instance, void* buffer, int32_t* bytes, int32_t timeout, int32_t* status, uint32_t*, void*, ATime128*);
    MgErr (*writeWithTimestamp)(Instance, const void* data, int32_t bytes, int32_t timeout, int32_t* status, uint32_t*, void*, ATime128*);
    MgErr (*read)(Instance, void* buffer, int32_t* bytes, int32_t timeout, int32_t* status, uint32_t*, void*);
    // Null if the library lacks this function.
    Fifo (*createWithName)(uint32_t depth, uint32_t slotBytes, uint32_t option1, uint32_t option2, const char* name);
};

extern FifoLibrary gFifoLibrary;
extern MgErr gDefaultCreateFailErr;  // returned if the library can't create a FIFO

[[nodiscard]] MgErr LoadFifoLibrary();  // may be called again after an error
