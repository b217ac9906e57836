// Returns the names from the lists in the forms that controls and programs need.
#include "components/IAppServerExec.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "instruments/TagClasses.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/JqVariantInterface.h"
#include <cstddef>

namespace {

// The length is passed along with the pointer, so the copy doesn't depend on a terminating zero. A
// failed copy throws instead of returning an empty handle.
AutoDSHandle<LStrHandle> TextOf(const std::string& text)
{
    AutoDSHandle<LStrHandle> handle;
    OrThrow(LStrFromPtr(handle.Slot(), int32_t(text.size()), text.data()));
    return handle;
}

// New variants, which replace the caller's when all of them are complete.
class NewItems {
public:
    explicit NewItems(size_t count)
    {
        // With no items m_items stays null, so GiveTo hands the caller a null handle, not an array
        // with count 0.
        if (count == 0)
            return;
        // The size is the header up to `elements` plus one pointer per item, so 3 items need
        // offsetof + 3 * sizeof(JqVariant*). The pointers must start as null: the first attribute
        // set on an element makes its variant, and if a later step throws, the destructor still
        // meets the elements that were never filled.
        OrThrow(DSResizeHandleClr(&m_items, uint32_t(offsetof(JqVariantArray, elements) + count * sizeof(JqVariant*))));
        (*m_items)->count = int32_t(count);
    }
    ~NewItems() { Dispose(m_items); }
    NewItems(const NewItems&) = delete;

    void SetNumber(size_t index, const char* name, uint32_t value) { OrThrow(JqVariantCStrSetUI32Attr(&(*m_items)->elements[index], name, value)); }
    void SetText(size_t index, const char* name, const std::string& text)
    {
        OrThrow(JqVariantCStrSetStringAttr(&(*m_items)->elements[index], name, TextOf(text)));
    }
    // Swapping can't fail, and it leaves the caller's former array in m_items, where the
    // destructor disposes of it. Call this last, since the new items are out of reach afterwards.
    void GiveTo(JqVariantArray*** items) { std::swap(*items, m_items); }

private:
    static void Dispose(OrNull<JqVariantArray**> items)
    {
        if (items)
            DisposeJqVariantAttrValueArrHdl(items);
    }
    JqVariantArray** m_items = nullptr;
};

// One line of a menu. A name has code 0, and a special item has an empty name and glyph 0.
// GiveItems leaves out whatever is zero or empty.
struct Item {
    std::string name;
    uint32_t glyph, code;
};

// Puts the special items for the beginning first, then the filtered names, then those for the end.
// Call it with TagRights held, because it reads records that belong to the list.
std::vector<Item> ItemsOf(TagList& list, int32_t tagType)
{
    std::vector<Item> items;
    // Example without names: begin items {5, -1} give only 5, because the -1 is last and has
    // nothing to separate, while in {-1, 5} both stay. Of the end items {-1, 7} only 7 is kept.
    const int32_t count = list.FilterCount(), begin = list.SpecialItemBeginSize();
    // Leaves out separators if there are no names to separate.
    for (int32_t i = 0; i < begin; i++)
        if (const int32_t code = list.GetSpecialBeginItem(i); count || code != -1 || i + 1 < begin)
            items.push_back({"", 0, uint32_t(code)});
    for (int32_t i = 0; i < count; i++) {
        const TagRec& record = *list.GetFilterItem(i);
        items.push_back({record.name, uint32_t(list.GetGlyph(record, tagType)), 0});
    }
    for (int32_t i = 0; i < list.SpecialItemEndSize(); i++)
        if (const int32_t code = list.GetSpecialEndItem(i); count || code != -1)
            items.push_back({"", 0, uint32_t(code)});
    return items;
}

void GiveItems(const std::vector<Item>& from, JqVariantArray*** items)
{
    NewItems made(from.size());
    for (size_t i = 0; i < from.size(); i++) {
        if (from[i].glyph)
            made.SetNumber(i, "g", from[i].glyph);
        // A separator's code -1 was cast to 0xFFFFFFFF, which isn't zero, so it is written like
        // other codes.
        if (from[i].code)
            made.SetNumber(i, "id", from[i].code);
        if (!from[i].name.empty())
            made.SetText(i, "n", from[i].name);
        // Set on every item, so even one without glyph, code and name gets a variant and no
        // element stays null.
        made.SetNumber(i, "f", 0x30000);
    }
    made.GiveTo(items);
}

// Calls give(list) with the names that fit, unless the caller has them already. If that fails, the names are requested again next time.
template <class Give>
MgErr GiveNames(uint32_t appRef, OrNull<ConstPStr> tagClass, OrNull<const JqVariant*> tag, int32_t flags, bool includeAll, Give give)
{
    return CodeOf([&]() -> MgErr {
        CompatibilityTagInfo info;
        JQContext* const context = Component<IAppServerExec>::Get().GetContextFromAppRef(appRef);
        // Whatever code BuildCompatibilityTagInfo fails with, the caller sees kNotFoundErr.
        if (!context || BuildCompatibilityTagInfo(tag, &info, tagClass, flags))
            return kNotFoundErr;
        TagList* list = nullptr;
        // Taken before the list is requested and kept until give has returned, because the records
        // may change or vanish once the mutex is released.
        ThMutexHolder held(TagRights());
        // The & binds tighter than the ||, so a display filter of 0x9 asks for all tags through
        // its 0x8 bit. A result of 1, for a repeated request with nothing changed, also returns
        // here: give isn't called, and the caller keeps the names it has.
        if (const MgErr err = TagListDepot::Instance()->GetListForInfo(context, &info, includeAll || info.displayFilter & kShowAllTags, true, &list))
            return err;
        const MgErr err = CodeOf([&] { give(*list); });
        // GetListForInfo already counts this request as answered. Without this call the same
        // request would get 1 next time, and the names would never reach the caller. It clears all
        // the requests that the list remembers, not just this one.
        if (err)
            list->ForgetRequests();
        return err;
    });
}

class TagCompatibilityNameProvider : public NameProvider {
public:
    // The names are delivered only through `items`; the string array and `argument` are ignored.
    MgErr GetIOControlNames(uint32_t appRef, ConstPStr tagClass, _LStrArray***, OrNull<JqVariantArray***> items, OrNull<const JqVariant*> tag,
                            int32_t flags, OrNull<void*> argument) override
    {
        DBG_REPORT(kDPrintf, "GetIOControlNames tagType=" << DbgFmtPStr(tagClass) << " -- in");
        if (!items)  // as clients ask: a search for instruments, which may hang, would find nothing to give them
            return Component<IAppServerExec>::Get().GetContextFromAppRef(appRef) ? kNoErr : kNotFoundErr;
        return GiveNames(appRef, tagClass, tag, flags, false, [&](TagList& list) { GiveItems(ItemsOf(list, GetTagType(tagClass)), items); });
    }
    // Reports success without writing to the attribute array, so the caller's array stays as it
    // was.
    MgErr GetIOControlAttributes(uint32_t, ConstPStr, OrNull<LStr**>, _LStrArray***, OrNull<const JqVariant*>, OrNull<void*> argument) override
    {
        return kNoErr;
    }
    void ReleasingIOControlNameList(uint32_t appRef, ConstPStr, OrNull<void*> context) override;
    // Nothing is counted, because the only instance is a static object that no registration owns.
    void AddRef() override {}
    void ReleaseRef() override {}
};

// Once a context gives up its names, its target no longer holds a current copy, so the lists have
// to mark that peer as out of date. A context that is gone or has no target is skipped.
void TagCompatibilityNameProvider::ReleasingIOControlNameList(uint32_t appRef, ConstPStr, OrNull<void*>)
{
    const JQContext* context = Component<IAppServerExec>::Get().GetContextFromAppRef(appRef);
    if (const JQTarget* target = context ? context->GetJQTarget() : nullptr)
        MarkTagListsForUpdate(target->URL(), 0);
}

// Fills the caller's array in place, unlike GiveSessions. If a text fails halfway, the array
// already has its new length and the earlier texts.
void GiveTexts(TagList& list, _LStrArray*** names)
{
    const int32_t count = list.FilterCount();
    OrThrow(LStrArrayResize(names, count));
    for (int32_t i = 0; i < count; i++) {
        const std::string& name = list.GetFilterItem(i)->name;
        OrThrow(LStrFromPtr(&(**names)->elements[i], int32_t(name.size()), name.data()));
    }
}

void GiveSessions(TagList& list, JqVariantArray*** items)
{
    const int32_t count = list.FilterCount();
    NewItems made(count);
    for (int32_t i = 0; i < count; i++) {
        const TagRec& record = *list.GetFilterItem(i);
        made.SetText(i, "n", record.name);
        made.SetText(i, "orig", "");
        // A record with flags 0x12000 contains kTagOfInstrument (0x2000) and gives 1; one with
        // 0x10000 gives 2.
        made.SetNumber(i, "f", record.flags & kTagOfInstrument ? 1 : 2);
    }
    made.GiveTo(items);
}

// Translates the class of an instrument into the class whose list holds the open sessions, and
// then asks for that list with all tags included. Either output may be null.
MgErr TagCompatibility_GetOpenSessions(uint32_t appRef, ConstPStr tagClass, OrNull<const JqVariant*> tag, int32_t flags, OrNull<_LStrArray***> names,
                                       OrNull<JqVariantArray***> items)
{
    DBG_REPORT(kDPrintf, "TagCompatibility_GetOpenSessions for " << DbgFmtPStr(tagClass) << " -- in");
    if (!Component<IAppServerExec>::IsProvided())
        return kNotFoundErr;
    const int32_t tagType = GetTagType(tagClass);
    // This only logs. The request goes on, and the next step treats each type other than kIVITag
    // as VISA.
    if (tagType != kIVITag && tagType != kVISATag)
        DBG_REPORT(kDWarn, "Requesting Open Sessions for unsupported tag type");
    const ConstPStr sessions = GetTagClass(tagType == kIVITag ? kIVIOpenSessionsTag : kVISAOpenSessionsTag, TDR());
    return GiveNames(appRef, sessions, tag, flags, true, [&](TagList& list) {
        if (names)
            GiveTexts(list, names);
        if (items)
            GiveSessions(list, items);
    });
}

}  // namespace

// The provider is made on the first call, and later calls return the same pointer.
NameProvider* GetTagCompatibilityNameProvider()
{
    static TagCompatibilityNameProvider provider;
    return &provider;
}

// A result of 1 means that nothing has changed since the same request, and `names` is then
// untouched.
MgErr GetIOControlOpenSessions(uint32_t appRef, ConstPStr visaOrIVIClass, OrNull<const JqVariant*> tag, int32_t flags,
                               OrNull<LStrArrayHandle*> names)
{
    return TagCompatibility_GetOpenSessions(appRef, visaOrIVIClass, tag, flags, names, nullptr);
}

MgErr GetIOControlOpenSessionsEx(uint32_t appRef, ConstPStr visaOrIVIClass, OrNull<const JqVariant*> tag, int32_t flags,
                                 OrNull<JqVariantArray***> items)
{
    return TagCompatibility_GetOpenSessions(appRef, visaOrIVIClass, tag, flags, nullptr, items);
}
