// A view of text that can also edit the text's storage: a handle, a Pascal string or a buffer.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include <cstdarg>
#include <string>

// A view of a handle points into the handle's block, so it is only valid until other code resizes
// the handle. Positions count from 0. A search from a position before the text starts at its first
// character.
class JQSubString {
public:
    uint8_t* dataPtr = nullptr;
    int32_t length = 0;
    int32_t stride = 1;  // always 1 here; compiled code uses other strides for views of arrays

    // Read-only views.
    JQSubString() = default;
    explicit JQSubString(const LStrHandle* h);
    explicit JQSubString(OrNull<LStrHandle> h);
    JQSubString(OrNull<const void*> text, int32_t textLength)
        : dataPtr(static_cast<uint8_t*>(const_cast<void*>(text))), length(textLength)
    {
    }
    JQSubString(const char* s);

    // Views that can edit the text. The handle variable may hold null.
    explicit JQSubString(LStrHandle* h);
    JQSubString(int32_t capacity, uint8_t* buffer, int32_t textLength);  // keeps a 0 behind the text, which is included in the capacity
    static JQSubString OverPStr(PStr p);                                 // up to 254 characters and a 0
    // The Pascal string at this offset of a handle. Data behind it are moved when its length
    // changes.
    static JQSubString OverPStrInHandle(UHandle h, int32_t offset);

    int32_t Compare(OrNull<const void*> text, int32_t textLength) const;
    int32_t Compare(const char* s) const;
    int32_t Compare(const JQSubString& other) const;
    int32_t CaseCompare(OrNull<const void*> text, int32_t textLength) const;
    int32_t CaseCompare(const JQSubString& other) const;
    static bool CompareNCChar(char a, char b);

    // Return -1 if nothing is found. An empty pattern is found at `start` if `start` lies in the text.
    int32_t Find(OrNull<const void*> pattern, int32_t patternLength, int32_t start) const;
    int32_t Find(const char* pattern, int32_t start) const;
    int32_t Find(const JQSubString& pattern, int32_t start) const;
    int32_t FindNoCase(const void* pattern, int32_t patternLength, int32_t start) const;
    int32_t FindNoCase(const char* pattern, int32_t start) const;
    int32_t FindFirstOf(const void* set, int32_t setLength, int32_t start) const;
    int32_t FindFirstOf(const char* set, int32_t start) const;

    void ToCStr(char* to, int32_t size) const;  // cut at size - 1 characters
    void ToPStr(PStr to) const;                 // cut at 255 characters
    [[nodiscard]] MgErr ToStdString(std::string* out) const;

    // These functions return kArgErr if the view is read-only or the text doesn't fit, or else an
    // error of the memory manager. If they fail, the text is unchanged. The source may lie inside
    // the view itself.
    [[nodiscard]] MgErr Resize(int32_t newLength);
    [[nodiscard]] MgErr Set(OrNull<const void*> text, int32_t textLength);
    [[nodiscard]] MgErr Set(const char* s);
    [[nodiscard]] MgErr Set(ConstPStr p);
    [[nodiscard]] MgErr Set(const JQSubString& s);
    [[nodiscard]] MgErr Set(const LStrHandle* h);
    // Replaces the count characters at this position. A null text only makes room for textLength
    // characters. A position outside the text stands for its end.
    [[nodiscard]] MgErr Replace(OrNull<const void*> text, int32_t textLength, int32_t atOrEnd, int32_t count);
    [[nodiscard]] MgErr Replace(const JQSubString& text, int32_t atOrEnd, int32_t count);
    [[nodiscard]] MgErr Insert(OrNull<const void*> text, int32_t textLength, int32_t atOrEnd);
    [[nodiscard]] MgErr Insert(const char* s, int32_t atOrEnd);
    [[nodiscard]] MgErr Append(OrNull<const void*> text, int32_t textLength);
    [[nodiscard]] MgErr Append(const char* s);
    [[nodiscard]] MgErr Append(const JQSubString& s);
    // Stores the number of replacements in *count, which may be null.
    [[nodiscard]] MgErr ReplaceAll(const JQSubString& find, const JQSubString& replacement, OrNull<int32_t*> count = nullptr);

protected:
    // Where the text is stored. The comment of each value tells what m_store contains.
    enum Storage : int32_t {
        kReadOnly = 1,
        kPStr = 4,            // the length byte
        kBuffer = 5,          // the capacity
        kHandleVariable = 10,
        kPStrInHandle = 11,   // the handle
        kLocal = 12,
    };
    struct LocalStore {
        LStrHandle handle;  // null while the text fits into the buffer
        uint8_t buffer[256];
    };
    JQSubString(OrNull<uint8_t*> text, int32_t textLength, Storage storage, void* store)
        : dataPtr(text), length(textLength), m_class(storage), m_store(store)
    {
    }

private:
    MgErr ResizeInBuffer(int32_t newLength, int32_t capacity, OrNull<PStr> lengthByte);
    MgErr ResizeHandle(int32_t newLength, LStrHandle* h);
    MgErr ResizePStrInHandle(int32_t newLength, UHandle h);
    MgErr ResizeLocal(int32_t newLength, LocalStore* local);
    bool Holds(OrNull<const void*> text) const;

    Storage m_class = kReadOnly;
    void* m_store = nullptr;
};

// Text of up to 255 characters is stored in the object itself, longer text in a handle that the
// object owns.
class JQLocalString : public JQSubString {
public:
    JQLocalString() : JQSubString(m_local.buffer, 0, kLocal, &m_local) {}
    ~JQLocalString();
    JQLocalString(const JQLocalString&) = delete;
    JQLocalString& operator=(const JQLocalString&) = delete;

private:
    LocalStore m_local = {};
};

// Format text as SPrintf does. It replaces the view's text, or is appended to it.
[[nodiscard]] MgErr JQSubStringPrintf(JQSubString* s, const char* format, va_list args, bool append);
[[nodiscard]] MgErr Printf(JQSubString* s, const char* format, ...);
[[nodiscard]] MgErr AppendPrintf(JQSubString* s, const char* format, ...);

CPP_API void LHStrToCStr(const LStrHandle* h, char* to, int32_t size);
CPP_API void LHStrToPStr(const LStrHandle* h, PStr to);
CPP_API [[nodiscard]] MgErr LHStrToStdString(const LStrHandle* h, std::string* out);
