/*
 * Implements strings with a reference count, a wrapper for fixed buffers, and conversions between
 * bytes and 16-bit characters. The conversions know their arguments only through the buffer
 * interface, so they work with either kind of string. They read the source's size, set the
 * destination's size and only then ask for its write pointer, because resizing may move the text.
 */
#include "text/strings/InterfaceString.h"
#include "core/threads/CFQMutex.h"
#include "platform/TextConversion.h"

// Some components store this identifier with the bytes of its C000 part reversed.
static constexpr _GUID kIUnknownReversed = {0, 0, 0, {0x00, 0xC0, 0, 0, 0, 0, 0, 0x46}};

template <class Char, class Traits>
int32_t CFQStrBase<Char, Traits>::QueryInterface(const _GUID& id, void** object)
{
    *object = nullptr;
    if (!GuidEquals(&id, &IID_IUnknown) && !GuidEquals(&id, &kIUnknownReversed) && !GuidEquals(&id, &Traits::id))
        return kNoInterfaceResult;
    // The caller gets a reference of its own and has to release it.
    AddRef();
    *object = static_cast<typename Traits::Interface*>(this);
    return 0;
}

template <class Char, class Traits> uint32_t CFQStrBase<Char, Traits>::AddRef()
{
    return InterlockedIncrementLocked(&m_references);
}

template <class Char, class Traits> uint32_t CFQStrBase<Char, Traits>::Release()
{
    // Kept in a local variable, because the member is gone after the deletion.
    const uint32_t left = InterlockedDecrementLocked(&m_references);
    if (!left)
        delete this;
    return left;
}

template <class Char, class Traits> int32_t CFQStrBase<Char, Traits>::SetSize(int32_t size, bool)
{
    try {
        // A negative size becomes a huge size_t, for which resize throws, so it is reported as
        // lack of memory.
        m_text.resize(size_t(size));
    } catch (const std::exception&) {
        return kNoMemoryResult;
    }
    return 0;
}

template class CFQStrBase<char>;
template class CFQStrBase<char16_t>;

CFQStrBase<char>* CFQStrBaseFromWide(const char16_t* text, int32_t length)
{
    auto* made = new CFQStrBase<char>;
    SystemWideToAnsi(CFQStrBase<char16_t>(text, length), made);
    return made;
}

int32_t CFQCStr::SetSize(int32_t size, bool)
{
    // One byte is kept for the terminator: a capacity of 16 allows 15 characters. A wrapper made
    // from a constant string has no write pointer and always fails.
    if (!m_write || size < 0 || size >= m_capacity)
        return kFailedResult;
    m_size = size;
    m_write[size] = 0;
    return 0;
}

template <class From, class To, class Convert>
static int32_t ConvertEach(const IFQBuffer<From>& from, IFQBuffer<To>* to, Convert convert)
{
    const int32_t length = from.GetSize();
    if (to->SetSize(length, true))
        return -1;
    const From* text = from.GetReadPtr();
    To* out = to->GetWritePtr();
    for (int32_t i = 0; i < length; ++i)
        out[i] = convert(text[i]);
    return length;
}

int32_t Latin1WideToAnsi(const IFQWStr& from, IFQStr* to)
{
    return ConvertEach(from, to, [](char16_t c) { return c < 256 ? char(c) : '?'; });
}

int32_t Latin1AnsiToWide(const IFQStr& from, IFQWStr* to)
{
    // Without the step through uint8_t, a signed char 0xE9 would become 0xFFE9 instead of 0x00E9.
    return ConvertEach(from, to, [](char c) { return char16_t(uint8_t(c)); });
}

// Converts a whole string. convert(out, room) must return the length of the result; for a room of 0, the length needed.
template <class From, class To, class Convert>
static int32_t ConvertWhole(const IFQBuffer<From>& from, IFQBuffer<To>* to, Convert convert)
{
    // An empty source skips the conversion, since the system functions return 0 for an empty
    // input, which would look like a failure.
    const int32_t length = from.GetSize() ? convert(nullptr, 0) : 0;
    if (from.GetSize() && length <= 0)
        return -1;
    if (to->SetSize(length, true) || (length && convert(to->GetWritePtr(), length) <= 0))
        return -1;
    return length;
}

int32_t SystemWideToAnsi(const IFQWStr& from, IFQStr* to)
{
    return ConvertWhole(from, to, [&](char* out, int32_t room) {
        // The length is passed explicitly, so no terminator is converted or counted.
        return WideCharToMultiByte(0, 0, from.GetReadPtr(), from.GetSize(), out, room, nullptr, nullptr);
    });
}

int32_t SystemAnsiToWide(const IFQStr& from, IFQWStr* to)
{
    return ConvertWhole(from, to, [&](char16_t* out, int32_t room) {
        return MultiByteToWideChar(0, 0, from.GetReadPtr(), from.GetSize(), out, room);
    });
}
