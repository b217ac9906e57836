/*
 * Splits and joins the linker names of outside functions and replaces wildcards in library names.
 * ParseExtFuncName replaces the wildcards but leaves hasWildcards set, while MakeExtFuncName
 * expects a library that still has them and reports one that doesn't.
 */
#include "external/ExtFuncName.h"
#include "core/DebugStream.h"

constexpr char kPlatformExtension[] = ".out", kPointerBits[] = "32";
// 'C' becomes 'E' and 'D' becomes 'F'.
constexpr char kWildcardLetters = 2;  // offset from the letters for names without wildcards to those for names with them

static size_t WildcardExtension(const std::string& name)
{
    // Only the last dot counts, and not one at the start: "lib.*" gives 3, but ".*" gives its full
    // length 2, which means no wildcard extension.
    const size_t dot = name.rfind('.');
    return dot != std::string::npos && dot > 0 && dot + 1 < name.size() && name[dot + 1] == '*' ? dot : name.size();
}

std::string ReplaceWildcard(const std::string& name)
{
    const size_t extension = WildcardExtension(name);
    std::string result;
    for (size_t i = 0; i < extension; i++) {
        // A single star becomes the pointer size and a double star vanishes: "lib**.*" gives
        // "lib.out".
        if (name[i] != '*')
            result += name[i];
        else if (i + 1 < extension && name[i + 1] == '*')
            i++;
        else
            result += kPointerBits;
    }
    if (extension == name.size())
        return result;
    const std::string rest = name.substr(extension + 2);
    result += kPlatformExtension + rest;
    // A full name must still end in C or D here: "lib*.*:f:C" becomes "lib32.out:f:E".
    if (rest.starts_with(':'))
        result.back() += kWildcardLetters;
    return result;
}

bool ParseExtFuncName(const std::string& linkerName, ExtFuncName* parts)
{
    const size_t colon = linkerName.find(':');
    // The shortest valid remainder is ":f:C", 4 characters. This test also keeps the index after
    // it from wrapping.
    if (colon == std::string::npos || linkerName.size() - colon < 4 || linkerName[linkerName.size() - 2] != ':') {
        DBG_REPORT(kDWarn, "extfunc linker name is incorrect(" << linkerName.c_str() << ")");
        return false;
    }
    const char letter = linkerName.back();
    parts->secondConvention = letter == 'D' || letter == 'F';
    parts->hasWildcards = letter == 'E' || letter == 'F';
    parts->library = linkerName.substr(0, colon);
    if (parts->hasWildcards)
        parts->library = ReplaceWildcard(parts->library);
    // The first colon and the last but one character are the separators, so a function may contain
    // colons: "lib:a::b:C" gives "a::b".
    parts->function = linkerName.substr(colon + 1, linkerName.size() - colon - 3);
    return true;
}

std::string MakeExtFuncName(const ExtFuncName& parts)
{
    // The bool adds 0 or 1, so the letters run from C to F.
    const char letter = char('C' + parts.secondConvention + (parts.hasWildcards ? kWildcardLetters : 0));
    const std::string name = parts.library + ":" + parts.function + ":" + letter;
    if (parts.function.empty())
        DBG_REPORT(kDWarn, "empty funcName passed to MakeExtFuncName");
    if (parts.hasWildcards && ReplaceWildcard(parts.library) == parts.library)
        DBG_REPORT(kDWarn, "wildcarded lib did not have plat extension (" << name.c_str() << ")");
    return name;
}
