#include "external/OutsideCode.h"
#include "core/JQExcept.h"
#include "external/CodeResource.h"
#include "platform/Processor.h"
#include <algorithm>
#include <map>
#include <span>

extern "C" {
void EnterNode();  // program code calls this with the wanted routine in r11
int32_t CallNode(const void* routine, const uint32_t* registers, const uint32_t* callersFrame);
}

// Calls the routine with all words that the caller can have passed, since their number isn't known. Those
// that aren't in registers are at the beginning of the caller's frame.
int32_t CallNode(const void* routine, const uint32_t* registers, const uint32_t* callersFrame)
{
    constexpr uint32_t kMost = 1000;
    const uint32_t* const more = callersFrame + 2;
    const uint32_t* const end = reinterpret_cast<const uint32_t*>(*callersFrame);
    const uint32_t count = end > more ? std::min(uint32_t(end - more), kMost) : 0;
    return CallOutside([=] { return CallByWords(routine, registers, more, count); });
}

namespace {

struct GuardedRoutine {
    void* routine;
    void* entrance;  // code that replaces the routine in the table
    int32_t users;
};
std::map<void**, GuardedRoutine> gGuarded;  // by their places in the nodes' tables

void* NewEntrance(const void* routine)
{
    const uint32_t target = uint32_t(uintptr_t(routine)), guard = uint32_t(uintptr_t(EnterNode));
    const uint32_t code[] = {0x3D600000 | target >> 16, 0x616B0000 | (target & 0xFFFF),  // r11 = target
                             0x3D800000 | guard >> 16,  0x618C0000 | (guard & 0xFFFF),   // r12 = guard
                             0x7D8903A6, 0x4E800420};                                    // jump to r12
    void* const entrance = CodeMemoryNew(sizeof code);
    if (!entrance)
        throw std::bad_alloc();
    std::ranges::copy(code, static_cast<uint32_t*>(entrance));
    FlushCodeRange(entrance, sizeof code);
    return entrance;
}

void Guard(void** place)
{
    GuardedRoutine& guarded = gGuarded[place];
    if (!guarded.entrance)
        guarded = {*place, NewEntrance(*place), 0};
    guarded.users++;
    *place = guarded.entrance;  // also if the module was asked for the routine again
}

void Unguard(void** place)
{
    const auto found = gGuarded.find(place);
    if (found == gGuarded.end() || --found->second.users > 0)
        return;
    if (found->second.entrance) {
        *place = found->second.routine;
        CodeMemoryDispose(found->second.entrance);
    }
    gGuarded.erase(found);
}

std::span<void*> RoutinesOf(EXT_CODE_HEADER* node)
{
    constexpr int32_t kFirstWithTable = 4;
    constexpr size_t kRoutines = 8;
    return node->version < kFirstWithTable ? std::span(&node->entry, 1) : std::span(static_cast<void**>(node->entry), kRoutines);
}

}  // namespace

MgErr GuardNode(EXT_CODE_HEADER* node)
{
    const std::span<void*> routines = RoutinesOf(node);
    if (!MakeWritable(routines.data(), routines.size_bytes()))
        return kMemErr;
    size_t done = 0;
    const MgErr err = CodeOf([&] {
        for (; done < routines.size(); done++)
            if (routines[done])
                Guard(&routines[done]);
    });
    if (err)
        for (size_t i = 0; i <= done; i++)
            Unguard(&routines[i]);
    return err;
}

void UnguardNode(EXT_CODE_HEADER* node)
{
    if (!node->entry)
        return;
    for (void*& routine : RoutinesOf(node))
        Unguard(&routine);
}
