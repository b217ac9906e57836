/*
 * Makes newly written code visible to instruction fetch, lifts page protection, and tells the
 * engine's linked code from other addresses.
 */
#include "platform/Processor.h"
#include <sys/mman.h>
#include <unistd.h>

static constexpr uint32_t kCacheLine = 32;

void FlushCodeRange(const void* start, uint32_t size)
{
    const uintptr_t first = uintptr_t(start) & ~(kCacheLine - 1), end = uintptr_t(start) + size;
    for (uintptr_t line = first; line < end; line += kCacheLine)
        asm volatile("dcbst 0, %0" : : "r"(line) : "memory");
    // Waits until the data has reached memory; otherwise the refetch after icbi could still read
    // old instructions.
    asm volatile("sync" : : : "memory");
    for (uintptr_t line = first; line < end; line += kCacheLine)
        asm volatile("icbi 0, %0" : : "r"(line) : "memory");
    asm volatile("sync; isync" : : : "memory");
}

bool MakeWritable(void* start, uint32_t size)
{
    // mprotect needs a page-aligned start: with 4096-byte pages, 0x12345 becomes 0x12000, and the
    // length grows by 0x345.
    const uintptr_t pageSize = uintptr_t(sysconf(_SC_PAGESIZE)), first = uintptr_t(start) & ~(pageSize - 1);
    return mprotect(reinterpret_cast<void*>(first), uintptr_t(start) + size - first, PROT_READ | PROT_WRITE | PROT_EXEC) == 0;
}

extern "C" const char __executable_start[], etext[];
bool IsOwnCode(const void* code) { return code >= __executable_start && code < etext; }
