// Converts between the kinds of text that projects and libraries use, and between text and paths.
#pragma once
#include "files/paths/PathRef.h"
#include "hyx/StringBase.h"
#include "text/strings/LString.h"
#include <memory>

// A text that can be read in several forms. Returned pointers belong to this object. They are valid until the same
// getter is called again, the text changes, or the object is deleted. Setters ignore null, unless their comment says
// otherwise. After kMemErr there is no text.
class CProjectStringHell {
public:
    CProjectStringHell() = default;
    CProjectStringHell(OrNull<const char*> text) { SetFromCString(text); }
    CProjectStringHell(int32_t listId, int32_t number);  // reads the engine's own texts; empty if there is none
    explicit CProjectStringHell(OrNull<LStrHandle> text);
    explicit CProjectStringHell(OrNull<const char16_t*> text) { (void)SetFromWide(text); }
    explicit CProjectStringHell(const fq::hyx::WString& text) { (void)SetFromWide(text.c_str()); }
    CProjectStringHell(const CProjectStringHell&) = delete;
    CProjectStringHell& operator=(const CProjectStringHell&) = delete;
    virtual ~CProjectStringHell();

    void SetFromCString(OrNull<const char*> text, int32_t lengthOrAll = -1);  // -1: up to the final 0
    void SetFromPStr(OrNull<ConstPStr> text);
    [[nodiscard]] MgErr SetFromLStrHandle(OrNull<LStrHandle> text);  // null stands for an empty text
    [[nodiscard]] MgErr SetFromLStr(OrNull<const LStr*> text);
    [[nodiscard]] MgErr SetFromWide(OrNull<const char16_t*> text);

    // Stores the path's text in *target and, if wanted, its last part in `name`. Returns false, and doesn't change
    // *target, if there is no path or an empty one.
    static bool SetFromPath(OrNull<ConstPath> path, CProjectStringHell* target, OrNull<PStr> name);

    const char* CStr() const { return m_text.get(); }  // null if no text is stored
    int32_t Length() const;
    ConstPStr GetPStr();         // null only if there is no memory
    LStrHandle GetLStr();        // null if there is no memory
    LStrHandle* GetLStrRef();    // null if no text is stored, or there is no memory
    fq::hyx::WString ToWide() const;

private:
    [[nodiscard]] MgErr Store(const void* text, int32_t length);

    std::unique_ptr<char[]> m_text;
    std::unique_ptr<uint8_t[]> m_pstr;
    LStrHandle m_lstr = nullptr;
    LStrHandle m_lstrOfRef = nullptr;
};

// A location as text and as a path. Each form is made from the other when it is needed.
class ProjectLocation {
public:
    ProjectLocation() = default;
    explicit ProjectLocation(OrNull<const char16_t*> text) : m_text(text), m_textIsValid(true) {}
    ProjectLocation(const ProjectLocation&) = delete;
    ProjectLocation& operator=(const ProjectLocation&) = delete;
    ~ProjectLocation();

    void SetPath(OrNull<ConstPath> path);  // null removes the path
    ConstPath GetPath();           // null if the text isn't a path
    fq::hyx::WString ToFileSystemText();
    fq::hyx::WString GetWideText();

private:
    CProjectStringHell m_text;
    Path m_path = nullptr;
    bool m_textIsValid = false;
};

// Frees text that was returned by an interface: OwnedText label; item->GetLabel(label.Out());
class OwnedText {
public:
    OwnedText() = default;
    OwnedText(const OwnedText&) = delete;
    OwnedText& operator=(const OwnedText&) = delete;
    ~OwnedText() { fq::hyx::FreeArray(m_text); }

    char16_t** Out()  // frees the present text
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
