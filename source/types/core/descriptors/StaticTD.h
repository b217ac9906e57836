// Descriptors that are built on first use and kept until the type manager stops.
#pragma once
#include "core/threads/Atomic.h"
#include "types/core/descriptors/TDR.h"
#include <cstddef>
#include <new>
#include <type_traits>

// The holder has no destructor: late in the shut-down a descriptor can no longer be destroyed, and a static object
// with a destructor would need a guard that each call has to check.
struct StaticTDHolder {
    const TDR& Get() const { return *std::launder(reinterpret_cast<const TDR*>(place)); }  // call only once `filled` is true

    alignas(TDR) std::byte place[sizeof(TDR)] = {};
    StaticTDHolder* next = nullptr;
    std::atomic<bool> filled{false};
};
static_assert(std::is_trivially_destructible_v<StaticTDHolder>);

// Fills the holder, unless another thread has already done so, and returns its descriptor. A null descriptor, which
// means that memory was short, isn't kept: the next call tries again.
const TDR& RegisterStaticTD(StaticTDHolder* holderToKeep, const TDImpPtr& tdOrNone);

// Use in accessors. `build` must return a checked-in descriptor and may run on several threads at once:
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

// Called when the type manager starts and stops. After the stop all holders are empty.
[[nodiscard]] MgErr InitStaticTDRegistry();
void UninitStaticTDRegistry();
void ReleaseStaticTDs();

const TDR& GNullTD();  // the null reference
