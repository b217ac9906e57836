// Text that components pass to each other. IFQStr contains bytes, IFQWStr 16-bit characters.
#pragma once
#include "core/IUnknown.h"
#include "platform/OutsideApi.h"
#include <string>
#include <string_view>

template <class Char> class IFQBuffer : public IUnknown {
public:
    virtual const Char* GetReadPtr() const = 0;
    virtual int32_t GetSize() const = 0;
    virtual Char* GetWritePtr() = 0;
    virtual int32_t SetSize(int32_t length, bool unused) = 0;  // returns 0, or another result code of core/IUnknown.h

protected:
    ~IFQBuffer() = default;
};
class IFQStr : public IFQBuffer<char> {
protected:
    ~IFQStr() = default;
};
class IFQWStr : public IFQBuffer<char16_t> {
protected:
    ~IFQWStr() = default;
};

inline constexpr _GUID IID_IFQStr = {0x55DF03E8, 0xAE32, 0x11D3, {0xAD, 0x4D, 0x00, 0x50, 0x04, 0x16, 0x95, 0x9D}};
inline constexpr _GUID IID_IFQWStr = {0x55DF03E9, 0xAE32, 0x11D3, {0xAD, 0x4D, 0x00, 0x50, 0x04, 0x16, 0x95, 0x9D}};

template <class Char> struct CharTraits;
template <> struct CharTraits<char> {
    using Interface = IFQStr;
    static constexpr const _GUID& id = IID_IFQStr;
};
template <> struct CharTraits<char16_t> {
    using Interface = IFQWStr;
    static constexpr const _GUID& id = IID_IFQWStr;
};

// A string with a reference count, which starts at 1 for its creator; the last Release deletes the
// string. Any thread may hold a reference, but the text may only be changed while no other thread
// uses it. A 0 follows the text.
template <class Char, class Traits = CharTraits<Char>> class CFQStrBase : public Traits::Interface {
public:
    CFQStrBase() = default;
    CFQStrBase(const Char* text, int32_t length) : m_text(text, size_t(length)) {}

    int32_t QueryInterface(const _GUID& id, void** object) override;
    uint32_t AddRef() override;
    uint32_t Release() override;
    const Char* GetReadPtr() const override { return m_text.c_str(); }
    int32_t GetSize() const override { return int32_t(m_text.size()); }
    Char* GetWritePtr() override { return m_text.data(); }
    int32_t SetSize(int32_t size, bool unused) override;  // new characters are zero

    virtual ~CFQStrBase() = default;

private:
    uint32_t m_references = 1;
    std::basic_string<Char> m_text;
};
extern template class CFQStrBase<char>;
extern template class CFQStrBase<char16_t>;

// Converts to the system's code page. The caller must release the result.
CPP_API CFQStrBase<char>* CFQStrBaseFromWide(const char16_t* text, int32_t length);

// Wraps a C string that the caller must keep alive. References aren't counted.
class CFQCStr final : public IFQStr {
public:
    explicit CFQCStr(const char* textToKeep) : m_read(textToKeep), m_size(int32_t(std::string_view(textToKeep).size())) {}
    // The capacity includes the terminator.
    CFQCStr(char* bufferToKeep, int32_t length, int32_t capacity)
        : m_read(bufferToKeep), m_write(bufferToKeep), m_size(length), m_capacity(capacity)
    {
    }

    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
    const char* GetReadPtr() const override { return m_read; }
    int32_t GetSize() const override { return m_size; }
    char* GetWritePtr() override { return m_write; }
    int32_t SetSize(int32_t size, bool unused) override;

private:
    const char* m_read;
    char* m_write = nullptr;
    int32_t m_size;
    int32_t m_capacity = 0;
};

// These functions replace the destination's text by the converted one. They return its length, or
// -1 on failure. Characters that the narrow text can't represent become "?".
CPP_API int32_t Latin1WideToAnsi(const IFQWStr& from, IFQStr* to);
CPP_API int32_t Latin1AnsiToWide(const IFQStr& from, IFQWStr* to);
int32_t SystemWideToAnsi(const IFQWStr& from, IFQStr* to);  // in the system's code page
CPP_API int32_t SystemAnsiToWide(const IFQStr& from, IFQWStr* to);
