/*
 * Stores one value of an arbitrary type together with named attributes, which are variants
 * themselves. The value is a block laid out as `m_type` says, and a type without size has no
 * block. SetContents and CopyFrom usually build the new state aside and swap it in, so the source
 * may belong to the target. Changes also update a count of nested levels, which keeps recursive
 * copying and release bounded. The functions at the end work on slots, pointers in which null
 * stands for an empty variant.
 */
#include "types/core/variants/JqVariant.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "platform/StackRoom.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDTraverse.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/texts/TDSubString.h"
#include "types/kinds/numbers/TDVoid.h"
#include <algorithm>

static bool IsView(const TDR& type) { return type.IsSubStringOnly() || type.IsSubArrayOnly(); }

// Returns the type under which a value is stored. Views of strings and arrays refer to the data
// of others, so they are stored as copies with the plain type.
static TDR StoredType(const TDR& type, OrNull<const JQContext*> context)
{
    const TDR stored = type.IsSubStringOnly() ? TDR(TDRString(TDRSubString(type))) : type.IsSubArrayOnly() ? TDR(TDRArray(TDRSubArray(type))) : type;
    if (!context || !stored.HoldsContext())
        return stored.GetTDImpPtr() ? TDR(stored.GetTDImpPtr()->CheckIn()) : stored;
    // The context is recorded in the descriptor, so an editable copy gets it and is then checked
    // in. Setting it in `stored` would alter a type that others may share.
    TDW own = stored.CloneOrCheckOut();
    own.SetContextRecursive(context);
    return own.CheckIn();
}

// Decides whether data may be moved in as they are. Data that refer to another context need
// CopyData, which is told the new context; swapping their bytes would keep the old one.
static bool StaysInItsContext(const TDR& type, OrNull<const JQContext*> context)
{
    const JQContext* const own = context ? TDRGetContextIfAvailable(type) : nullptr;
    return !own || own == context;
}

// Handles inside the data change owner with their bytes, so nothing is duplicated or released.
// Both blocks must have the layout of `type`.
static void SwapData(const TDR& type, void* a, void* b)
{
    auto* const bytes = static_cast<uint8_t*>(a);
    std::swap_ranges(bytes, bytes + type.DataSize(), static_cast<uint8_t*>(b));
}

JqVariant::JqVariant() : m_type(GetVoidTD()) {}
JqVariant::~JqVariant() { ReleaseValue(); }

void JqVariant::Swap(JqVariant& other)
{
    std::swap(m_type, other.m_type);
    std::swap(m_data, other.m_data);
    m_attributes.swap(other.m_attributes);
    std::swap(m_valueLevels, other.m_valueLevels);
    std::swap(m_levels, other.m_levels);
}

// The variant itself counts as one level: a value with 2 levels and an attribute with 3 give 4.
// This can only raise the number; NoteRemoval lowers it.
void JqVariant::NoteLevels(int32_t levelsInside) { m_levels = std::max(m_levels, 1 + levelsInside); }

// Updates the number of levels after an attribute was removed. Searching all attributes takes
// time, so the number may remain too high while it is far from the limit.
void JqVariant::NoteRemoval()
{
    if (m_levels <= kMaxLevelsInVariant / 2 && !m_attributes.empty())
        return;
    m_levels = 1 + m_valueLevels;
    for (const auto& [name, value] : m_attributes)
        NoteLevels(value ? value->m_levels : 0);
}

int32_t JqVariant::ReleaseValue()
{
    int32_t released = 0;
    if (m_data) {
        // DeflateDatum has to run while the block still exists, since it frees what the data own
        // outside the block. Both sizes are taken before the type is reset to void.
        released = m_type.DataSize() + m_type.DeflateDatum(m_data, 1);
        DSDisposePtr(std::exchange(m_data, nullptr));
    }
    m_type = GetVoidTD();
    m_valueLevels = 0;
    return released;
}

int32_t JqVariant::ReleaseAll()
{
    int32_t released = int32_t(sizeof *this) + ReleaseValue();
    for (const auto& [name, value] : m_attributes)
        released += int32_t(sizeof name + name.capacity()) + (value ? value->ReleaseAll() : 0);
    DeleteAllAttributes();
    return released;
}

MgErr JqVariant::MakeDefault(const TDR& type)
{
    // Expects a variant without a block, as the old pointer would be overwritten. A type of size 0
    // is recorded with `m_data` null. If filling in the default fails, type and block are both
    // set, and the caller has to release them.
    const int32_t size = type.DataSize();
    if (size > 0 && !(m_data = DSNewPClr(uint32_t(size))))
        return kMemErr;
    m_type = type;
    return m_data ? type.InflateDefData(m_data, kForNewDatum, kIsClear) : kNoErr;
}

MgErr JqVariant::SetContents(OrNull<const void*> data, const TDR& type, JqVariantOptions options, ConvertFlags flags,
                             OrNull<const JQContext*> context)
{
    if (!type) {
        DBG_REPORT(kDWarn, "JqVariant::SetContents - no td");
        return kArgErr;
    }
    const int32_t levels = data ? LevelsOfVariants(*type.GetTDImpPtr(), data) : 0;
    if (levels >= kMaxLevelsInVariant) {
        ReleaseValue();
        return kArgErr;
    }
    const TDR stored = StoredType(type, context);
    if (!stored)
        return kMemErr;
    const bool exchanges = data && (options & kExchangeData) && !IsView(type) && StaysInItsContext(type, context);
    MgErr err = kNoErr;
    // In an exchange the caller's memory receives the former value here, and a default value in
    // the other branch. That is why const is cast away: with kExchangeData the caller gives its
    // data up.
    if (exchanges && m_data && !(m_type.CmpTD(stored, kCmpConvertible) & ~kDiffSlight)) {
        SwapData(stored, m_data, const_cast<void*>(data));
        m_type = stored;
    } else {
        // The new value is completed before the old one is released: the source may lie in this variant.
        JqVariant fresh;
        err = fresh.MakeDefault(stored);
        if (!err && data && fresh.m_data) {
            if (exchanges)
                SwapData(stored, fresh.m_data, const_cast<void*>(data));
            else if (IsView(type))
                err = type.CopyDataConvert(stored, data, fresh.m_data, flags);
            else
                err = stored.CopyData(data, fresh.m_data, context, 0);
        }
        // A failed copy ends as a void value, and that replaces the old one too. The old block
        // goes with `fresh` at the end of the scope.
        if (err)
            fresh.ReleaseValue();
        std::swap(m_type, fresh.m_type);
        std::swap(m_data, fresh.m_data);
    }
    // Attributes go after the copying, since `data` may lie in one of them.
    if (!(options & kKeepAttributes))
        m_attributes.clear();
    m_valueLevels = err ? 0 : levels;
    // The new `m_valueLevels` has to be in place first. NoteRemoval may leave the number as it is,
    // and NoteLevels then raises it if the new value is deeper.
    NoteRemoval();
    NoteLevels(m_valueLevels);
    return err;
}

// Copies a value. After an error `data` gets its default value, because a partial copy would be taken for a whole one.
template <class Copy> static MgErr CopyWhole(void* data, const TDR& type, Copy copy)
{
    const MgErr err = CodeOf(copy);
    if (err)
        (void)type.ResetToDefaultData(data);
    return err;
}

MgErr JqVariant::GetContents(OrNull<void*> data, const TDR& type) const
{
    if (!type) {
        DBG_REPORT(kDWarn, "JqVariant::GetContents - no td");
        return kArgErr;
    }
    if (!m_data && type.IsJqVariant())
        return data ? SetJqVariantSlotContents(static_cast<JqVariant**>(data), nullptr, m_type) : kNoErr;
    TDR own = m_type;
    // Three ways follow: matching types are copied, convertible ones converted, and otherwise a
    // variant held inside this one is asked. `own` is a separate copy because CompareClassData
    // gets its address, while `m_type` must stay unchanged.
    uint32_t differences = type.CmpTD(own, kCmpConvertible | kCmpStandIns);
    if ((differences & kDiffClass) && m_data)
        differences = uint32_t(m_type.CompareClassData(int32_t(differences), m_data, type, &own));
    // Without a value the call succeeds and leaves `data` as they were; without `data` it just
    // tests the types.
    if (!(differences & ~kDiffSlight))
        return data && m_data ? CopyWhole(data, type, [&] { return type.CopyData(m_data, data, nullptr, 0); }) : kNoErr;
    if (!(differences & kDiffNotConvertible) && m_data)
        return data ? CopyWhole(data, type, [&] { return own.CopyDataConvert(type, m_data, data, 0); }) : kNoErr;
    const JqVariant* const nested = own.IsJqVariant() ? *static_cast<JqVariant* const*>(m_data) : nullptr;
    return nested ? nested->GetContents(data, type) : kMismatchedTypeErr;
}

MgErr JqVariant::CopyFrom(const JqVariant& source, OrNull<const JQContext*> context)
{
    if (&source == this)
        return kNoErr;
    // The old contents end up in `copy` or `none` and die on return, so `source` may be an
    // attribute of this variant. After an error the target is empty rather than half filled.
    JqVariant copy;
    MgErr err = copy.SetContents(source.m_data, source.m_type, kVariantPlain, 0, context);
    for (auto attribute = source.m_attributes.begin(); !err && attribute != source.m_attributes.end(); ++attribute)
        err = CodeOf([&] {
            JqVariant* copied = nullptr;
            const MgErr result = CopyJqVariant(attribute->second.get(), &copied, context);
            std::unique_ptr<JqVariant> value(copied);  // there may be no memory for the attribute's name
            copy.NoteLevels(value ? value->m_levels : 0);
            copy.m_attributes[attribute->first] = std::move(value);
            return result;
        });
    JqVariant none;
    Swap(err ? none : copy);
    return err;
}

// -- Attributes

MgErr JqVariant::SetAttribute(const std::string& name, const void* data, const TDR& type, OrNull<bool*> replaced)
{
    if (!type || !data) {
        DBG_REPORT(kDWarn, "JqVariant::SetAttribute - invalid data pointer");
        return kArgErr;
    }
    if (name.empty())
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        auto value = std::make_unique<JqVariant>();
        // A variant given as the value becomes the attribute itself, with its own attributes,
        // instead of being wrapped in one more level. A null one gives an empty attribute.
        const JqVariant* const source = type.IsJqVariant() ? *static_cast<const JqVariant* const*>(data) : nullptr;
        const MgErr err = !type.IsJqVariant() ? value->SetContents(data, type) : source ? value->CopyFrom(*source) : kNoErr;
        if (err)
            return err;
        const int32_t levels = value->m_levels;
        if (levels >= kMaxLevelsInVariant)
            return kArgErr;
        // The checks above come first, so a refused value leaves the old attribute in place.
        // Replacing one can lower the number of levels, hence NoteRemoval before the new value is
        // counted.
        const bool inserted = m_attributes.insert_or_assign(name, std::move(value)).second;
        if (!inserted)
            NoteRemoval();
        NoteLevels(levels);
        if (replaced)
            *replaced = !inserted;
        return kNoErr;
    });
}

MgErr JqVariant::GetAttribute(const std::string& name, OrNull<void*> data, const TDR& type) const
{
    if (!type) {
        DBG_REPORT(kDWarn, "JqVariant::GetAttribute - no td");
        return kArgErr;
    }
    const auto found = m_attributes.find(name);
    if (found == m_attributes.end())
        return kNoAttributeErr;
    const JqVariant* const value = found->second.get();
    if (type.IsJqVariant())
        return data ? CopyJqVariant(value, static_cast<JqVariant**>(data), nullptr) : kNoErr;
    if (!value)
        return kMismatchedTypeErr;
    if (!data)
        return type.CmpTD(value->m_type, kCmpConvertible) & ~kDiffConvert ? kMismatchedTypeErr : kNoErr;
    return value->GetContents(data, type);
}

TDR JqVariant::GetAttributeType(const std::string& name) const
{
    // A null result means that there is no such attribute, while an empty attribute has the void
    // type.
    const auto found = m_attributes.find(name);
    return found == m_attributes.end() ? TDR() : found->second ? found->second->m_type : GetVoidTD();
}

MgErr JqVariant::DeleteAttributeNamed(const std::string& name)
{
    if (name.empty())
        return kArgErr;
    if (!m_attributes.erase(name))
        return kNoAttributeErr;
    NoteRemoval();
    return kNoErr;
}

void JqVariant::DeleteAllAttributes()
{
    m_attributes.clear();
    NoteRemoval();
}

// -- The variant together with its attributes

int32_t JqVariant::Verify(OrNull<const JQContext*> context) const
{
    int32_t result = m_data ? m_type.VerifyData(m_data, context) : 0;
    for (auto attribute = m_attributes.begin(); !result && attribute != m_attributes.end(); ++attribute)
        result = attribute->second ? attribute->second->Verify(context) : 0;
    return result;
}

static uint32_t HashOfText(OrNull<const LStr*> text)
{
    uint32_t hash = 0;
    // The text "ab" gives 97, then 97 << 1 ^ 98 = 160. A character is shifted out once 32 more
    // have followed, so only the last 32 affect the result.
    for (int32_t i = 0; text && i < text->cnt; i++)
        hash = hash << 1 ^ text->str[i];
    return hash;
}

static uint32_t HashOfValue(const TDR& type, const void* data)
{
    const auto* const words = static_cast<const uint32_t*>(data);
    if (type.IsBool())
        return *static_cast<const uint8_t*>(data);
    if (type.IsStringOnly())
        return HashOfText(*static_cast<const LStrHandle*>(data) ? **static_cast<const LStrHandle*>(data) : nullptr);
    switch (PlainTypeCode(type.GetTypeCode())) {
    case kTCInt32:
    case kTCUInt32: return words[0];
    case kTCFloat64: return words[0] ^ words[1];
    default: break;
    }
    DBG_REPORT(kDPrintf, "Unknown data type - typecode = " << type.GetTypeCode());
    return 0;
}

uint32_t JqVariant::Hash() const
{
    // Array contents and the names of attributes don't enter the hash. The int32 5 with an int32
    // attribute of 3 gives 5 << 1 ^ 3 = 9.
    uint32_t hash = m_data && !m_type.IsArray() ? HashOfValue(m_type, m_data) : 0;
    for (const auto& [name, value] : m_attributes)
        hash = hash << 1 ^ (value ? value->Hash() : 0);
    return hash;
}

void JqVariant::CountAndSize(int32_t* count, int32_t* bytes) const
{
    int32_t handles = 0, dataBytes = m_type.DataSize();
    if (gCompleteDataSizeProc && m_data)
        gCompleteDataSizeProc(m_data, m_type.DataSize(), m_type, &handles, &dataBytes);
    *count = 1 + handles;
    *bytes = int32_t(sizeof *this) + dataBytes;
    for (const auto& [name, value] : m_attributes) {
        int32_t nestedCount = 0, nestedBytes = 0;
        if (value)
            value->CountAndSize(&nestedCount, &nestedBytes);
        *count += nestedCount;
        *bytes += int32_t(sizeof name + name.capacity()) + nestedBytes;
    }
}

int32_t VisitJqVariant(const JqVariant& variant, IJqVariantVisitor* visitor)
{
    if (!visitor) {
        DBG_REPORT(kDWarn, "No visitor?");
        return IJqVariantVisitor::kStopVisiting;
    }
    int32_t answer = variant.GetData() ? visitor->VisitData(variant.GetType(), variant.GetData()) : 1;
    for (const auto& [name, value] : variant.GetAttributes()) {
        if (answer == IJqVariantVisitor::kStopVisiting)
            break;
        // The answer of a nested walk becomes that of this one, so a stop deep inside ends the
        // whole walk.
        if (value)
            answer = VisitJqVariant(*value, visitor);
    }
    return answer;
}

// -- Slots

void DropEmptyJqVariant(JqVariant** slot)
{
    if (*slot && (*slot)->IsEmpty())
        delete std::exchange(*slot, nullptr);
}

MgErr SetJqVariantSlotContents(JqVariant** slot, OrNull<const void*> data, const TDR& type, JqVariantOptions options, ConvertFlags flags)
{
    MgErr err = JqVariantAllocateIfNeeded(slot);
    if (!err)
        err = CodeOf([&] { return (*slot)->SetContents(data, type, options, flags); });
    if (!err)
        DropEmptyJqVariant(slot);
    return err;
}

MgErr CopyJqVariant(OrNull<const JqVariant*> source, JqVariant** slot, OrNull<const JQContext*> context)
{
    if (source == *slot)
        return kNoErr;
    if (!source || source->IsEmpty()) {
        delete std::exchange(*slot, nullptr);
        return kNoErr;
    }
    MgErr err = JqVariantAllocateIfNeeded(slot);
    // CopyFrom calls this function again for its attributes, so deep variants recurse; hence
    // WithStackLeft around the call.
    if (!err)
        err = CodeOf([&] { return WithStackLeft([&] { return (*slot)->CopyFrom(*source, context); }); });
    if (*slot)
        DropEmptyJqVariant(slot);
    return err;
}

std::unique_ptr<JqVariant> CloneJqVariant(OrNull<const JqVariant*> source, OrNull<MgErr*> err)
{
    JqVariant* slot = nullptr;
    const MgErr result = CopyJqVariant(source, &slot, nullptr);
    // Owning the copy at once releases a partial one after an error. Null without an error means
    // that the source was null or empty, so `err` tells the two apart.
    std::unique_ptr<JqVariant> clone(slot);
    if (err)
        *err = result;
    return result ? nullptr : std::move(clone);
}

MgErr JqVariantGetContentsAs(OrNull<const JqVariant*> variant, OrNull<void*> data, const TDR& type)
{
    const JqVariant none;
    // Compiled code calls this function, so it must not throw.
    const MgErr err = CodeOf([&] { return (variant ? *variant : none).GetContents(data, type); });
    // GetContents leaves `data` untouched when the types don't match, so the default is set here
    // for that case too.
    if (err && data)
        (void)type.ResetToDefaultData(data);
    return err;
}

MgErr JqVariantGetAttributeByName(JqVariant** slot, const std::string& name, OrNull<void*> data, const TDR& type)
{
    return !slot ? kArgErr : *slot ? (*slot)->GetAttribute(name, data, type) : kNoAttributeErr;
}

MgErr JqVariantSetAttributeByName(JqVariant** slot, const std::string& name, const void* data, const TDR& type,
                                  OrNull<bool*> replaced)
{
    // Set first, so that the answer is defined even if no variant can be allocated.
    if (replaced)
        *replaced = false;
    if (const MgErr err = JqVariantAllocateIfNeeded(slot))
        return err;
    const MgErr err = (*slot)->SetAttribute(name, data, type, replaced);
    if (err)
        DropEmptyJqVariant(slot);
    return err;
}
