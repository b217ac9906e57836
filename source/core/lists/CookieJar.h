// Cookies are 32-bit numbers that stand for objects: every refnum that compiled programs and clients hold is one. A
// jar maps each of its cookies to a small record, usually one pointer. A cookie contains a generation number, so a
// stale cookie is recognised even if its slot is used again. 0 is never a cookie.
//
// Any thread may call any function here at any time, but a jar must not be disposed while other threads use it. A
// look-up copies the record. The object that it points to belongs to the jar's users: another thread may dispose the
// cookie right after the look-up. Where that matters, use a reference-counted jar and hold a reference to the cookie.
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

// These functions return 0, or kArgErr for a null jar or a cookie that isn't live in the jar. On an error they write
// nothing.
extern "C" {
OUTSIDE_API MCJar MCNewJar();                       // one pointer for each cookie. Each MCNew...Jar returns null if memory is exhausted
// infoSize is the number of bytes for each cookie, from 0 to kMaxCookieInfo.
OUTSIDE_API MCJar MCNewBigJar(uint32_t infoSize);
MCJar MCNewJarEx(uint32_t infoSize, Bool32 refCounted);  // at most kMaxCookieInfo bytes for each cookie
MgErr MCDisposeJar(OrNull<MCJar> jar);  // also disposes its live cookies; null does nothing
uint32_t MCNewCookie(MCJar jar, const void* info);  // returns 0 if memory is exhausted or the jar is full
MgErr MCDisposeCookie(MCJar jar, uint32_t cookie, OrNull<void*> infoOut);
// Returns whether the number is a live cookie of the jar. Accepts any number, also 0.
int32_t MCIsACookie(OrNull<MCJar> jar, uint32_t cookie);
MgErr MCGetCookieInfo(MCJar jar, uint32_t cookie, void* infoOut);
MgErr MCSetCookieInfo(MCJar jar, uint32_t cookie, const void* info);
// Gives the address of the record. It can be read until the jar is disposed, but the record there may change or
// become invalid at any time.
OUTSIDE_API MgErr MCGetCookieInfoPtr(MCJar jar, uint32_t cookie, void** infoPtr);
uint32_t MCGetCookieForInfo(MCJar jar, const void* info);  // the first match in the jar's order; 0 if there is none
// Writes every live cookie, in the jar's order, to the handle *list, which is created if it is null. May also return
// kMemErr.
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
    uint32_t At(int32_t i) const { return Holds(i) ? (*m_array)->cookies[i] : 0; }  // returns 0 for an index outside the list
    MgErr Set(int32_t i, uint32_t cookie);  // returns kArgErr for an index outside the list
    // New entries are 0. Returns kArgErr for a negative count. Returns kMemErr if memory is exhausted; the list is
    // then empty.
    [[nodiscard]] MgErr Resize(int32_t count);

private:
    friend class BaseCookieJar;
    bool Holds(int32_t i) const { return i >= 0 && i < Count(); }  // accepts any number

    MCCookieArray** m_array = nullptr;
};

// A jar object can be a global variable: it needs no construction at run time and is empty until Create. The
// destructor doesn't free the jar, because threads may still use it while the process ends; Dispose does.
class BaseCookieJar {
public:
    constexpr BaseCookieJar() = default;
    virtual ~BaseCookieJar() = default;
    BaseCookieJar(const BaseCookieJar&) = delete;
    BaseCookieJar& operator=(const BaseCookieJar&) = delete;

    [[nodiscard]] MgErr Create(uint32_t infoSize, bool refCounted);  // returns kMemErr if memory is exhausted
    MgErr Dispose();
    bool IsValid() const { return m_jar != nullptr; }
    MCJar GetJar() const { return m_jar; }
    MgErr Size(int32_t* count) const { return MCJarSize(m_jar, count); }
    int32_t Size() const;
    bool IsACookie(uint32_t cookie) const { return MCIsACookie(m_jar, cookie) != 0; }
    MgErr GetCookieList(CookieList& list) const;  // after an error the list is empty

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

// A jar with reference counts. A new cookie has one reference, and the last release disposes the cookie. Holding a
// reference keeps the object usable. The caller whose ReleaseCookie returns 1 must destroy the object; no other
// thread can acquire it any more.
template <class T> class RefCountedCookieJar : public CookieJar<T> {
public:
    [[nodiscard]] MgErr Create() { return BaseCookieJar::Create(sizeof(T), true); }
    // Returns 1 if it took a reference, or 0 if the cookie isn't live; *infoOut is then cleared.
    [[nodiscard]] int32_t AcquireCookieInfo(uint32_t cookie, T* infoOut)
    {
        *infoOut = T();
        return BaseCookieJar::AcquireCookieInfo(cookie, infoOut);
    }
    // Returns the number of references before the call, or 0 if the cookie wasn't live.
    int32_t ReleaseCookie(uint32_t cookie) { return BaseCookieJar::ReleaseCookie(cookie); }
};
