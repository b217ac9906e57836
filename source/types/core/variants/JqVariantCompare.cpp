/*
 * Puts two variants in order: by type if the types differ, otherwise by data, and then by
 * attributes. The public functions differ only in the type flags and options that they hand to
 * Compare. Attribute values go back through JqVariantCompare, so they are compared with its flags
 * and options, whatever the outer call used.
 */
#include "core/JQExcept.h"
#include "platform/StackRoom.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/TDHooks.h"
#include <string_view>

// Compares the flattened bytes. Used until a component has registered a comparison of data.
static int32_t CompareFlattened(const JqVariant& a, const JqVariant& b)
{
    HandleOutputBuf flat[2] = {HandleOutputBuf(0), HandleOutputBuf(0)};
    std::string_view bytes[2];
    for (int32_t i : {0, 1}) {
        const JqVariant& variant = i ? b : a;
        // Both sides need the same version and byte order, or equal data could give different
        // bytes.
        JQDataWriter writer(&flat[i], GetPersistTDDataCurrentVersion()->version, GetNonSwappingEndianizer());
        writer.WriteData(variant.GetType(), variant.GetData(), 1);
        OrThrow(writer.GetError());
        if (const UHandle h = flat[i].GetHandle(false))
            bytes[i] = {reinterpret_cast<const char*>(*h), flat[i].GetBytesWritten()};
    }
    // This order is consistent but not numeric. On a little-endian machine the 32-bit integer 256
    // (00 01 00 00) comes before 1 (01 00 00 00).
    return bytes[0].compare(bytes[1]);
}

struct DataOptions {
    int32_t crossContext = 0, flat = 1;
};

static int32_t CompareData(const JqVariant& a, const JqVariant& b, DataOptions options)
{
    // A variant without data comes after one with data: 1 - 0 = 1 if only `a` has none. If both
    // have none, the attributes decide.
    if (!a.GetData() || !b.GetData())
        return !a.GetData() - !b.GetData();
    if (gCompareDataTDRProc)
        return gCompareDataTDRProc(a.GetType(), a.GetData(), b.GetData(), options.crossContext, options.flat);
    return CompareFlattened(a, b);
}

static int32_t CompareAttributes(const JqVariant::Attributes& a, const JqVariant::Attributes& b)
{
    if (a.size() != b.size())
        return a.size() < b.size() ? -1 : 1;
    // The maps are sorted, so both can be walked in step. All names count before any value: {a: 9,
    // b: 1} comes before {a: 1, c: 1}, because b comes before c.
    for (auto left = a.begin(), right = b.begin(); left != a.end(); ++left, ++right)
        if (const int order = left->first.compare(right->first))
            return order < 0 ? -1 : 1;
    for (auto left = a.begin(), right = b.begin(); left != a.end(); ++left, ++right)
        if (const int32_t order = JqVariantCompare(left->second.get(), right->second.get()))
            return order;
    return 0;
}

static int32_t CompareParts(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, CmpFlags typeFlags, DataOptions options)
{
    // Never deleted, so that comparisons still work while static objects are being destroyed at
    // exit.
    static const JqVariant& none = *new JqVariant;
    const JqVariant &left = a ? *a : none, &right = b ? *b : none;
    const bool sameType = !left.GetType().CmpTD(right.GetType(), typeFlags);
    if (const int32_t order = sameType ? CompareData(left, right, options) : left.GetType().CompareForSorting(right.GetType()))
        return order;
    return CompareAttributes(left.GetAttributes(), right.GetAttributes());
}

static int32_t Compare(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, CmpFlags typeFlags, DataOptions options)
{
    // Nested attributes come through here again, so each level passes through WithStackLeft.
    int32_t order = 1;  // without memory the variants count as different
    (void)CodeOf([&] { order = WithStackLeft([&] { return CompareParts(a, b, typeFlags, options); }); });
    return order;
}

int32_t JqVariantCompare(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b) { return Compare(a, b, 0, {}); }
int32_t JqVariantCompareIgnoringTypedefs(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b) { return Compare(a, b, kCmpAnyTypedef, {}); }
int32_t JqVariantCompareWithOptions(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, bool crossContext, bool flat)
{
    return Compare(a, b, 0, {crossContext, flat});
}
