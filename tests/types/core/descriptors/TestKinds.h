// A small kind of type with properties that tests can choose.
#pragma once
#include "types/core/descriptors/TDR.h"

// A type with the given type code and size.
class TestLeaf : public TDImp {
public:
    explicit TestLeaf(int32_t code, int32_t size = 4) : m_code(code), m_size(size) {}
    TDTypeCode GetTypeCode() const override { return TDTypeCode(m_code); }
    TDImpPtr NewInstance() const override { return new TestLeaf(m_code, m_size); }
    int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return m_size; }
    bool IsFunction() const override { return m_code == kTCFunction; }
    bool IsBool() const override { return m_code == kTCBoolean; }
    bool IsBoolU16() const override { return m_code == kTCBooleanU16; }
    const JQContext* GetContext() const override { return m_context; }
    void SetContext(const JQContext* context) override { m_context = context; }
    bool HoldsContext() const override { return m_context; }

private:
    int32_t m_code;
    int32_t m_size;
    const JQContext* m_context = nullptr;
};

inline TDImpPtr CheckedIn(const TDImpPtr& td) { return td->CheckIn(); }
