// A code block in executable memory, patched to run there.
#pragma once
#include "codeblock/CodeBlock.h"
#include "gencode/PatchJQRTRefs.h"
#include "platform/Processor.h"
#include "support/Places.h"

class LoadedCode {
public:
    explicit LoadedCode(const CodeBlock& block)
        : m_block(block), m_code(static_cast<uint8_t*>(CodeMemoryNew(uint32_t(block.code.size()))))
    {
        std::memcpy(m_code, block.code.data(), block.code.size());
    }
    ~LoadedCode() { CodeMemoryDispose(m_code); }
    LoadedCode(const LoadedCode&) = delete;
    LoadedCode& operator=(const LoadedCode&) = delete;

    int32_t Patch() { return PatchJQRTRefs(m_block.refs, m_code, int32_t(m_block.code.size()), m_code); }
    int32_t Unpatch() { return PatchJQRTRefs(m_block.refs, m_code, int32_t(m_block.code.size()), nullptr); }
    void* Routine(const char* name) const { return m_code + m_block.symbols.at(name); }

    // Returns the present code, to be loaded at another place.
    CodeBlock Block() const
    {
        CodeBlock block = m_block;
        block.code.assign(m_code, m_code + block.code.size());
        return block;
    }

private:
    CodeBlock m_block;
    uint8_t* m_code;
};
