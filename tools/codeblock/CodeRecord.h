// Makes the code record of a unit's file. It consists of the header that the engine reads first, the code,
// its reference list and the end mark.
#pragma once
#include "codeblock/CodeBlock.h"

inline uint32_t PlaceOf(const CodeBlock& code, const char* name)
{
    const auto found = code.symbols.find(name);
    if (found == code.symbols.end())
        throw std::runtime_error(std::string("the code has no ") + name + ": does it include the unit's header?");
    return found->second;
}

inline std::string CodeRecord(const CodeBlock& code)
{
    std::string record(code.code.begin(), code.code.end());
    const auto put = [&](uint32_t place, uint32_t word) {
        for (int i = 0; i < 4; i++)
            record[place + i] = char(word >> (24 - 8 * i));
    };
    const uint32_t refs = record.size();
    record.append(reinterpret_cast<const char*>(code.refs.data()), code.refs.size() * 4);
    const uint32_t end = record.size();
    record += std::string("CODE") + std::string(16, '\0');
    put(end + 16, end);
    put(0, PlaceOf(code, "InitCodePtrs"));
    record.replace(4, 4, "POWE");
    put(8, refs);
    record.replace(20, 4, "code");
    put(28, end);
    return record;
}
