/*
 * Holds a text or a location and converts it on request. CProjectStringHell keeps one
 * zero-terminated copy, which its setters replace through Store and its getters turn into Pascal,
 * L or wide strings. The Pascal and L strings belong to the object, and a repeated call of the
 * same getter replaces them. ProjectLocation holds a path, a text or both, and derives the missing
 * one when asked; m_textIsValid tells whether the text may be used.
 */
#include "libraries/project/ProjectText.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/MGAppInterface.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "hyx/Exception.h"
#include "libraries/project/ProjectXml.h"
#include <algorithm>
#include <cstring>
#include <utility>

using fq::hyx::WString;

CProjectStringHell::CProjectStringHell(int32_t listId, int32_t number)
{
    // A Pascal string has a length byte and at most 255 characters. If there is no application or
    // the string isn't found, the object has no text.
    uint8_t text[256];
    if (gMGApp && RGetIndString(gMGApp->GetJQRsrcFileRefNum(), text, listId, number) == kNoErr)
        SetFromPStr(text);
}

CProjectStringHell::CProjectStringHell(OrNull<LStrHandle> text)
{
    if (LHStrLen(text) > 0 && SetFromLStr(*text))
        DBG_REPORT(kDWarnInternal, "new failed.");
}

CProjectStringHell::~CProjectStringHell()
{
    DSDisposeHandle(m_lstr);
    DSDisposeHandle(m_lstrOfRef);
}

// One extra byte holds the terminator. If memory runs out, the old text is dropped as well and
// kMemErr is returned.
MgErr CProjectStringHell::Store(const void* text, int32_t length)
{
    // The old text is deleted last, because the new one may be part of it.
    std::unique_ptr<char[]> copy(new (std::nothrow) char[length + 1]);
    if (copy) {
        std::memcpy(copy.get(), text, length);
        copy[length] = 0;
    }
    m_text.swap(copy);
    return m_text ? kNoErr : kMemErr;
}

// A negative length means everything up to the terminator. A null text leaves the present one
// unchanged.
void CProjectStringHell::SetFromCString(OrNull<const char*> text, int32_t lengthOrAll)
{
    if (text && Store(text, lengthOrAll < 0 ? StrLen(text) : lengthOrAll))
        DBG_REPORT(kDWarnInternal, "new failed.");
}

void CProjectStringHell::SetFromPStr(OrNull<ConstPStr> text)
{
    if (text && Store(text + 1, text[0]))
        DBG_REPORT(kDWarnInternal, "new failed.");
}

MgErr CProjectStringHell::SetFromLStrHandle(OrNull<LStrHandle> text)
{
    // A null handle empties the text, whereas a handle to a null string leaves it unchanged.
    return text ? SetFromLStr(*text) : Store("", 0);
}

MgErr CProjectStringHell::SetFromLStr(OrNull<const LStr*> text) { return text ? Store(text->str, text->cnt) : kNoErr; }

// Characters that the system's encoding lacks stay UTF-8, as in flattened paths: with question marks, several names would become one.
MgErr CProjectStringHell::SetFromWide(OrNull<const char16_t*> text)
{
    if (!text)
        return kNoErr;
    try {
        std::string narrow;
        if (!NarrowText(text, &narrow)) {
            narrow.clear();
            AppendUtf8(&narrow, text);
        }
        return Store(narrow.data(), int32_t(narrow.size()));
    } catch (const std::exception& failure) {
        // Drops the old text, so that after a failure it can't pass for the new one.
        m_text.reset();
        return dynamic_cast<const std::bad_alloc*>(&failure) ? kMemErr : kArgErr;
    }
}

// If there is no usable path, returns false and leaves the target unchanged, but still empties the
// name.
bool CProjectStringHell::SetFromPath(OrNull<ConstPath> path, CProjectStringHell* target, OrNull<PStr> name)
{
    if (name)
        name[0] = 0;
    if (!FIsAPath(path) || FIsEmptyPath(path))
        return false;
    if (name)
        FNamePtr(path, name);
    char** text = PathToCString(path);
    if (!text) {
        DBG_REPORT(kDWarnInternal, "PathToCString failed.");
        return false;
    }
    target->SetFromCString(*text);
    DSDisposeHandle(text);
    return true;
}

// Counts up to the first zero byte, so an L string with a zero inside appears shorter here than it
// was stored.
int32_t CProjectStringHell::Length() const { return m_text ? StrLen(m_text.get()) : 0; }

ConstPStr CProjectStringHell::GetPStr()
{
    static constexpr uint8_t kEmpty[] = {0};
    if (!m_text)
        return kEmpty;
    // The pointer from an earlier call becomes invalid here. Callers get null if memory runs out.
    m_pstr.reset(new (std::nothrow) uint8_t[256]);
    if (m_pstr)
        CToPStr(m_text.get(), m_pstr.get());
    else
        DBG_REPORT(kDWarnInternal, "new failed.");
    return m_pstr.get();
}

// Without a text this gives an empty L string, unlike GetLStrRef, which gives null.
LStrHandle CProjectStringHell::GetLStr()
{
    const int32_t length = Length();
    auto text = reinterpret_cast<LStrHandle>(DSNewHandle(kLStrHeader + length));
    if (text) {
        (*text)->cnt = length;
        std::copy_n(m_text.get(), length, (*text)->str);
    }
    DSDisposeHandle(std::exchange(m_lstr, text));
    return m_lstr;
}

LStrHandle* CProjectStringHell::GetLStrRef()
{
    if (!m_text)
        return nullptr;
    // This handle is separate from that of GetLStr, so neither getter disposes of the other's
    // result.
    DSDisposeHandle(std::exchange(m_lstrOfRef, nullptr));
    return SetLStrHandleText(&m_lstrOfRef, m_text.get(), Length()) ? nullptr : &m_lstrOfRef;
}

WString CProjectStringHell::ToWide() const { return WString(m_text.get()); }

ProjectLocation::~ProjectLocation() { FDestroyPath(&m_path); }

void ProjectLocation::SetPath(OrNull<ConstPath> path)
{
    // Copied before the old path is destroyed, because the argument may be that very path. If
    // copying fails, the location has no path.
    Path copy = nullptr;
    if (path && path->CopyToPath(&copy))
        DBG_REPORT(kDWarnInternal, "new failed.");
    FDestroyPath(&m_path);
    m_path = copy;
    m_textIsValid = false;
}

ConstPath ProjectLocation::GetPath()
{
    // Parses the text only if there is no path yet. A failed attempt leaves the path null, so the
    // next call tries again. The result belongs to this object.
    if (!m_path && m_textIsValid && m_text.CStr() && FTextToPath(m_text.CStr(), m_text.Length(), &m_path))
        FDestroyPath(&m_path);
    return m_path;
}

WString ProjectLocation::ToFileSystemText()
{
    LStrHandle text = nullptr;
    if (FPathToFileSystemDSString(GetPath(), &text))
        return WString();
    CProjectStringHell narrow(text);
    // Takes its own copy, so the handle can be disposed of at once.
    DSDisposeHandle(text);
    return narrow.ToWide();
}

WString ProjectLocation::GetWideText()
{
    if (!m_textIsValid) {
        // SetFromPath doesn't touch its target for a null or empty path, so without this line the
        // text of an earlier path would remain.
        m_text.SetFromCString("");
        CProjectStringHell::SetFromPath(m_path, &m_text, nullptr);
        m_textIsValid = true;
    }
    return m_text.ToWide();
}
