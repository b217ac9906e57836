// What numeric kinds need to know of a target when they derive their own layout from a value.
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
