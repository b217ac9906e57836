// Variants and arrays in the form in which outside code passes them.
#pragma once
#include "services/variants/TypeEditing.h"
#include "support/Texts.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDString.h"

// A variant of the type with its default value, or a null slot if there is no type.
struct HeldType {
    JqVariant* v = nullptr;

    HeldType() = default;
    explicit HeldType(const TDR& type) { EXPECT_EQ(StoreType(&v, type), kNoErr); }
    ~HeldType() { JqVariantDestroy(v); }
    HeldType(const HeldType&) = delete;
    HeldType& operator=(const HeldType&) = delete;

    JqVariant** operator&() { return &v; }
    TDR Type() const { return v ? v->GetType() : GetVoidTD(); }
    bool IsVoid() const { return !v; }
    void AddAttribute()
    {
        const int32_t value = 1;
        EXPECT_EQ(JqVariantSetAttributeByName(&v, "a", &value, GetiL()), kNoErr);
    }
};

// An array of one dimension. Its elements are released with the array.
template <class Element> struct HeldArray {
    UHandle h = nullptr;

    HeldArray() = default;
    HeldArray(std::initializer_list<Element> elements)
    {
        EXPECT_EQ(NeedArray(&h, sizeof(Element)), kNoErr);
        EXPECT_EQ(ResizeArray<Element>(h, elements.size()), kNoErr);
        std::copy(elements.begin(), elements.end(), &At(0));
    }
    ~HeldArray()
    {
        if (h)
            EmptyArray<Element>(h);
        DSDisposeHandle(h);
    }
    HeldArray(const HeldArray&) = delete;
    HeldArray& operator=(const HeldArray&) = delete;

    UHandle* operator&() { return &h; }
    int32_t Count() const { return h ? *reinterpret_cast<int32_t*>(*h) : -1; }
    Element& At(uint32_t index) { return reinterpret_cast<Element*>(*h + 4)[index]; }
};

inline JqVariant* NewVariant(const TDR& type)
{
    JqVariant* variant = nullptr;
    EXPECT_EQ(StoreType(&variant, type), kNoErr);
    return variant;
}

inline LStrHandle NewText(const char* text)
{
    LStrHandle h = nullptr;
    EXPECT_EQ(CToLHStr(text, &h), kNoErr);
    return h;
}
