// The memory from which a client's value is read, or to which a value for the client is written.
// Its layout is that of the property's type. Strings, paths and arrays are handles, which may be
// null. Functions that fail throw JQExcept.
#pragma once
#include "files/paths/PathRef.h"
#include "server/Caller.h"
#include "text/strings/CPStr.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"
#include <string_view>
#include <vector>

class JqVariant;
class PropAsyncRefBase;
struct JQObjParamRec;

std::string_view TextOf(OrNull<LStrHandle> text);

class ValueCell {
public:
    explicit ValueCell(void* data, const Caller& theReader = kLocalCaller) : reader(theReader), m_data(data) {}
    ValueCell(void* data, OrNull<JQObjParamRec*> theEntry, OrNull<PropAsyncRefBase**> theAnswer) : entry(theEntry), later(theAnswer), m_data(data) {}

    const Caller& reader = kLocalCaller;  // the client that reads a property
    // For properties that are set later: the request, and the place for the reference that will
    // bring the answer. If that is null, the client can't take a late answer.
    JQObjParamRec* const entry = nullptr;
    PropAsyncRefBase** const later = nullptr;

    template <class T> T& As() const { return *static_cast<T*>(m_data); }
    bool IsTrue() const { return As<uint8_t>() != 0; }
    std::string_view Text() const { return TextOf(As<LStrHandle>()); }
    PathRef PathValue() const { return PathRef(As<ConstPath>()); }
    std::vector<std::string> Texts() const;
    std::vector<PathRef> Paths() const;

    void PutBool(bool value) const { As<uint8_t>() = value; }
    void PutNumber(uint32_t value) const { As<uint32_t>() = value; }
    void PutText(std::string_view text) const;
    void PutText(ConstPStr text) const { PutText(std::string_view(reinterpret_cast<const char*>(text + 1), text[0])); }
    void PutPath(OrNull<ConstPath> path) const;  // null writes "not a path". An existing handle is reused
    void PutTexts(const std::vector<std::string>& texts) const;
    void PutTexts(OrNull<CPStrHandle> texts) const;
    void PutPaths(const std::vector<PathRef>& paths) const;
    void PutNumbers(const TDR& element, const std::vector<uint32_t>& numbers) const;  // element: a type of 32 bits
    void PutWords(const std::vector<int16_t>& words) const;
    void PutVariant(const TDR& type, OrNull<const void*> data) const;  // writes to the variant that is there, or creates one

private:
    void* m_data;
};
