/*
 * Gets executable memory through AllocateOrUseReserve, with CodeMemoryNew as the allocator.
 */
#include "core/memory/CodeMemory.h"
#include "core/memory/AllocTracker.h"
#include "platform/Processor.h"

void* NewCodeMemory(uint32_t size)
{
    return AllocateOrUseReserve(size, [=] { return CodeMemoryNew(size); });
}
