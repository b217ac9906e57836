// Descriptors that are built on first use and kept until the type manager stops.
#pragma once
#include "core/threads/Atomic.h"
#include "types/core/descriptors/TDR.h"
#include <cstddef>
#include <new>
#include <type_traits>

// Nothing is destroyed with it: late in the shut-down nobody could destroy a descriptor any more, and a static one would have a
// guard that each call has to ask.
struct StaticTDHolder {
    const TDR& Get() const { return *std::launder(reinterpret_cast<const TDR*>(place)); }  // once it is filled

    alignas(TDR) std::byte place[sizeof(TDR)] = {};
    StaticTDHolder* next = nullptr;
    std::atomic<bool> filled{false};
};
static_assert(std::is_trivially_destructible_v<StaticTDHolder>);

// Fills the holder unless another thread was faster, and gives its descriptor. Null, for which memory was short, is not
// kept: the next call tries again.
const TDR& RegisterStaticTD(StaticTDHolder* holderToKeep, const TDImpPtr& tdOrNone);

// For accessors. build gives a checked-in descriptor and may run on several threads at once:
//
//   const TDR& GetBoolTD()
//   {
//       static constinit StaticTDHolder typeContainer;
//       return StaticTD(typeContainer, [] { return TDRBoolean(nullptr); });
//   }
template <class Build> const TDR& StaticTD(StaticTDHolder& holderToKeep, Build build)  // TDR build(), checked in
{
    return LoadFirst(holderToKeep.filled) ? holderToKeep.Get() : RegisterStaticTD(&holderToKeep, build().GetTDImpPtr());
}

// The type manager's start and stop. After the stop all holders are empty.
[[nodiscard]] MgErr InitStaticTDRegistry();
void UninitStaticTDRegistry();
void ReleaseStaticTDs();

const TDR& GNullTD();  // holds nothing
