// An interface string that stores its text in a string handle of its own. References aren't counted; its owner
// determines how long it lives.
#pragma once
#include "text/strings/InterfaceString.h"
#include "text/strings/LString.h"

class CFQLStr final : public IFQStr {
public:
    explicit CFQLStr(OrNull<LStrHandle> text) { (void)SetFromLStr(text); }  // copies the text; empty if memory is short
    ~CFQLStr();
    CFQLStr(const CFQLStr&) = delete;
    CFQLStr& operator=(const CFQLStr&) = delete;

    [[nodiscard]] MgErr SetFromLStr(OrNull<LStrHandle> text) { return SetLStrHandleText(&m_text, LHStrBuf(text), LHStrLen(text)); }

    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
    const char* GetReadPtr() const override { return reinterpret_cast<const char*>(LHStrBuf(m_text)); }  // null for the empty string
    int32_t GetSize() const override { return LHStrLen(m_text); }
    char* GetWritePtr() override { return reinterpret_cast<char*>(LHStrBuf(m_text)); }
    int32_t SetSize(int32_t size, bool shrink) override { return SetLStrHandleSize(&m_text, size); }  // new characters are undefined

private:
    LStrHandle m_text = nullptr;
};
