// Gives loaded program code the addresses that only this engine knows, and takes them out again.
#pragma once
#include "gencode/GencodeCallbacksRegistry.h"
#include "platform/OrNull.h"
#include "platform/OutsideApi.h"
#include <span>

// The address list of compiled code: items with a CodeRelocation in their top four bits, and a zero word at the end.
using CodeAddressList = std::span<int32_t>;

// Indices of category 2 name no routines: they mark the other records of a reference list.
constexpr RTIdx kPairedHalvesRecord = 0x00020000;
constexpr RTIdx kSelfRelativeRecord = 0x00020006;
constexpr RTIdx kAddressListRecord = 0x00020007;

// The top four bits of an item of an address list.
enum CodeRelocation : uint32_t {
    kRelocHighAdjusted = 3,  // upper half of an address, adjusted for a signed lower half
    kRelocLow = 4,
    kRelocBranch14 = 5,      // conditional branch
    kRelocWord = 15,
};

// Applies every record of the list, which is rewritten in place, to the code. With a base the code is
// patched to run at that address; null takes the patches out. 0, or 1 when a record failed: such code must
// not be run. No thread may run the code meanwhile.
// The list ends with a zero word; the span, which may go on behind it, is what may be read at all.
[[nodiscard]] int32_t PatchJQRTRefs(CodeAddressList refs, uint8_t* code, int32_t codeSize, OrNull<uint8_t*> base);

// The code generator's interface: null, since this engine only runs code.
class CompilerInterface;
OUTSIDE_API CompilerInterface* GetCompilerInterface();
