#include "core/lists/CookieJar.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Atomic.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "platform/Host.h"
#include <atomic>
#include <cstring>

// A cookie has a generation from 1 to 4095 in its high 12 bits, and the index of its entry in the low 20. So no cookie is below 0x100000.
static constexpr uint32_t kIndexBits = 20;
static constexpr uint32_t kIndexMask = (1 << kIndexBits) - 1;
static constexpr uint32_t kGenerationMask = 0xFFF;
static constexpr uint32_t kPageEntries = 1024;
static_assert(kMaxCookies == kIndexMask + 1);

namespace {

// An entry, followed in memory by its information. Look-ups read entries without the jar's lock. So the cookie is cleared before
// the information is removed, and set after new information was stored.
struct Entry {
    std::atomic<uint32_t> cookie;  // 0 if the entry is free
    union {
        int32_t refCount;
        uint32_t nextFree;  // only in a free entry
    };
    void* Info() { return this + 1; }
    std::atomic<uint32_t>& InfoWord() { return *static_cast<std::atomic<uint32_t>*>(Info()); }
};
static_assert(sizeof(Entry) == 8);  // keeps records with 64-bit fields aligned

}  // namespace

// Pages never move, and exist as long as the jar. This makes look-ups without the lock safe.
struct MCJarRec {
    ThMutex rights;
    uint32_t generation;  // generation of the next cookie
    uint32_t infoSize;
    uint32_t entrySize;
    uint32_t firstFree;   // kMaxCookies if the jar is full
    int32_t count;
    int32_t refCounted;
    std::atomic<uint8_t*> pages[kMaxCookies / kPageEntries];
};

// Returns null if the entry's page doesn't exist yet.
static Entry* EntryAt(MCJar jar, uint32_t index)
{
    uint8_t* page = LoadFirst(jar->pages[index / kPageEntries]);
    return page ? reinterpret_cast<Entry*>(page + index % kPageEntries * jar->entrySize) : nullptr;
}

// Returns null if the cookie isn't in use. Programs refer to nearly everything by cookies, so this function is always inlined.
[[gnu::always_inline]] static inline Entry* FindEntry(OrNull<MCJar> jar, uint32_t cookie)
{
    if (!jar || cookie <= kIndexMask)
        return nullptr;
    Entry* entry = EntryAt(jar, cookie & kIndexMask);
    return entry && LoadFirst(entry->cookie) == cookie ? entry : nullptr;
}

static void StoreInfo(MCJar jar, Entry* entry, const void* info)
{
    if (jar->infoSize != sizeof(uint32_t)) {
        std::memcpy(entry->Info(), info, jar->infoSize);
        return;
    }
    uint32_t word;
    std::memcpy(&word, info, sizeof word);
    entry->InfoWord().store(word, std::memory_order_relaxed);
}

// Call the following functions only with the jar's lock held.

static bool AddPage(MCJar jar, uint32_t pageNumber)
{
    auto* page = static_cast<uint8_t*>(DSNewPClr(kPageEntries * jar->entrySize));
    if (!page)
        return false;
    uint32_t next = pageNumber * kPageEntries;
    for (uint32_t slot = 0; slot < kPageEntries; slot++)
        reinterpret_cast<Entry*>(page + slot * jar->entrySize)->nextFree = ++next;
    jar->pages[pageNumber].store(page, std::memory_order_release);
    return true;
}

static uint32_t NextGeneration(MCJar jar)
{
    uint32_t generation = jar->generation;
    jar->generation = generation == kGenerationMask ? 1 : generation + 1;
    return generation;
}

static void FreeEntry(MCJar jar, Entry* entry)
{
    uint32_t index = entry->cookie.load(std::memory_order_relaxed) & kIndexMask;
    entry->cookie.store(0, std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_release);
    static constexpr uint32_t kNothing = 0;
    if (jar->infoSize == sizeof kNothing)
        StoreInfo(jar, entry, &kNothing);
    else
        ClearMem(entry->Info(), jar->infoSize);
    entry->nextFree = jar->firstFree;
    jar->firstFree = index;
    jar->count--;
}

// Calls visit(entry) for each entry in use until one call returns false.
template <class Visit> static void ForEachLiveEntry(MCJar jar, Visit visit)
{
    int32_t left = jar->count;
    for (uint32_t index = 0; left > 0; index++) {
        Entry* entry = EntryAt(jar, index);
        if (!entry->cookie.load(std::memory_order_relaxed))
            continue;
        if (!visit(entry))
            return;
        left--;
    }
}

// Returns a different start for each jar and each run of the engine. So cookies of other jars or of another engine are mostly invalid here.
static uint32_t FirstGeneration()
{
    static constinit std::atomic<uint32_t> next = 0;
    static const uint32_t start = [] {
        try {
            return SystemRandom();
        } catch (const std::exception&) {
            return MilliSecs();
        }
    }();
    constexpr uint32_t kStep = 0x9E3779B1;  // from the golden ratio: keeps the starts of many jars far apart
    const uint32_t generation = (start + next.fetch_add(kStep, std::memory_order_relaxed)) >> kIndexBits;
    return generation ? generation : 1;
}

MCJar MCNewJar() { return MCNewJarEx(sizeof(void*), false); }
MCJar MCNewBigJar(uint32_t infoSize) { return MCNewJarEx(infoSize, false); }

MCJar MCNewJarEx(uint32_t infoSize, Bool32 refCounted)
{
    if (infoSize > kMaxCookieInfo)
        return nullptr;
    auto* jar = static_cast<MCJar>(DSNewPClr(sizeof(MCJarRec)));
    if (!jar)
        return nullptr;
    jar->generation = FirstGeneration();
    jar->infoSize = infoSize;
    jar->entrySize = sizeof(Entry) + ((infoSize + 7) & ~7u);
    jar->refCounted = refCounted;
    if (ThMutexCreate(&jar->rights, "JarRights") || !AddPage(jar, 0)) {
        MCDisposeJar(jar);
        return nullptr;
    }
    return jar;
}

MgErr MCDisposeJar(OrNull<MCJar> jar)
{
    if (!jar)
        return kNoErr;
    if (jar->count > 0)
        DBG_REPORT(kDPrintf, "Disposing jar with " << jar->count << " cookies remaining");
    ThMutexDestroy(jar->rights);
    for (auto& page : jar->pages)
        if (uint8_t* entries = page.load(std::memory_order_relaxed))
            DSDisposePtr(entries);
    DSDisposePtr(jar);
    return kNoErr;
}

uint32_t MCNewCookie(MCJar jar, const void* info)
{
    if (!jar)
        return 0;
    ThMutexHolder lock(jar->rights);
    uint32_t index = jar->firstFree;
    if (index == kMaxCookies || (!EntryAt(jar, index) && !AddPage(jar, index / kPageEntries)))
        return 0;
    Entry* entry = EntryAt(jar, index);
    jar->firstFree = entry->nextFree;
    entry->refCount = 1;
    StoreInfo(jar, entry, info);
    uint32_t cookie = NextGeneration(jar) << kIndexBits | index;
    entry->cookie.store(cookie, std::memory_order_release);
    jar->count++;
    return cookie;
}

MgErr MCDisposeCookie(MCJar jar, uint32_t cookie, OrNull<void*> infoOut)
{
    ThMutexHolder lock(jar ? jar->rights : nullptr);
    Entry* entry = FindEntry(jar, cookie);
    if (!entry)
        return kArgErr;
    if (infoOut)
        std::memcpy(infoOut, entry->Info(), jar->infoSize);
    FreeEntry(jar, entry);
    return kNoErr;
}

int32_t MCIsACookie(OrNull<MCJar> jar, uint32_t cookie) { return FindEntry(jar, cookie) != nullptr; }

// Copies longer information, which needs the lock because another thread may change it meanwhile. This is a separate function so
// that look-ups in most jars, which store one word, need no stack frame.
[[gnu::noinline]] static MgErr CopyLongInfo(MCJar jar, uint32_t cookie, void* infoOut)
{
    ThMutexHolder lock(jar->rights);
    Entry* entry = FindEntry(jar, cookie);
    if (!entry)
        return kArgErr;
    std::memcpy(infoOut, entry->Info(), jar->infoSize);
    return kNoErr;
}

MgErr MCGetCookieInfo(MCJar jar, uint32_t cookie, void* infoOut)
{
    Entry* entry = FindEntry(jar, cookie);
    if (!entry)
        return kArgErr;
    if (jar->infoSize != sizeof(uint32_t))
        return CopyLongInfo(jar, cookie, infoOut);
    uint32_t word = LoadFirst(entry->InfoWord());
    // If the entry was disposed meanwhile, the word may belong to another cookie.
    if (entry->cookie.load(std::memory_order_relaxed) != cookie)
        return kArgErr;
    std::memcpy(infoOut, &word, sizeof word);
    return kNoErr;
}

MgErr MCSetCookieInfo(MCJar jar, uint32_t cookie, const void* info)
{
    ThMutexHolder lock(jar ? jar->rights : nullptr);
    Entry* entry = FindEntry(jar, cookie);
    if (!entry)
        return kArgErr;
    StoreInfo(jar, entry, info);
    return kNoErr;
}

MgErr MCGetCookieInfoPtr(MCJar jar, uint32_t cookie, void** infoPtr)
{
    Entry* entry = FindEntry(jar, cookie);
    *infoPtr = entry ? entry->Info() : nullptr;
    return entry ? kNoErr : kArgErr;
}

uint32_t MCGetCookieForInfo(MCJar jar, const void* info)
{
    if (!jar)
        return 0;
    ThMutexHolder lock(jar->rights);
    uint32_t cookie = 0;
    ForEachLiveEntry(jar, [&](Entry* entry) {
        if (std::memcmp(entry->Info(), info, jar->infoSize) == 0)
            cookie = entry->cookie.load(std::memory_order_relaxed);
        return !cookie;
    });
    return cookie;
}

MgErr MCGetCookieList(MCJar jar, MCCookieArray*** list)
{
    if (!jar)
        return kArgErr;
    ThMutexHolder lock(jar->rights);
    if (MgErr err = DSSetHandleSizeOrNewHandle(list, sizeof(int32_t) + jar->count * sizeof(uint32_t)))
        return err;
    MCCookieArray* array = **list;
    array->count = 0;
    ForEachLiveEntry(jar, [&](Entry* entry) {
        array->cookies[array->count++] = entry->cookie.load(std::memory_order_relaxed);
        return true;
    });
    return kNoErr;
}

MgErr MCJarSize(MCJar jar, int32_t* count)
{
    if (!jar || !count)
        return kArgErr;
    *count = __atomic_load_n(&jar->count, __ATOMIC_RELAXED);  // the lock wouldn't help: the count can change right after it is released
    return kNoErr;
}

CookieList::~CookieList() { DSDisposeHandle(m_array); }

MgErr CookieList::Set(int32_t i, uint32_t cookie)
{
    if (!Holds(i))
        return kArgErr;
    (*m_array)->cookies[i] = cookie;
    return kNoErr;
}

MgErr CookieList::Resize(int32_t count)
{
    if (count < 0)
        return kArgErr;
    MgErr err = kNoErr;
    if (count > kMaxCookies)
        err = kMemErr;
    else if (count > 0)
        err = DSResizeHandleClr(&m_array, sizeof(int32_t) + count * sizeof(uint32_t));
    if (count == 0 || err)
        DSDisposeHandleAndClear(&m_array);
    else
        (*m_array)->count = count;
    return err;
}

MgErr BaseCookieJar::Create(uint32_t infoSize, bool refCounted)
{
    m_jar = MCNewJarEx(infoSize, refCounted);
    return m_jar ? kNoErr : kMemErr;
}

MgErr BaseCookieJar::Dispose()
{
    MCJar jar = m_jar;
    m_jar = nullptr;
    return MCDisposeJar(jar);
}

int32_t BaseCookieJar::Size() const
{
    int32_t count = 0;
    (void)Size(&count);  // a jar that was never created has size 0
    return count;
}

MgErr BaseCookieJar::GetCookieList(CookieList& list) const
{
    MgErr err = MCGetCookieList(m_jar, &list.m_array);
    if (err)
        DSDisposeHandleAndClear(&list.m_array);
    return err;
}

// Both functions change the count of references under the jar's lock. Otherwise the entry could
// be disposed and reused after the cookie was checked.

int32_t BaseCookieJar::AcquireCookieInfo(uint32_t cookie, void* infoOut)
{
    if (!m_jar)
        return 0;
    ThMutexHolder lock(m_jar->rights);
    Entry* entry = FindEntry(m_jar, cookie);
    if (!entry || !m_jar->refCounted)
        return 0;
    entry->refCount++;
    std::memcpy(infoOut, entry->Info(), m_jar->infoSize);
    return 1;
}

int32_t BaseCookieJar::ReleaseCookie(uint32_t cookie)
{
    if (!m_jar)
        return 0;
    ThMutexHolder lock(m_jar->rights);
    Entry* entry = FindEntry(m_jar, cookie);
    if (!entry || !m_jar->refCounted)
        return 0;
    int32_t before = entry->refCount--;
    if (before == 1)
        FreeEntry(m_jar, entry);
    return before;
}
