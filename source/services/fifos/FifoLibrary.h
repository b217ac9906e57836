// The outside library that buffers what goes through real-time FIFOs: "nbfifo.dll". Until it has been loaded, no FIFO can be made.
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
    void (*destroyHintInstance)(Instance);  // it will soon be destroyed: nobody may wait for it any more
    void (*destroy)(Fifo);
    void (*resetCallback)(void*);
    void (*unreserveCallback)(void*);
    MgErr (*readWithTimestamp)(Instance, void* buffer, int32_t* bytes, int32_t timeout, int32_t* status, uint32_t*, void*, ATime128*);
    MgErr (*writeWithTimestamp)(Instance, const void* data, int32_t bytes, int32_t timeout, int32_t* status, uint32_t*, void*, ATime128*);
    MgErr (*read)(Instance, void* buffer, int32_t* bytes, int32_t timeout, int32_t* status, uint32_t*, void*);
    Fifo (*createWithName)(uint32_t depth, uint32_t slotBytes, uint32_t option1, uint32_t option2, const char* name);  // null: it has none
};

extern FifoLibrary gFifoLibrary;
extern MgErr gDefaultCreateFailErr;  // where it gives no FIFO

[[nodiscard]] MgErr LoadFifoLibrary();  // again after an error
