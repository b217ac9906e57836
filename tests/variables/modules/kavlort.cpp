// Stands in for the module that browses the network transport. It has a tree of items, and counts how often each folder is listed.
// Functions that begin with "Browser" are for tests.
#include "hyx/Memory.h"
#include "hyx/Utf8.h"
#include "hyx/osdep/CText.h"
#include "variables/pubsub/KavloBrowser.h"
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <map>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

using namespace fq;
using variable::KavloBrowseItem;

namespace {

struct Item {
    std::u16string name;
    uint16_t kind, flags, access;
    char type;  // 0 if the item doesn't publish its type
};

std::mutex gLock;
std::condition_variable gChanged;
std::map<std::u16string, std::vector<Item>> gFolders;
std::map<std::u16string, int32_t> gListed;
std::u16string gHeld, gHeldInside, gBroken, gEndless;
std::atomic<int32_t> gBrowsers = 0;

std::u16string Wide(const char* text) { return hyx::Utf8ToWide(text, std::strlen(text)).get(); }

class Browser final : public variable::KavloBrowser {
public:
    Browser() { gBrowsers++; }
    void unused0() override {}
    void unused1() override {}
    void release() override
    {
        gBrowsers--;
        delete this;
    }
    int32_t browseTo(const char16_t* location) override
    {
        std::unique_lock hold(gLock);
        m_location = location;
        m_next = 0;
        if (!gFolders.contains(m_location))
            return -1;
        gListed[m_location]++;
        gChanged.notify_all();
        gChanged.wait(hold, [&] { return gHeld != m_location; });
        return 0;
    }
    int32_t getLocation(char16_t** location) override { return *location = hyx::osdep::AllocCountedString(m_location.c_str()), 0; }
    int32_t nextItem(uint32_t fields, KavloBrowseItem* item) override
    {
        std::unique_lock hold(gLock);
        gChanged.wait(hold, [&] { return !m_next || gHeldInside != m_location; });
        const std::vector<Item>& items = gFolders[m_location];
        if (m_next && gBroken == m_location)
            throw std::runtime_error("the line is broken");
        if (m_next == items.size() && gEndless == m_location)
            m_next = 0;
        if (m_next == items.size())
            return -1;
        const Item& next = items[m_next++];
        item->fields = KavloBrowseItem::kName;
        item->name = hyx::osdep::AllocCountedString(next.name.c_str());
        item->kind = next.kind;
        item->flags = next.flags;
        item->access = next.access;
        if (next.type && fields == 0x7FFF) {
            item->fields |= KavloBrowseItem::kTypeData;
            item->typeData = hyx::Allocate(1);
            item->typeDataSize = 1;
            *static_cast<char*>(item->typeData) = next.type;
        }
        return 0;
    }

private:
    std::u16string m_location;
    size_t m_next = 0;
};

}  // namespace

extern "C" {

int32_t NewKavloBrowser(int32_t, int32_t, variable::KavloBrowser** browser) { return *browser = new Browser, 1; }

void BrowserAdd(const char* folder, const char* name, int32_t kind, int32_t flags, int32_t access, char type)
{
    const std::lock_guard hold(gLock);
    gFolders[Wide(folder)].push_back({Wide(name), uint16_t(kind), uint16_t(flags), uint16_t(access), type});
}
void BrowserListed(const char* folder, int32_t* times)
{
    const std::lock_guard hold(gLock);
    *times = gListed[Wide(folder)];
}
void BrowserHold(const char* folder)  // browsing this folder waits until another one is set
{
    const std::lock_guard hold(gLock);
    gHeld = Wide(folder);
    gChanged.notify_all();
}
void BrowserHoldInside(const char* folder)  // the same, but after the first item
{
    const std::lock_guard hold(gLock);
    gHeldInside = Wide(folder);
    gChanged.notify_all();
}
void BrowserBreak(const char* folder)  // browsing this folder fails after the first item
{
    const std::lock_guard hold(gLock);
    gBroken = Wide(folder);
}
void BrowserRepeat(const char* folder)  // lists the items of this folder again and again, without end
{
    const std::lock_guard hold(gLock);
    gEndless = Wide(folder);
}
void BrowserCount(int32_t* browsers) { *browsers = gBrowsers; }

}  // extern "C"
