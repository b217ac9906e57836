// The texts of error codes in families, as they stand in error-code files: lines of
//   <?XML Version="1.0">
//   <fqdocument>
//   <fqcomment>
//   <fqfamily familyname="NAME" displayname="NAME">
//   </fqcomment>
//   <fqerror code="NUMBER">
//   TEXT
//   </fqerror>
//   </fqdocument>
// One thread at a time uses a cache.
#pragma once
#include "core/Types.h"
#include <map>
#include <string>
#include <utility>
#include <vector>

class PathRef;

class ErrorCodeCache {
public:
    ErrorCodeCache(std::string defaultFamily, std::string codeSeparator, std::string displayNameSeparator);

    // Reads all files. Skips what it can't read and returns the reason; kMemoryShort takes precedence over
    // the others.
    enum ReadStatus : int32_t { kAllRead = 0, kMemoryShort = 2, kFileUnreadable = 3, kMalformed = 4 };
    ReadStatus ReadErrorFiles(const std::vector<PathRef>& paths);
    void SetCodeText(int32_t code, const std::string& text);  // replaces the code's texts in all families
    void Clear();

    size_t GetNumCodes() const { return m_texts.size(); }
    size_t GetNumFamilies() const { return m_families.size(); }
    int32_t CountFamiliesWithCode(int32_t code) const;
    std::string GetCodeText(int32_t code) const;  // returns the texts of all families, joined; empty if there are none

    // Sorted by the families' names, not by the display names.
    std::vector<std::string> GetFamilyDisplayNames() const;
    std::string GetFamilyName(const std::string& displayName) const;  // returns an empty text, and reports it, if there is none
    using CodeTexts = std::vector<std::pair<int32_t, std::string>>;
    CodeTexts GetCodesInFamily(const std::string& family) const;  // in the order in which the codes were added

private:
    class Reader;
    void AddCode(const std::string& family, int32_t code, const std::string& text);
    void AddFamily(const std::string& familyOrNone, const std::string& displayNameOrNone);
    void AddDefaultFamily();

    std::string m_codeSeparator, m_displayNameSeparator, m_defaultFamily;
    std::map<std::pair<std::string, int32_t>, std::string> m_texts;
    std::map<std::string, std::string> m_families;  // names and display names
    std::multimap<std::string, int32_t> m_familyCodes;
};
