/*
 * Parses, rebuilds and compares the names of managed types and their assemblies. DNTypeName::Parse
 * splits off the type and hands the rest to DNAssemblyName::Parse; both fill a local object and
 * move it out only on success. The setters don't update fullText, so BuildFullName must run after
 * them, as in Normalize. Equality and sorting use the separate parts, not fullText.
 */
#include "types/kinds/refnums/DNTypeName.h"
#include "text/strings/StringUtils.h"
#include <cstdio>
#include <vector>

static std::string Trimmed(std::string text)
{
    TrimStdString(text, kTrimBoth);
    return text;
}

// Assemblies

void DNAssemblyName::SetVersion(const std::string& textOrNone)
{
    versionText = textOrNone;
    version.fill(-1);
    // sscanf stops at the first part that isn't a number and leaves the rest at -1, so "1.2" gives
    // 1, 2, -1, -1.
    std::sscanf(textOrNone.c_str(), "%d.%d.%d.%d", &version[0], &version[1], &version[2], &version[3]);
}

bool DNAssemblyName::HasPublicKeyToken() const { return !StdStringEqualNoCase(publicKeyToken, "null"); }

void DNAssemblyName::BuildFullName()
{
    fullText = name + ", Version=" + (versionText.empty() ? "0.0.0.0" : versionText) + ", Culture=" + culture + ", PublicKeyToken=" + publicKeyToken;
}

// Sets one attribute of the name. Attributes other than these three are ignored.
static void SetAttribute(DNAssemblyName* assembly, const std::string& key, const std::string& value)
{
    if (StdStringEqualNoCase(key, "Version"))
        assembly->SetVersion(value);
    else if (StdStringEqualNoCase(key, "Culture"))
        assembly->SetCulture(value);
    else if (StdStringEqualNoCase(key, "PublicKeyToken"))
        assembly->SetPublicKeyToken(value);
}

MgErr DNAssemblyName::Parse(const std::string& assemblyName, DNAssemblyName* assembly)
{
    if (assemblyName.empty() || assemblyName.back() == ',')
        return kArgErr;
    DNAssemblyName parsed;
    parsed.fullText = Trimmed(assemblyName);
    std::vector<std::string> pieces;
    SplitStdString(assemblyName, ",", &pieces, false);
    for (const std::string& piece : pieces) {
        // Only the first piece may lack an equals sign, as it is the name. If it has one, the name
        // stays empty and the parse fails below.
        const size_t equals = piece.find('=');
        if (equals != piece.npos)
            SetAttribute(&parsed, Trimmed(piece.substr(0, equals)), Trimmed(piece.substr(equals + 1)));
        else if (&piece == &pieces[0])
            parsed.name = Trimmed(piece);
        else if (!piece.empty())
            return kArgErr;
    }
    if (parsed.name.empty())
        return kArgErr;
    *assembly = std::move(parsed);
    return kNoErr;
}

bool AreEqual(const DNAssemblyName& a, const DNAssemblyName& b, bool strict)
{
    if (!StdStringEqualNoCase(a.name, b.name) || !StdStringEqualNoCase(a.publicKeyToken, b.publicKeyToken))
        return false;
    // The tokens are equal at this point, so it is enough to ask `a`.
    return !strict || !a.HasPublicKeyToken() || (StdStringEqualNoCase(a.versionText, b.versionText) && StdStringEqualNoCase(a.culture, b.culture));
}

// Compares two names for sorting. Names and cultures are sorted in descending order.
int32_t Compare(const DNAssemblyName& a, const DNAssemblyName& b)
{
    if (const int32_t names = StdStringCompareNoCase(b.name, a.name))
        return names;
    if (a.HasPublicKeyToken() != b.HasPublicKeyToken())
        return a.HasPublicKeyToken() ? 1 : -1;
    if (const int32_t tokens = StdStringCompareNoCase(a.publicKeyToken, b.publicKeyToken))
        return tokens;
    if (a.version != b.version)
        return a.version > b.version ? 1 : -1;
    return StdStringCompareNoCase(b.culture, a.culture);
}

// Types

// Returns the start of the short name. The text after a grave accent belongs to a generic type's arguments, so it isn't searched.
static size_t ShortNameOf(const std::string& typeName)
{
    const size_t point = typeName.substr(0, typeName.find('`')).rfind('.');
    return point == typeName.npos ? 0 : point + 1;
}

// In "Shapes.Circle" the short name starts at 7, so the namespace is the first 6 characters.
// Without a point the start is 0; the maximum with 1 keeps the subtraction from wrapping and gives
// an empty namespace.
std::string DNTypeName::GetNamespace() const { return typeName.substr(0, std::max<size_t>(ShortNameOf(typeName), 1) - 1); }
std::string DNTypeName::GetShortName() const { return typeName.substr(ShortNameOf(typeName)); }

// Rejects an empty short name: in "Shapes." it would start at 7, which is also the length.
static bool IsTypeName(const std::string& text) { return !text.empty() && ShortNameOf(text) < text.substr(0, text.find('`')).size(); }

MgErr DNTypeName::Parse(const std::string& typeAndAssembly, DNTypeName* type)
{
    // Generic arguments can contain commas too, so the search for the one before the assembly
    // starts at the last closing bracket. Without brackets the first comma counts.
    const size_t arguments = typeAndAssembly.rfind(']'), comma = typeAndAssembly.find(',', arguments == typeAndAssembly.npos ? 0 : arguments);
    if (comma == typeAndAssembly.npos)
        return kArgErr;
    DNTypeName parsed{typeAndAssembly, Trimmed(typeAndAssembly.substr(0, comma)), {}};
    const MgErr err = DNAssemblyName::Parse(Trimmed(typeAndAssembly.substr(comma + 1)), &parsed.assembly);
    if (err || !IsTypeName(parsed.typeName))
        return kArgErr;
    *type = std::move(parsed);
    return kNoErr;
}

MgErr DNTypeName::Create(const std::string& typeName, const DNAssemblyName& assembly, DNTypeName* type)
{
    if (!IsTypeName(typeName) || assembly.name.empty())
        return kArgErr;
    *type = {typeName + ", " + assembly.fullText, typeName, assembly};
    return kNoErr;
}

void DNTypeName::Normalize()
{
    // The empty version makes BuildFullName write 0.0.0.0. Passing the culture and token through
    // their setters turns empty ones, which Parse leaves if the text lacks them, into "neutral"
    // and "null".
    assembly.SetVersion("");
    assembly.SetCulture(assembly.culture);
    assembly.SetPublicKeyToken(assembly.publicKeyToken);
    assembly.BuildFullName();
    fullText = typeName + ", " + assembly.fullText;
}

bool AreEqual(const DNTypeName& a, const DNTypeName& b, bool strict)
{
    return AreEqual(a.assembly, b.assembly, strict) && StdStringEqualNoCase(a.typeName, b.typeName);
}

int32_t Compare(const DNTypeName& a, const DNTypeName& b)
{
    const int32_t assemblies = Compare(a.assembly, b.assembly);
    return assemblies ? assemblies : StdStringCompareNoCase(b.typeName, a.typeName);
}
