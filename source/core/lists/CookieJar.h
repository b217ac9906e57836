// Cookies are the 32-bit numbers that stand for objects: every refnum that compiled programs and clients hold
// is one. A jar resolves its cookies to a small record, usually one pointer, and tells stale ones: a cookie
// carries a generation, so that it stops resolving when its place is used again. 0 is never a cookie.
//
// Any thread may call anything here at any time, except that a jar must not be disposed while others use it.
// A look-up copies the record out; the object behind it belongs to the jar's users: another thread may dispose
// the cookie right after the look-up. Where that matters take a reference-counted jar and hold the cookie.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <type_traits>

struct MCJarRec;
using MCJar = MCJarRec*;

// A jar has room for 1024 times 1024 live cookies.
constexpr int32_t kMaxCookies = 1 << 20;
constexpr uint32_t kMaxCookieInfo = 1 << 20;

struct MCCookieArray {
    int32_t count;
    uint32_t cookies[1];
};

// Results are 0, or kArgErr for a null jar and for what is no live cookie of the jar; nothing is written then.
extern "C" {
OUTSIDE_API MCJar MCNewJar();                       // for one pointer a cookie; null: no memory, like the next two
// infoSize: bytes a cookie, from 0 to kMaxCookieInfo.
OUTSIDE_API MCJar MCNewBigJar(uint32_t infoSize);
MCJar MCNewJarEx(uint32_t infoSize, Bool32 refCounted);  // at most kMaxCookieInfo bytes a cookie
MgErr MCDisposeJar(OrNull<MCJar> jar);  // with the cookies that are still live; null is fine
uint32_t MCNewCookie(MCJar jar, const void* info);  // 0: no memory, or the jar is full
MgErr MCDisposeCookie(MCJar jar, uint32_t cookie, OrNull<void*> infoOut);
// cookie: any number, of which is asked whether it is a live cookie: also 0, and one that has gone.
int32_t MCIsACookie(OrNull<MCJar> jar, uint32_t cookie);
MgErr MCGetCookieInfo(MCJar jar, uint32_t cookie, void* infoOut);
MgErr MCSetCookieInfo(MCJar jar, uint32_t cookie, const void* info);
// The address stays readable until the jar is disposed, but the record there may end or change at any time.
OUTSIDE_API MgErr MCGetCookieInfoPtr(MCJar jar, uint32_t cookie, void** infoPtr);
uint32_t MCGetCookieForInfo(MCJar jar, const void* info);  // the first in the jar's order, 0 when there is none
// Fills a handle, made when *list is null, with every live cookie in the jar's order. Also kMemErr.
MgErr MCGetCookieList(MCJar jar, MCCookieArray*** list);
MgErr MCJarSize(MCJar jar, int32_t* count);
}

// A snapshot of a jar's cookies.
class CookieList {
public:
    CookieList() = default;
    ~CookieList();
    CookieList(const CookieList&) = delete;
    CookieList& operator=(const CookieList&) = delete;

    int32_t Count() const { return m_array ? (*m_array)->count : 0; }
    uint32_t At(int32_t i) const { return Holds(i) ? (*m_array)->cookies[i] : 0; }  // 0 outside the list
    MgErr Set(int32_t i, uint32_t cookie);  // kArgErr outside the list
    // New entries are 0. kArgErr below 0; kMemErr leaves the list empty.
    [[nodiscard]] MgErr Resize(int32_t count);

private:
    friend class BaseCookieJar;
    bool Holds(int32_t i) const { return i >= 0 && i < Count(); }  // any number

    MCCookieArray** m_array = nullptr;
};

// A jar object can be a global: it needs no construction at run time and is empty until Create. Its end leaves
// the jar alone, because threads may still use it while the process ends; Dispose frees it.
class BaseCookieJar {
public:
    constexpr BaseCookieJar() = default;
    virtual ~BaseCookieJar() = default;
    BaseCookieJar(const BaseCookieJar&) = delete;
    BaseCookieJar& operator=(const BaseCookieJar&) = delete;

    [[nodiscard]] MgErr Create(uint32_t infoSize, bool refCounted);  // kMemErr
    MgErr Dispose();
    bool IsValid() const { return m_jar != nullptr; }
    MCJar GetJar() const { return m_jar; }
    MgErr Size(int32_t* count) const { return MCJarSize(m_jar, count); }
    int32_t Size() const;
    bool IsACookie(uint32_t cookie) const { return MCIsACookie(m_jar, cookie) != 0; }
    MgErr GetCookieList(CookieList& list) const;  // empty after an error

protected:
    int32_t AcquireCookieInfo(uint32_t cookie, void* infoOut);
    int32_t ReleaseCookie(uint32_t cookie);

private:
    MCJar m_jar = nullptr;
};

template <class T> class CookieJar : public BaseCookieJar {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    [[nodiscard]] MgErr Create() { return BaseCookieJar::Create(sizeof(T), false); }
    uint32_t NewCookie(const T& info) { return MCNewCookie(GetJar(), &info); }
    MgErr DisposeCookie(uint32_t cookie, OrNull<T*> infoOut = nullptr) { return MCDisposeCookie(GetJar(), cookie, infoOut); }
    [[nodiscard]] MgErr GetCookieInfo(uint32_t cookie, T* infoOut) const { return MCGetCookieInfo(GetJar(), cookie, infoOut); }
    MgErr SetCookieInfo(uint32_t cookie, const T& info) { return MCSetCookieInfo(GetJar(), cookie, &info); }
    uint32_t GetCookieForInfo(const T& info) const { return MCGetCookieForInfo(GetJar(), &info); }
};

// Its cookies are counted: a new one has one reference, and the last release disposes it. Who holds a reference
// may use the object; the one whose ReleaseCookie returns 1 destroys it, and nobody can acquire it any more.
template <class T> class RefCountedCookieJar : public CookieJar<T> {
public:
    [[nodiscard]] MgErr Create() { return BaseCookieJar::Create(sizeof(T), true); }
    // 1: a reference was taken. 0: not a live cookie, and *infoOut is cleared.
    [[nodiscard]] int32_t AcquireCookieInfo(uint32_t cookie, T* infoOut)
    {
        *infoOut = T();
        return BaseCookieJar::AcquireCookieInfo(cookie, infoOut);
    }
    // The number of references before the call; 0 when the cookie was not live.
    int32_t ReleaseCookie(uint32_t cookie) { return BaseCookieJar::ReleaseCookie(cookie); }
};
