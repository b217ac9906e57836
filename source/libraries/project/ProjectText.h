// Text in the many forms that projects and libraries meet it, and text that is a path too.
#pragma once
#include "files/paths/PathRef.h"
#include "hyx/StringBase.h"
#include "text/strings/LString.h"
#include <memory>

// One narrow text. What it hands out stays its own, until the same getter is called again, the text changes or it goes.
// A setter that gets null keeps the old text. Those with a result: kMemErr, and then there is no text.
class CProjectStringHell {
public:
    CProjectStringHell() = default;
    CProjectStringHell(OrNull<const char*> text) { SetFromCString(text); }
    CProjectStringHell(int32_t listId, int32_t number);  // from the engine's own texts; empty when there is none
    explicit CProjectStringHell(OrNull<LStrHandle> text);
    explicit CProjectStringHell(OrNull<const char16_t*> text) { (void)SetFromWide(text); }
    explicit CProjectStringHell(const fq::hyx::WString& text) { (void)SetFromWide(text.c_str()); }
    CProjectStringHell(const CProjectStringHell&) = delete;
    CProjectStringHell& operator=(const CProjectStringHell&) = delete;
    virtual ~CProjectStringHell();

    void SetFromCString(OrNull<const char*> text, int32_t lengthOrAll = -1);  // -1: up to its end
    void SetFromPStr(OrNull<ConstPStr> text);
    [[nodiscard]] MgErr SetFromLStrHandle(OrNull<LStrHandle> text);  // null is an empty text here
    [[nodiscard]] MgErr SetFromLStr(OrNull<const LStr*> text);
    [[nodiscard]] MgErr SetFromWide(OrNull<const char16_t*> text);

    // The path's text and, where asked for, its last name. False: no path or an empty one, and the target stays.
    static bool SetFromPath(OrNull<ConstPath> path, CProjectStringHell* target, OrNull<PStr> name);

    const char* CStr() const { return m_text.get(); }  // null: nothing stored
    int32_t Length() const;
    ConstPStr GetPStr();         // never null, unless memory is exhausted
    LStrHandle GetLStr();        // null: memory is exhausted
    LStrHandle* GetLStrRef();    // null: nothing stored, or memory is exhausted
    fq::hyx::WString ToWide() const;

private:
    [[nodiscard]] MgErr Store(const void* text, int32_t length);

    std::unique_ptr<char[]> m_text;
    std::unique_ptr<uint8_t[]> m_pstr;
    LStrHandle m_lstr = nullptr;
    LStrHandle m_lstrOfRef = nullptr;
};

// A place as text and as a path; each is made from the other when it is asked for.
class ProjectLocation {
public:
    ProjectLocation() = default;
    explicit ProjectLocation(OrNull<const char16_t*> text) : m_text(text), m_textIsValid(true) {}
    ProjectLocation(const ProjectLocation&) = delete;
    ProjectLocation& operator=(const ProjectLocation&) = delete;
    ~ProjectLocation();

    void SetPath(OrNull<ConstPath> path);  // null: none
    ConstPath GetPath();           // null: the text names none
    fq::hyx::WString ToFileSystemText();
    fq::hyx::WString GetWideText();

private:
    CProjectStringHell m_text;
    Path m_path = nullptr;
    bool m_textIsValid = false;
};

// Text that an interface handed out: OwnedText label; item->GetLabel(label.Out());
class OwnedText {
public:
    OwnedText() = default;
    OwnedText(const OwnedText&) = delete;
    OwnedText& operator=(const OwnedText&) = delete;
    ~OwnedText() { fq::hyx::FreeArray(m_text); }

    char16_t** Out()  // drops the text that it holds
    {
        fq::hyx::FreeArray(m_text);
        m_text = nullptr;
        return &m_text;
    }
    const char16_t* Get() const { return fq::hyx::EmptyIfNull(m_text); }  // never null
    explicit operator bool() const { return m_text; }

private:
    char16_t* m_text = nullptr;
};
