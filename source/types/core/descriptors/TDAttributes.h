// The attributes of a descriptor: what it says besides the layout of its data. These are its label, its type
// definition, the items of an enum, and a physical unit. Attributes are shared like descriptors.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDRefPtr.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <string>

class FlatDataCacheHelper;
class TDDataReader;
class TDDataWriter;

class TDAttributeImp : public TDRefCountedHashedObj {
public:
    virtual bool IsSameAs(const TDAttributeImp& other) const = 0;
    // Adds the saved size to *size.
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const = 0;
    [[nodiscard]] virtual MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const = 0;
    [[nodiscard]] virtual MgErr ConstructAttr(TDDataReader* reader) = 0;
    virtual bool IsNameAttribute() const { return false; }
    virtual bool IsTypedefAttribute() const { return false; }
    virtual bool IsEnumAttribute() const { return false; }
    virtual bool IsUnitsAttribute() const { return false; }
};

// A label of at most 255 characters. Longer texts are cut off.
class TDNameImp : public TDAttributeImp {
public:
    TDNameImp() = default;
    TDNameImp(OrNull<const uint8_t*> text, int32_t length) { SetLabel(text, length); }

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsNameAttribute() const override { return true; }

    ConstPStr GetLabel() const;  // null if there is no label
    [[nodiscard]] MgErr GetLabelAsString(std::string* text) const;
    MgErr SetLabel(OrNull<const uint8_t*> text, int32_t length);
    int32_t CmpTD(const TDNameImp* other) const;  // returns 0 for the same text
    int32_t CompareForSorting(const TDNameImp* other) const;
    TDNameImpPtr CheckIn() const;
    TDNameImpPtr CloneOrCheckOut() const;

private:
    std::string m_label;  // a Pascal string; empty without a label
};

// The type definition that a descriptor is an instance of.
class TDTypedefImp : public TDAttributeImp {
public:
    // The flags come from the typedef's file, 0 if there are none. The type system only keeps and compares them.
    explicit TDTypedefImp(int32_t flags) : m_flags(flags) {}

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsTypedefAttribute() const override { return true; }
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const;  // skips the parts of a typedef

    const QualifiedName& GetQualifiedName() const { return m_qualifiedName; }
    // Only used by the code that sets them.
    int32_t GetFlags() const { return m_flags; }
    ConstPath GetPath() const { return m_hasPath ? &m_path : nullptr; }
    [[nodiscard]] MgErr SetQualifiedName(const QualifiedName& name);
    void SetFlags(int32_t flags);
    void SetPath(OrNull<ConstPath> path);  // copies the path; null removes it

    // Returns 0 if the typedefs are equal under the flags of TDCompare.h, otherwise 0x100. The path is ignored.
    uint32_t CmpTD(const TDTypedefImp* other, CmpFlags flags) const;
    int32_t CompareForSorting(const TDTypedefImp* other) const;
    TDTypedefImpPtr CheckIn() const;
    TDTypedefImpPtr CloneOrCheckOut() const;

private:
    QualifiedName m_qualifiedName;
    int32_t m_flags;
    PathRef m_path;  // part of the identity (IsSameAs), but not flattened
    bool m_hasPath = false;
};

// References to attributes, one word each. They are null if there is no attribute.
class TDRAttribute {
public:
    TDRAttribute() = default;
    explicit TDRAttribute(const TDAttributeImpPtr& attributeOrNone) : m_attribute(attributeOrNone) {}
    const TDAttributeImpPtr& GetImpPtr() const { return m_attribute; }

private:
    TDAttributeImpPtr m_attribute;
};

class TDRName {
public:
    TDRName() = default;
    explicit TDRName(const TDNameImpPtr& nameOrNone);  // checks the name in
    explicit TDRName(OrNull<const char*> text);  // null for an empty text
    const TDNameImpPtr& GetImpPtr() const { return m_name; }
    ConstPStr GetLabel() const;  // never null

private:
    TDNameImpPtr m_name;
};

class TDWTypedef {
public:
    TDWTypedef() = default;
    TDWTypedef(const QualifiedName& name, int32_t flags);
    const TDTypedefImpPtr& GetImpPtr() const { return m_typedef; }

    // Return kFailureErr if the reference is null.
    [[nodiscard]] MgErr SetFlags(int32_t flags);
    [[nodiscard]] MgErr SetQualifiedName(const QualifiedName& name);
    [[nodiscard]] MgErr SetPath(OrNull<ConstPath> path);
    ConstPath GetPath() const { return m_typedef ? m_typedef->GetPath() : nullptr; }

private:
    TDTypedefImpPtr m_typedef;
};

class TDRTypedef {
public:
    TDRTypedef() = default;
    explicit TDRTypedef(const TDTypedefImpPtr& typedefOrNone) : m_typedef(typedefOrNone) {}
    explicit TDRTypedef(const TDWTypedef& sourceOrNone);  // both constructors check the typedef in
    TDRTypedef(const QualifiedName& name, int32_t flags) : TDRTypedef(TDWTypedef(name, flags)) {}
    const TDTypedefImpPtr& GetImpPtr() const { return m_typedef; }

    const QualifiedName& GetQualifiedName() const { return m_typedef ? m_typedef->GetQualifiedName() : QualifiedName::kEmpty; }
    const QualifiedName* GetQualifiedNamePtr() const { return m_typedef ? &m_typedef->GetQualifiedName() : nullptr; }
    int32_t GetFlags() const { return m_typedef ? m_typedef->GetFlags() : 0; }
    ConstPath GetPath() const { return m_typedef ? m_typedef->GetPath() : nullptr; }

private:
    TDTypedefImpPtr m_typedef;
};
