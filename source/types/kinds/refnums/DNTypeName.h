// The names of types in managed code, for refnums of such objects. This engine runs no managed code, but units
// contain the names, so they are kept. Comparisons ignore upper and lower case.
#pragma once
#include "core/MgErr.h"
#include <array>
#include <string>

// The name of an assembly, such as "Drawing, Version=1.2.3.4, Culture=neutral, PublicKeyToken=null".
struct DNAssemblyName {
    std::string fullText, name, versionText, culture, publicKeyToken;
    std::array<int32_t, 4> version = {-1, -1, -1, -1};  // -1 if not given

    // Leaves `assembly` unchanged after a failure.
    [[nodiscard]] static MgErr Parse(const std::string& assemblyName, DNAssemblyName* assembly);
    void SetVersion(const std::string& textOrNone);
    void SetCulture(const std::string& textOrNone) { culture = textOrNone.empty() ? "neutral" : textOrNone; }
    void SetPublicKeyToken(const std::string& textOrNone) { publicKeyToken = textOrNone.empty() ? "null" : textOrNone; }
    bool HasPublicKeyToken() const;
    void BuildFullName();
};
// If `strict` is true and the names have a public key token, also compares versions and cultures.
bool AreEqual(const DNAssemblyName& a, const DNAssemblyName& b, bool strict);
// Returns a positive number if `a` comes after `b`.
int32_t Compare(const DNAssemblyName& a, const DNAssemblyName& b);

// The name of a type with its assembly, such as "Shapes.Circle, Drawing, Version=...". The arguments of generic types
// are in brackets.
struct DNTypeName {
    std::string fullText, typeName;
    DNAssemblyName assembly;

    // Leaves `type` unchanged after a failure.
    [[nodiscard]] static MgErr Parse(const std::string& typeAndAssembly, DNTypeName* type);
    // `assembly` must have a name.
    [[nodiscard]] static MgErr Create(const std::string& typeName, const DNAssemblyName& assembly, DNTypeName* type);
    std::string GetNamespace() const;
    std::string GetShortName() const;
    // Brings the name into the form that types store: without the version of the assembly, but with a culture and a
    // token.
    void Normalize();
};
bool AreEqual(const DNTypeName& a, const DNTypeName& b, bool strict);
int32_t Compare(const DNTypeName& a, const DNTypeName& b);
