/*
 * Turns the name of a variable into path text, part by part, without library extensions and with
 * quotes around parts that have special characters.
 */
#include "variables/links/VariablePath.h"
#include "hyx/osdep/Compare.h"
#include <string_view>

static std::string_view WithoutLibraryExtension(std::string_view part)
{
    constexpr std::string_view kExtension = "jqlib";
    const size_t dot = part.rfind('.');
    const std::string_view extension = dot == part.npos ? std::string_view() : part.substr(dot + 1);
    // The case doesn't matter: Tank.JQLIB gives Tank, but Tank.v2 stays whole.
    const bool isLibrary = fq::hyx::osdep::CompareRangeNoCase(extension.begin(), extension.end(), kExtension.begin(), kExtension.end()) == 0;
    return isLibrary ? part.substr(0, dot) : part;
}

// Quotes a part as hyx::QuoteKavloName does, but for bytes in the system's code page.
static std::string Quoted(std::string_view part)
{
    if (part.find_first_of("\\.'\r\n") == part.npos)
        return std::string(part);
    std::string quoted = "'";
    // A quote inside is doubled, so Tank's becomes 'Tank''s'.
    for (const char c : part)
        quoted.append(c == '\'' ? 2 : 1, c);
    return quoted + "'";
}

std::string BuildVariablePath(const LinkIdentity& identity, bool relative)
{
    const QualifiedName& name = identity.GetName();
    const int32_t count = name.GetNumParts();
    std::string path = "\\\\";
    // Rig, Tank.jqlib, Level give \\Rig\Tank\Level; as a relative name, Pump, Tank.jqlib, Level
    // give \\.\Pump\Tank\Level.
    path += relative ? "." : name.GetPart(0);
    for (int32_t i = relative ? 0 : 1; i < count; i++)
        path += '\\' + Quoted(i + 1 < count ? WithoutLibraryExtension(name.GetPart(i)) : std::string_view(name.GetPart(i)));
    return path;
}
