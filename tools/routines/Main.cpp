// routines HEADER: writes the header with which the C code of programs calls the engine's routines by their names. The declarations
// come from the tables in source/app/callbacks and have the types of the C++ functions, so that the compiler finds wrong arguments.
#include "gencode/CallbackModule.h"
#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>

struct LStr;
struct LStrArray;
struct PathRef;
struct ATime128;
class DSTM;

namespace {

// The names that programs have for types behind pointers. The engine's own records are a void* for them, and so are handles of arrays,
// which can be of any type. These have a name of their own, by which another compilation can check whether the "&" is right.
template <class T> constexpr const char* kNameInPrograms = nullptr;
template <> constexpr const char* kNameInPrograms<LStr> = "struct LStr";
template <> constexpr const char* kNameInPrograms<LStrArray> = "struct StringArray";
template <> constexpr const char* kNameInPrograms<PathRef> = "struct PathRef";
template <> constexpr const char* kNameInPrograms<ATime128> = "struct TimeStamp";
template <> constexpr const char* kNameInPrograms<DSTM> = "struct DSTM";

template <class T> std::string CType();

template <class T> std::string PointerTo()
{
    using Plain = std::remove_const_t<T>;
    const std::string start = std::is_const_v<T> ? "const " : "";
    if constexpr (std::is_void_v<Plain>)
        return start + "AnyValue*";
    else if constexpr (std::is_same_v<T, const uint8_t*>)
        return "AddressOfText";
    else if constexpr (std::is_same_v<T, uint8_t*>)
        return "AnyHandle";
    else if constexpr (std::is_same_v<T, uint8_t**>)
        return "AddressOfHandle";
    else if constexpr (std::is_same_v<T, const uint8_t> || std::is_same_v<T, const char>)
        return "const char*";
    else if constexpr (kNameInPrograms<Plain>)
        return start + kNameInPrograms<Plain> + '*';
    else if constexpr (std::is_floating_point_v<Plain>)
        return start + CType<Plain>() + '*';
    else if constexpr (std::is_integral_v<Plain> || std::is_enum_v<Plain>)
        return (std::is_const_v<T> ? "AddressOfConstI" : "AddressOfI") + std::to_string(8 * sizeof(Plain));
    else if constexpr (std::is_pointer_v<Plain>)
        if (const std::string inner = CType<Plain>(); inner.find("struct") != std::string::npos)
            return inner + (std::is_const_v<T> ? " const*" : "*");
    return start + "void*";
}

template <class T> std::string CType()
{
    if constexpr (std::is_void_v<T>)
        return "void";
    else if constexpr (std::is_reference_v<T> || std::is_pointer_v<T>)
        return PointerTo<std::remove_pointer_t<std::remove_reference_t<T>>>();
    else if constexpr (std::is_enum_v<T>)
        return CType<std::underlying_type_t<T>>();
    else if constexpr (std::is_same_v<T, bool>)
        return "_Bool";
    else if constexpr (std::is_floating_point_v<T>)
        return sizeof(T) == 4 ? "float" : sizeof(T) == 8 ? "double" : "long double";
    else
        return std::string(std::is_unsigned_v<T> ? "unsigned " : sizeof(T) == 1 ? "signed " : "") +
               (sizeof(T) == 1 ? "char" : sizeof(T) == 2 ? "short" : sizeof(T) == 4 ? "int" : "long long");
}

template <class F> struct Signature;
template <class Result, class... Args> struct Signature<Result (*)(Args...)> {
    static std::string Declare(const std::string& name)
    {
        std::string args;
        ((args += (args.empty() ? "" : ", ") + CType<Args>()), ...);
        return CType<Result>() + ' ' + name + '(' + (args.empty() ? "void" : args) + ')';
    }
};
template <class Result, class... Args> struct Signature<Result (*)(Args...) noexcept> : Signature<Result (*)(Args...)> {};
template <class Result, class... Args> struct Signature<Result (*)(Args..., ...)> {
    static std::string Declare(const std::string& name)
    {
        std::string args;
        ((args += CType<Args>() + ", "), ...);
        return CType<Result>() + ' ' + name + '(' + (args.empty() ? "" : args + "...") + ')';
    }
};
template <class Result, class... Args> struct Signature<Result (*)(Args..., ...) noexcept> : Signature<Result (*)(Args..., ...)> {};

std::string DeclareAnswer(const std::string& name) { return "int " + name + "()"; }

struct ListedRoutine {
    const char* name;  // null if the number is reserved
    std::string (*declare)(const std::string& name);
};

// In the addresses of whole numbers, it doesn't matter whether these have a sign.
std::string gHeader = R"(/* Made from source/app/callbacks by tools/routines. What a routine does stands in the header that declares it in C++. */
#pragma once
#pragma GCC diagnostic ignored "-Wpointer-sign"
struct LStr;
struct StringArray;
struct PathRef;
struct TimeStamp;
struct DSTM;
typedef void* AnyHandle;
typedef void* AddressOfHandle;
typedef void AnyValue;
#define ADDRESS_OF(Name, A, B, C, D) typedef union { A* a; B* b; C* c; D* d; } AddressOf##Name __attribute__((transparent_union));
ADDRESS_OF(I8, char, signed char, unsigned char, _Bool)
ADDRESS_OF(I16, short, unsigned short, short, unsigned short)
ADDRESS_OF(I32, int, unsigned, long, unsigned long)
ADDRESS_OF(I64, long long, unsigned long long, long long, unsigned long long)
ADDRESS_OF(ConstI16, const short, const unsigned short, const short, const unsigned short)
ADDRESS_OF(ConstI32, const int, const unsigned, const long, const unsigned long)
ADDRESS_OF(ConstI64, const long long, const unsigned long long, const long long, const unsigned long long)
ADDRESS_OF(Text, const char*, char*, const unsigned char*, unsigned char*)
)";
std::set<std::string> gNames;  // names declared so far; a routine can have several numbers, but is declared once

// C++ functions that take a type map get the address of a value as a void*. These functions get something else by a void*. It remains one where a handle
// is right, too.
const std::map<std::string, const char*> kTypesOfVoid = {
    {"FPBuildPath", "AnyHandle"}, {"MatchPattern", "AddressOfHandle"}, {"FTextToPath", "char*"}, {"PtrLenStrCaseCmp", "char*"}, {"PtrLenStrCmp", "char*"},
    {"ReplaceSubString", "char*"}, {"SearchReplaceString", "char*"}, {"StrToLower", "char*"}, {"StrToUpper", "char*"},
    {"TableToArray", "void*"}, {"TypeCast", "void*"}, {"VisaMOutXX", "void*"}, {"VisaMOutXXEx", "void*"}, {"VisaWrite", "void*"}};

std::string Declare(const std::string& name, std::string (*declare)(const std::string& name))
{
    constexpr std::string_view kVoid = "AnyValue*";
    std::string text = declare(name);
    const auto known = kTypesOfVoid.find(name);
    if (known != kTypesOfVoid.end() || text.find("struct DSTM*") == std::string::npos)
        for (size_t at; (at = text.find(kVoid)) != std::string::npos;)
            text.replace(at, kVoid.size(), known != kTypesOfVoid.end() ? known->second : "void*");
    return text;
}

// Turns the name in the table into a name for C. It may be the name of a member function, or of a constant with the function's
// address.
std::string NameInC(std::string name)
{
    if (name.starts_with("*k"))
        name.erase(0, 2);
    if (name.starts_with("std::"))
        name.erase(0, 5);
    if (const size_t colons = name.find("::"); colons != std::string::npos)
        name.replace(colons, 2, "_");
    return name;
}

bool List(int category, const ListedRoutine* routines, int count)
{
    for (int i = 0; i < count; i++) {
        const std::string name = routines[i].name ? NameInC(routines[i].name) : "";
        if (!name.empty() && gNames.insert(name).second)
            gHeader += Declare(name, routines[i].declare) + " __asm__(\"rt_" + std::to_string(category) + '_' + std::to_string(i) + "\");\n";
    }
    return true;
}

}  // namespace

#define RTRoutine ListedRoutine
#include "app/callbacks/CallbackTable.h"
#undef ERR_ROUTINE
#undef ROUTINE
#undef ROUTINE_OR
#undef BARE_ROUTINE
#undef ANSWERING
#undef RESERVED
#undef GENCODE_MODULE
#define ROUTINE(name) {#name, Signature<decltype(&name)>::Declare}
#define ROUTINE_OR(name, answer) ROUTINE(name)
#define ERR_ROUTINE(name) ROUTINE(name)
#define BARE_ROUTINE(name) ROUTINE(name)
#define ANSWERING(name, answer) {#name, DeclareAnswer}
#define RESERVED {nullptr, nullptr}
#define GENCODE_MODULE(Name, category, shortName, count) [[maybe_unused]] static const bool isListed##category = List(category, gencode::shortName::kRoutines, count);
#include "unitcode/Tables.inc"

int main(int argc, char** argv)
{
    // Leave an unchanged header untouched, so that files that include it needn't be compiled again.
    std::string old(gHeader.size() + 1, 0);
    if (std::FILE* const file = std::fopen(argv[1], "r")) {
        old.resize(std::fread(old.data(), 1, old.size(), file));
        std::fclose(file);
    }
    if (old == gHeader)
        return 0;
    std::FILE* const file = std::fopen(argv[1], "w");
    return !file || std::fwrite(gHeader.data(), 1, gHeader.size(), file) != gHeader.size() || std::fclose(file);
}
