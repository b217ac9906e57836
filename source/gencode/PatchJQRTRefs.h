// Inserts addresses that only this engine knows into loaded program code, and removes them again.
#pragma once
#include "gencode/GencodeCallbacksRegistry.h"
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"
#include <span>

// The address list of compiled code. Each item has a CodeRelocation in its top four bits. The list ends with
// a zero word.
using CodeAddressList = std::span<int32_t>;

// Indices of category 2 don't refer to routines. They mark special records in a reference list.
constexpr RTIdx kPairedHalvesRecord = 0x00020000;
constexpr RTIdx kSelfRelativeRecord = 0x00020006;
constexpr RTIdx kAddressListRecord = 0x00020007;

// The top four bits of an item of an address list.
enum CodeRelocation : uint32_t {
    kRelocHighAdjusted = 3,  // upper half of an address, adjusted because the lower half is signed
    kRelocLow = 4,
    kRelocBranch14 = 5,      // conditional branch
    kRelocWord = 15,
};

// Patches code to run at the address base. With a null base, removes the patches. Rewrites refs in place.
// refs ends with a zero word; the span may be longer, and nothing beyond it is read. Returns 0, or 1 if a
// record failed: the code must not be run then. No thread may run the code during the call.
[[nodiscard]] int32_t PatchJQRTRefs(CodeAddressList refs, uint8_t* code, int32_t codeSize, OrNull<uint8_t*> base);

// Returns the code generator's interface. It is null, because this engine only runs code.
class CompilerInterface;
CPP_API CompilerInterface* GetCompilerInterface();
