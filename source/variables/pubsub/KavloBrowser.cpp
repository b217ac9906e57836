#include "variables/pubsub/KavloBrowser.h"
#include "core/DebugStream.h"
#include "core/times/Clock.h"
#include "external/ModuleEntries.h"
#include <atomic>

namespace fq::variable {

void FreeBrowseItem(KavloBrowseItem* item)
{
    if (item->fields & KavloBrowseItem::kName)
        hyx::FreeArray(item->name);
    if (item->fields & KavloBrowseItem::kText24)
        hyx::FreeArray(item->text24);
    if (item->fields & KavloBrowseItem::kText56)
        hyx::FreeArray(item->text56);
    if (item->fields & KavloBrowseItem::kTypeData)
        hyx::Free(item->typeData);
}

// -- The module

namespace {

struct BrowserEntries {
    using NewBrowser = int32_t (*)(int32_t, int32_t, KavloBrowser** browser);  // returns 0 if it fails
    NewBrowser decorated, plain;                                               // a module has the function under one of two names
};

}  // namespace

static constexpr ModuleEntry kEntries[] = {
    {offsetof(BrowserEntries, decorated), "_NewKavloBrowser@12", kOptionalEntry},
    {offsetof(BrowserEntries, plain), "NewKavloBrowser", kOptionalEntry},
};
static constinit ModuleEntries<BrowserEntries> gBrowserLibrary(
    "kavlort.out", kEntries, [](const BrowserEntries& entries) -> MgErr { return entries.decorated || entries.plain ? kNoErr : kResourceNotFoundErr; },
    OpenModuleAnywhere);

static constinit std::atomic<KavloBrowser*> gIdleBrowser = nullptr;
static constinit std::atomic<uint32_t> gLastBrowse = 0;  // when the browser last went to another place, or read the same place again

// Calls the module. An exception counts as a failure.
template <class Call> static int32_t Ask(Call call) { return CallModule(call, int32_t(kBrowseFailedErr)); }

static int32_t NewBrowser(KavloBrowser** browser)
{
    const BrowserEntries* const module = gBrowserLibrary.Get();
    if (!module)
        return kNoPubSubLibraryErr;
    const auto create = module->decorated ? module->decorated : module->plain;
    return CallModule([=] { return create(0, 0, browser); }, 0) && *browser ? int32_t(kNoErr) : kBrowseFailedErr;
}

static void Release(OrNull<KavloBrowser*> browser)
{
    if (browser)
        (void)Ask([=] { return browser->release(), 0; });
}

void UnloadBrowserLibrary()
{
    Release(gIdleBrowser.exchange(nullptr));
    gBrowserLibrary.Unload();
}

// -- Browsing

static hyx::WString LocationOf(KavloBrowser* browser)
{
    char16_t* text = nullptr;
    (void)Ask([&] { return browser->getLocation(&text); });
    const hyx::WString location(text);
    hyx::FreeArray(text);
    return location;
}

// Makes the browser read the place again if what it knows is too old. It forgets a place when it is sent to the root.
static void ForgetWhatIsOld(KavloBrowser* browser, const hyx::WString& wanted)
{
    constexpr uint32_t kMaxAge = 2000;
    const uint32_t now = MilliSecs();
    const bool isThere = LocationOf(browser) == wanted;
    if (isThere && now - gLastBrowse <= kMaxAge)
        return;
    gLastBrowse = now;
    if (!isThere)
        return;
    (void)Ask([=] { return browser->browseTo(u"\\\\"); });
    DBG_REPORT(kDPrintf, "Invalidating Shared Variable dynamic API browse cache");
}

// Delegates, so that the destructor runs even if this constructor throws.
AutoKavloBrowser::AutoKavloBrowser(const hyx::KavloURL& location, JQStatus& status) : AutoKavloBrowser()
{
    if (status.failed())
        return;
    const hyx::WString place = location.toWString();
    m_locationLength = place.size();
    m_browser = gIdleBrowser.exchange(nullptr);
    if (!m_browser)
        status.merge(NewBrowser(&m_browser), true);
    if (status.failed())
        return;
    ForgetWhatIsOld(m_browser, place);
    if (Ask([&] { return m_browser->browseTo(place.c_str()); }) < 0)
        status.raise(kBrowseFailedErr);
}

AutoKavloBrowser::~AutoKavloBrowser()
{
    KavloBrowser* none = nullptr;
    if (m_browser && !gIdleBrowser.compare_exchange_strong(none, m_browser))
        Release(m_browser);
}

// Frees the item's texts. They can have any length, and aren't needed here, but would be kept as long as the item.
static void DropTexts(KavloBrowseItem* item)
{
    constexpr uint32_t kTexts = KavloBrowseItem::kText24 | KavloBrowseItem::kText56;
    KavloBrowseItem texts = *item;
    texts.fields &= kTexts;
    FreeBrowseItem(&texts);
    item->fields &= ~kTexts;
}

bool AutoKavloBrowser::Next(Fields fields, KavloBrowseItem* item, JQStatus& status)
{
    constexpr int32_t kThrew = INT32_MIN;
    const int32_t result = CallModule([&] { return m_browser->nextItem(fields, item); }, kThrew);
    if (result == kThrew)
        status.raise(kBrowseFailedErr);
    if (result < 0)
        return false;
    DropTexts(item);
    const size_t nameLength = item->fields & KavloBrowseItem::kName && item->name ? std::char_traits<char16_t>::length(item->name) : 0;
    m_listed.Add(m_locationLength + nameLength, item->fields & KavloBrowseItem::kTypeData ? item->typeDataSize : 0, status);
    return !status.failed();
}

}  // namespace fq::variable
