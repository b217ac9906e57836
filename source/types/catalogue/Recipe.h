// Built-in descriptors written as data. Each one is a constant list of its parts, from which the descriptor is built
// when it is first requested.
//
//   CATALOGUE_TD(GetRectTD, Typedef("JQRectTypeDef.ctl", Cluster("Rectangle", I16("left"), I16("top"), I16("right"), I16("bottom"))))
#pragma once
#include "types/core/descriptors/StaticTD.h"
#include <algorithm>
#include <array>
#include <span>

namespace recipe {

enum NodeKind : uint8_t {
    kItem,  // an item of the enum before it
    kTypedef, kCluster, kArray, kCopy, kObjRef,
    kI16, kI32, kU8, kU16, kU32, kU64, kSGL, kDBL, kEXT, kBool, kStr, kPathname, kTimestamp, kVariant, kPtr,
};

// A node is followed by its parts, and each part by its own parts.
struct Node {
    NodeKind kind = kItem;
    uint8_t parts = 0;
    int16_t classCode = 0;            // for an object reference
    const char* label = nullptr;      // or the file name of a typedef, or the text of an item
    const char* library = nullptr;    // of a typedef
    const TDR& (*source)() = nullptr; // the descriptor to copy
};

template <size_t kNodes> using Recipe = std::array<Node, kNodes>;

template <size_t... kNodes> consteval auto Join(Node head, const Recipe<kNodes>&... parts)
{
    Recipe<1 + (kNodes + ... + 0)> all;
    auto end = all.begin() + 1;
    head.parts = sizeof...(parts);
    all[0] = head;
    ((end = std::ranges::copy(parts, end).out), ...);
    return all;
}

#define SCALAR(Kind) consteval Recipe<1> Kind(OrNull<const char*> label = nullptr) { return {{{.kind = k##Kind, .label = label}}}; }
SCALAR(I16) SCALAR(I32) SCALAR(U8) SCALAR(U16) SCALAR(U32) SCALAR(U64) SCALAR(SGL) SCALAR(DBL) SCALAR(EXT) SCALAR(Bool) SCALAR(Str)
SCALAR(Pathname) SCALAR(Timestamp) SCALAR(Variant) SCALAR(Ptr)
#undef SCALAR

// An unsigned integer with named values, which count from 0.
template <class... Text> consteval auto Enum(const Recipe<1>& integer, Text... items)
{
    return Join(integer[0], Recipe<1>{{{.kind = kItem, .label = items}}}...);
}
template <size_t... kNodes> consteval auto Cluster(OrNull<const char*> label, const Recipe<kNodes>&... elements)
{
    return Join({.kind = kCluster, .label = label}, elements...);
}
// An array with one dimension of variable size.
template <size_t kNodes> consteval auto Array(OrNull<const char*> label, const Recipe<kNodes>& element)
{
    return Join({.kind = kArray, .label = label}, element);
}
template <size_t kNodes> consteval auto Typedef(const char* file, const Recipe<kNodes>& td) { return Join({.kind = kTypedef, .label = file}, td); }
template <size_t kNodes> consteval auto Typedef(const char* library, const char* file, const Recipe<kNodes>& td)
{
    return Join({.kind = kTypedef, .label = file, .library = library}, td);
}
// Copies another built-in descriptor. A label replaces that of the source.
consteval Recipe<1> Copy(const TDR& (*source)(), OrNull<const char*> label = nullptr)
{
    return {{{.kind = kCopy, .label = label, .source = source}}};
}

consteval Recipe<1> ObjRef(int16_t classId, OrNull<const char*> label = nullptr)
{
    return {{{.kind = kObjRef, .classCode = classId, .label = label}}};
}
template <size_t kNodes> consteval auto ObjRefTo(int16_t classId, const Recipe<kNodes>& contained)
{
    return Join({.kind = kObjRef, .classCode = classId}, contained);
}

// Returns the checked-in descriptor, or null if any part of it could not be made.
TDR Build(std::span<const Node> recipe);

}  // namespace recipe

// Defines an accessor that BuiltInTDs.h declares.
#define CATALOGUE_TD(name, ...)                                         \
    const TDR& name()                                                   \
    {                                                                   \
        using namespace recipe;                                         \
        static constinit StaticTDHolder typeContainer;                  \
        static constexpr auto kRecipe = __VA_ARGS__;                    \
        return StaticTD(typeContainer, [] { return Build(kRecipe); });  \
    }
