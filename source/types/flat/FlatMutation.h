// Flat type descriptors of old versions, whose records were laid out differently.
#pragma once
#include "types/flat/FlatWalk.h"
#include <vector>

constexpr uint32_t kFirstUnmutatedVersion = 0x08002126;
// The last versions in which a string, and a tag, said less.
constexpr uint32_t kLastStringWithoutSize = 0x04502004;
constexpr uint32_t kLastTagWithoutKind = 0x06006011;

// Appends the record in the layout of that version to an empty block. kArgErr: a damaged record, one that would become
// too long, or one that is not of its version.
[[nodiscard]] MgErr TypeMutationCoreBefore80(const FlatTD& old, uint32_t version, std::vector<uint8_t>* converted);  // converted: empty

// Clears the unused byte behind a record's label; others' labels stay. True when it had another value.
bool SetPadBytesToNULL(uint8_t* record, uint32_t size, uint32_t version);
