// The names of types in managed code, whose objects refnums may stand for. Nothing of the kind runs here: the names are kept
// for the units that hold them. Comparisons ignore the case of letters.
#pragma once
#include "core/MgErr.h"
#include <array>
#include <string>

// "Drawing, Version=1.2.3.4, Culture=neutral, PublicKeyToken=null"
struct DNAssemblyName {
    std::string fullText, name, versionText, culture, publicKeyToken;
    std::array<int32_t, 4> version = {-1, -1, -1, -1};  // -1: not given

    [[nodiscard]] static MgErr Parse(const std::string& assemblyName, DNAssemblyName* assembly);  // unchanged after a failure
    void SetVersion(const std::string& textOrNone);
    void SetCulture(const std::string& textOrNone) { culture = textOrNone.empty() ? "neutral" : textOrNone; }
    void SetPublicKeyToken(const std::string& textOrNone) { publicKeyToken = textOrNone.empty() ? "null" : textOrNone; }
    bool HasPublicKeyToken() const;
    void BuildFullName();
};
bool AreEqual(const DNAssemblyName& a, const DNAssemblyName& b, bool strict);  // strict: also versions and cultures, where there is a token
int32_t Compare(const DNAssemblyName& a, const DNAssemblyName& b);             // 1: a comes later

// "Shapes.Circle, Drawing, Version=..."; arguments of generic types stand in brackets.
struct DNTypeName {
    std::string fullText, typeName;
    DNAssemblyName assembly;

    [[nodiscard]] static MgErr Parse(const std::string& typeAndAssembly, DNTypeName* type);  // unchanged after a failure
    [[nodiscard]] static MgErr Create(const std::string& typeName, const DNAssemblyName& assembly, DNTypeName* type);  // assembly: one with a name
    std::string GetNamespace() const;
    std::string GetShortName() const;
    void Normalize();  // without the assembly's version, and with a culture and a token: as types keep it
};
bool AreEqual(const DNTypeName& a, const DNTypeName& b, bool strict);
int32_t Compare(const DNTypeName& a, const DNTypeName& b);
