// Converts flat type descriptors of old versions, whose records had another layout.
#pragma once
#include "types/flat/FlatWalk.h"
#include <vector>

constexpr uint32_t kFirstUnmutatedVersion = 0x08002126;
// The last versions in which strings had no size, and tags no kind.
constexpr uint32_t kLastStringWithoutSize = 0x04502004;
constexpr uint32_t kLastTagWithoutKind = 0x06006011;

// Converts the record to the present layout and appends it to `converted`, which must be empty. Returns kArgErr if
// the record is damaged, doesn't match its version or would become too long.
[[nodiscard]] MgErr TypeMutationCoreBefore80(const FlatTD& old, uint32_t version, std::vector<uint8_t>* converted);

// Clears the unused byte after the record's own label, but not those after the labels of records inside. Returns true
// if the byte was not 0.
bool SetPadBytesToNULL(uint8_t* record, uint32_t size, uint32_t version);
