// A unit's machine code with its reference list, in the form that the engine's patcher takes, and the
// addresses of its routines. The code-block tool writes code blocks; tests and examples load them.
#pragma once
#include <cstdint>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

struct CodeBlock {
    std::vector<uint8_t> code;
    std::vector<int32_t> refs;                // ends with a zero word
    std::map<std::string, uint32_t> symbols;  // offsets of the routines in the code

    void Save(const std::string& file) const
    {
        std::string bytes;
        auto word = [&](uint32_t value) { bytes.append(reinterpret_cast<char*>(&value), 4); };
        word(uint32_t(code.size()));
        word(uint32_t(refs.size()));
        bytes.append(reinterpret_cast<const char*>(code.data()), code.size());
        bytes.append(reinterpret_cast<const char*>(refs.data()), refs.size() * 4);
        for (const auto& [name, offset] : symbols) {
            word(offset);
            bytes += name + '\0';
        }
        if (!std::ofstream(file, std::ios::binary).write(bytes.data(), std::streamsize(bytes.size())).flush())
            throw std::runtime_error("cannot write " + file);
    }

    static CodeBlock Load(const std::string& file)
    {
        std::ifstream in(file, std::ios::binary);
        std::string bytes{std::istreambuf_iterator<char>(in), {}};
        size_t at = 0;
        auto take = [&](void* to, size_t count) {
            if (count > bytes.size() - at)
                throw std::runtime_error("no code block in " + file);
            std::memcpy(to, bytes.data() + at, count);
            at += count;
        };
        uint32_t codeSize, refCount;
        take(&codeSize, 4);
        take(&refCount, 4);
        CodeBlock block;
        block.code.resize(codeSize);
        take(block.code.data(), codeSize);
        block.refs.resize(refCount);
        take(block.refs.data(), refCount * 4);
        while (at < bytes.size()) {
            uint32_t offset;
            take(&offset, 4);
            std::string name = bytes.c_str() + at;
            at += name.size() + 1;
            block.symbols[name] = offset;
        }
        return block;
    }
};
