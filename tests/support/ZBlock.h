// Makes compressed blocks in the form that program files have.
#pragma once
#include "core/ByteOrder.h"
#include <string>
#include <string_view>
#include <zlib.h>

inline std::string ZBlock(std::string_view plain)
{
    uLongf size = compressBound(plain.size());
    std::string block(4 + size, '\0');
    compress(reinterpret_cast<Bytef*>(&block[4]), &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size());
    block.resize(4 + size);
    WriteBE32(&block[0], plain.size());
    return block;
}
