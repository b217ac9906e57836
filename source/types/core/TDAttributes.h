// What a descriptor can say besides the layout of its data: its label, the type definition it comes from,
// the items of an enum, a physical unit. Attributes are shared like descriptors.
#pragma once
#include "core/Types.h"
#include "types/core/TDRefPtr.h"
#include <string>

class FlatDataCacheHelper;
class TDDataReader;
class TDDataWriter;

class TDAttributeImp : public TDRefCountedHashedObj {
public:
    virtual bool IsSameAs(const TDAttributeImp& other) const = 0;
    // The size is added to *size.
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, int32_t* index) const = 0;
    [[nodiscard]] virtual MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const = 0;
    [[nodiscard]] virtual MgErr ConstructAttr(TDDataReader* reader) = 0;
    virtual bool IsNameAttribute() const { return false; }
    virtual bool IsTypedefAttribute() const { return false; }
    virtual bool IsEnumAttribute() const { return false; }
    virtual bool IsUnitsAttribute() const { return false; }
};

// A label of at most 255 characters; longer texts are cut.
class TDNameImp : public TDAttributeImp {
public:
    TDNameImp() = default;
    TDNameImp(const uint8_t* text, int32_t length);
    ~TDNameImp() override;

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, int32_t* index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsNameAttribute() const override { return true; }

    ConstPStr GetLabel() const;  // null when there is none
    [[nodiscard]] MgErr GetLabelAsString(std::string* text) const;
    MgErr SetLabel(const uint8_t* text, int32_t length);
    int32_t CmpTD(const TDNameImp* other) const;  // 0: the same text
    int32_t CompareForSorting(const TDNameImp* other) const;
    TDNameImpPtr CheckIn() const;
    TDNameImpPtr CloneOrCheckOut() const;

private:
    PStr m_label = nullptr;
};

// The type definition that a descriptor is an instance of.
class TDTypedefImp : public TDAttributeImp {
public:
    explicit TDTypedefImp(int32_t flags);
    ~TDTypedefImp() override;

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, int32_t* index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsTypedefAttribute() const override { return true; }
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const;  // passes over a typedef's parts

    // 0 or 0x100, under the flags of TDCompare.h.
    uint32_t CmpTD(const TDTypedefImp* other, int32_t flags) const;
    int32_t CompareForSorting(const TDTypedefImp* other) const;
    TDTypedefImpPtr CheckIn() const;
    TDTypedefImpPtr CloneOrCheckOut() const;
};

// References to attributes, one word each; null when there is none.
class TDRAttribute {
public:
    TDRAttribute() = default;
    explicit TDRAttribute(const TDAttributeImpPtr& attribute) : m_attribute(attribute) {}
    const TDAttributeImpPtr& GetImpPtr() const { return m_attribute; }

private:
    TDAttributeImpPtr m_attribute;
};

class TDRName {
public:
    TDRName() = default;
    explicit TDRName(const TDNameImpPtr& name);  // checked in
    const TDNameImpPtr& GetImpPtr() const { return m_name; }

private:
    TDNameImpPtr m_name;
};

class TDRTypedef {
public:
    TDRTypedef() = default;
    explicit TDRTypedef(const TDTypedefImpPtr& typedefAttr) : m_typedef(typedefAttr) {}
    const TDTypedefImpPtr& GetImpPtr() const { return m_typedef; }

private:
    TDTypedefImpPtr m_typedef;
};
