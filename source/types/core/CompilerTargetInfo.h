// What numeric types need to know about a target to choose their format for a value.
#pragma once
#include <cstdint>

class ICompilerTargetInfo {
public:
    virtual int32_t GetMaxWordLength() const = 0;  // in bits

protected:
    ~ICompilerTargetInfo() = default;
};

class TDContextDescription final : public ICompilerTargetInfo {
public:
    explicit TDContextDescription(int32_t maxWordBits) : m_maxWordLength(maxWordBits) {}
    int32_t GetMaxWordLength() const override { return m_maxWordLength; }

private:
    int32_t m_maxWordLength;
};
