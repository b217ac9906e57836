#include "data/interfaces/StringObjects.h"
#include "core/JQExcept.h"
#include "core/memory/HandleData.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/DataObject.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

// A handle can have at most 2 GB, including the length of the text.
constexpr uint32_t kMaxLength = INT32_MAX - kLStrHeader;

static uint32_t CapacityOf(OrNull<LStrHandle> string) { return string ? std::max(DSGetHandleSize(string), kLStrHeader) - kLStrHeader : 0; }

MgErr ReserveLStrCapacity(LStrHandle* string, uint32_t capacity)
{
    if (!string || capacity > kMaxLength)
        return kArgErr;
    if (*string && CapacityOf(*string) >= capacity)
        return kNoErr;
    const bool isNew = !*string;
    const MgErr err = DSSetHandleSizeOrNewHandle(string, kLStrHeader + capacity);
    if (!err && isNew)
        (**string)->cnt = 0;
    return err;
}

namespace {
// A text that may lie in the string which is about to change.
class SourceText {
public:
    SourceText(OrNull<LStrHandle> target, const uint8_t* text, uint32_t length) : m_text(text)
    {
        if (target && text >= (*target)->str && text < (*target)->str + (*target)->cnt)
            m_text = reinterpret_cast<const uint8_t*>(m_copy.assign(reinterpret_cast<const char*>(text), length).data());
    }
    const uint8_t* Get() const { return m_text; }

private:
    std::string m_copy;
    const uint8_t* m_text;
};

// `Stored` is the handle, or the address of the engine's slot for it. Without a slot the string can't be
// changed.
template <class Stored> class CJQLStrString final : public CJQDataImpl<IJQString, IID_IJQString, IID_CJQLStrString> {
public:
    CJQLStrString(IJQTypeDescriptor* typeDesc, void* data, bool ownsData) : CJQDataImpl(typeDesc, ownsData), m_data(data) {}

    MgErr Get(const uint8_t** text, uint32_t* length) override
    {
        if (!text || !length || !Slot())
            return kArgErr;
        *length = Length();
        *text = LHStrBuf(*Slot());
        return kNoErr;
    }
    MgErr GetCStr(const uint8_t** text) override
    {
        if (!text || !Slot())
            return kArgErr;
        *text = nullptr;
        const uint32_t length = Length();
        if (!length)
            return kNoErr;
        if (const MgErr err = ReserveLStrCapacity(Slot(), length + 1))
            return err;
        Bytes()[length] = 0;
        *text = Bytes();
        return kNoErr;
    }

    MgErr Set(OrNull<const uint8_t*> text, uint32_t length) override
    {
        if (!text || !length)
            return Clear();
        if (length > kMaxLength || !Slot())
            return kArgErr;
        // `text` may be a part of this string. It then fits into the block, which doesn't move.
        if (const MgErr err = ReserveLStrCapacity(Slot(), length))
            return err;
        MoveBlock(text, Bytes(), length);
        (**Slot())->cnt = length;
        return kNoErr;
    }
    // Single bytes are appended by a shorter path, because many texts grow byte by byte.
    MgErr Append(OrNull<const uint8_t*> text, uint32_t length) override
    {
        const bool isByte = !((length ^ 1) | !text | !Slot());
        return isByte && AppendsByte(*Slot(), *text) ? kNoErr : AppendPiece(text, length);
    }
    MgErr Insert(uint32_t offset, const uint8_t* text, uint32_t length) override
    {
        if (!text || !length || !Slot() || offset > Length() || length > kMaxLength - Length())
            return kArgErr;
        return CodeOf([&]() -> MgErr {
            const uint32_t oldLength = Length();
            const SourceText source(*Slot(), text, length);
            if (const MgErr err = Grow(oldLength + length))
                return err;
            uint8_t* const at = Bytes() + offset;
            MoveBlock(at, at + length, oldLength - offset);
            MoveBlock(source.Get(), at, length);
            (**Slot())->cnt = oldLength + length;
            return kNoErr;
        });
    }
    MgErr Replace(uint32_t offset, const uint8_t* text, uint32_t length) override
    {
        if (!text || !IsPart(offset, length))
            return kArgErr;
        MoveBlock(text, Bytes() + offset, std::min(length, Length() - offset));
        return kNoErr;
    }
    MgErr Erase(uint32_t offset, uint32_t length) override
    {
        if (!IsPart(offset, length))
            return kArgErr;
        const uint32_t erased = std::min(length, Length() - offset);
        uint8_t* const at = Bytes() + offset;
        MoveBlock(at + erased, at, Length() - offset - erased);
        (**Slot())->cnt -= erased;
        return kNoErr;
    }
    MgErr Clear() override
    {
        if (!Slot())
            return kArgErr;
        if (*Slot())
            (**Slot())->cnt = 0;
        return kNoErr;
    }

    MgErr SetIJQString(const IJQString* text) override
    {
        return WithText(text, [this](auto... source) { return Set(source...); });
    }
    MgErr AppendIJQString(const IJQString* text) override
    {
        return WithText(text, [this](auto... source) { return Append(source...); });
    }
    MgErr InsertIJQString(uint32_t offset, const IJQString* filledText) override
    {
        return WithText(filledText, [=, this](auto... source) { return Insert(offset, source...); });
    }
    MgErr ReplaceIJQString(uint32_t offset, const IJQString* filledText) override
    {
        return WithText(filledText, [=, this](auto... source) { return Replace(offset, source...); });
    }

    MgErr GetCapacity(uint32_t* capacity) override
    {
        if (!capacity || !Slot())
            return kArgErr;
        *capacity = CapacityOf(*Slot());
        return kNoErr;
    }
    MgErr SetCapacity(uint32_t capacity) override { return ReserveLStrCapacity(Slot(), capacity); }
    int32_t IsEmpty() override { return !Length(); }
    MgErr SubString(uint32_t offset, uint32_t length, IJQString** partInOut) override
    {
        if (!partInOut || offset >= Length() || length > INT32_MAX)
            return kArgErr;
        const uint8_t* const text = Bytes() + offset;
        length = std::min(length, Length() - offset);
        if (*partInOut)
            return (*partInOut)->Set(text, length);
        LStrHandle string = nullptr;
        if (const MgErr err = LStrFromPtr(&string, length, text))
            return err;
        IJQData* object = nullptr;
        const MgErr err = JQDataInterfaceFactory(m_typeDesc, &string, kAdoptDatum, true, &object);
        if (err)
            DSDisposeHandle(string);
        *partInOut = static_cast<IJQString*>(object);
        return err;
    }
    MgErr GetLength(uint32_t* length) override
    {
        if (!length || !Slot())
            return kArgErr;
        *length = Length();
        return kNoErr;
    }
    MgErr GetElement(uint32_t offset, uint8_t* byte) override
    {
        if (!byte || offset >= Length())
            return kArgErr;
        *byte = Bytes()[offset];
        return kNoErr;
    }

    MgErr SetInternalDataPtr(void* datum) override
    {
        if constexpr (decltype(m_data)::kRefers)
            return m_data.Set(datum), kNoErr;
        else
            return CJQDataImpl::SetInternalDataPtr(datum);
    }
    void* GetInternalDataPtr(bool release) override
    {
        m_ownsData = m_ownsData && !release;
        return Slot();
    }

private:
    ~CJQLStrString() override
    {
        if (m_ownsData)
            DSDisposeHandle(*Slot());
    }

    static bool AppendsByte(OrNull<LStrHandle> string, uint8_t byte)
    {
        if (!string)
            return false;
        LStr* const text = *string;
        const int32_t end = text->cnt, over = end + kLStrHeader - HeaderOf(reinterpret_cast<UPtr>(text))->size;
        if ((over & ~end) >= 0)  // there is no room for another byte, or the length is damaged
            return false;
        text->str[end] = byte;
        text->cnt = end + 1;
        return true;
    }
    [[gnu::noinline]] MgErr AppendPiece(OrNull<const uint8_t*> text, uint32_t length)
    {
        if (!Slot())
            return kArgErr;
        if (!text || !length)
            return kNoErr;
        const LStrHandle string = *Slot();
        const uint32_t end = LHStrLen(string);
        if (!string || uint64_t(length) + end + kLStrHeader > HeaderOf(reinterpret_cast<UPtr>(*string))->size)
            return Insert(end, text, length);
        MoveBlock(text, (*string)->str + end, length);
        (*string)->cnt = end + length;
        return kNoErr;
    }

    LStrHandle* Slot() { return m_data.Get(); }
    uint32_t Length() { return Slot() ? LHStrLen(*Slot()) : 0; }
    uint8_t* Bytes() { return (**Slot())->str; }
    bool IsPart(uint32_t position, uint32_t length) { return position < Length() && length && length <= INT32_MAX; }
    // Enlarges the block by half, because texts are often appended in small pieces.
    MgErr Grow(uint32_t length)
    {
        const uint32_t capacity = CapacityOf(*Slot());
        const uint32_t roomy = std::min(capacity + capacity / 2, kMaxLength);
        if (length > capacity && length < roomy && !ReserveLStrCapacity(Slot(), roomy))
            return kNoErr;
        return ReserveLStrCapacity(Slot(), length);
    }
    template <class Use> static MgErr WithText(const IJQString* text, Use use)
    {
        if (!text)
            return kArgErr;
        const uint8_t* bytes;
        uint32_t length;
        const MgErr err = const_cast<IJQString*>(text)->Get(&bytes, &length);
        return err ? err : use(bytes, length);
    }

    DatumPlace<LStrHandle, Stored> m_data;
};
}

static IJQData* NewOwner(IJQTypeDescriptor* typeDesc, LStrHandle string) { return new CJQLStrString<LStrHandle>(typeDesc, &string, true); }

static MgErr NewCopy(IJQTypeDescriptor* typeDesc, OrNull<LStrHandle> source, IJQData** object)
{
    LStrHandle string = nullptr;
    if (const MgErr err = source ? DSCopyHandle(&string, source) : kNoErr)
        return err;
    const MgErr err = CodeOf([&] { *object = NewOwner(typeDesc, string); });
    if (err)
        DSDisposeHandle(string);
    return err;
}

MgErr JQStringInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, bool interfaceOwnsData,
                               IJQData** object)
{
    if (!object || !typeDesc || ((makeCopy || interfaceOwnsData) && !dataToKeep))
        return kArgErr;
    if (makeCopy && !interfaceOwnsData)
        DBG_REPORT(kDWarnInternal, "JQStringInterfaceFactory : Invalid to makeCopy and !interfaceOwnsData");
    if (makeCopy)
        return NewCopy(typeDesc, *static_cast<LStrHandle*>(dataToKeep), object);
    return CodeOf([=] {
        if (interfaceOwnsData)
            *object = NewOwner(typeDesc, *static_cast<LStrHandle*>(dataToKeep));
        else
            *object = new CJQLStrString<LStrHandle*>(typeDesc, dataToKeep, false);
    });
}

MgErr NewStringObject(OrNull<const void*> text, uint32_t length, IJQString** object)
{
    return CodeOf([=] {
        const TDR& type = GetStringTD();
        LStrHandle string = nullptr;
        if (const MgErr err = LStrFromPtr(&string, length, text))
            return err;
        IJQData* made;
        const MgErr err = JQDataInterfaceFactory(type, &string, kAdoptDatum, true, &made);
        if (err)
            DSDisposeHandle(string);
        else
            *object = static_cast<IJQString*>(made);
        return err;
    });
}

MgErr GetClusterElementName(uint32_t index, IJQString** name, const TDR& cluster)
{
    const TDR element = TDRMultiContainer(cluster).GetEltTD(index);
    if (!name || !element)
        return kArgErr;
    const ConstPStr label = element.GetName();
    return NewStringObject(label + 1, label[0], name);
}

MgErr FindClusterElementByName(IJQString* name, int32_t* index, const TDR& cluster)
{
    if (!name || !index || !cluster)
        return kArgErr;
    *index = 0;
    const uint8_t* text;
    if (const MgErr err = name->GetCStr(&text))
        return err;
    const std::string_view wanted = text ? reinterpret_cast<const char*>(text) : "";
    const TDRMultiContainer fields(cluster);
    for (uint32_t i = 0; i < fields.GetNumElts(); i++) {
        const TDR field = fields.GetEltTD(i);
        const ConstPStr label = field.GetName();
        if (std::string_view(reinterpret_cast<const char*>(label + 1), label[0]) == wanted)
            return *index = i, kNoErr;
    }
    return kFailureErr;
}
