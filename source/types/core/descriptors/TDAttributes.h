// What a descriptor can say besides the layout of its data: its label, the type definition it comes from,
// the items of an enum, a physical unit. Attributes are shared like descriptors.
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
    // The size is added to *size.
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const = 0;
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
    TDNameImp(OrNull<const uint8_t*> text, int32_t length) { SetLabel(text, length); }

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsNameAttribute() const override { return true; }

    ConstPStr GetLabel() const;  // null when there is none
    [[nodiscard]] MgErr GetLabelAsString(std::string* text) const;
    MgErr SetLabel(OrNull<const uint8_t*> text, int32_t length);
    int32_t CmpTD(const TDNameImp* other) const;  // 0: the same text
    int32_t CompareForSorting(const TDNameImp* other) const;
    TDNameImpPtr CheckIn() const;
    TDNameImpPtr CloneOrCheckOut() const;

private:
    std::string m_label;  // a Pascal string; empty without a label
};

// The type definition that a descriptor is an instance of.
class TDTypedefImp : public TDAttributeImp {
public:
    // flags: a typedef's own flags, as its file has them; 0: none. Here they are only kept and compared.
    explicit TDTypedefImp(int32_t flags) : m_flags(flags) {}

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDAttributeImp& other) const override;
    [[nodiscard]] MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    [[nodiscard]] MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    [[nodiscard]] MgErr ConstructAttr(TDDataReader* reader) override;
    bool IsTypedefAttribute() const override { return true; }
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const;  // passes over a typedef's parts

    const QualifiedName& GetQualifiedName() const { return m_qualifiedName; }
    int32_t GetFlags() const { return m_flags; }  // for whoever sets them
    ConstPath GetPath() const { return m_hasPath ? &m_path : nullptr; }
    [[nodiscard]] MgErr SetQualifiedName(const QualifiedName& name);
    void SetFlags(int32_t flags);
    void SetPath(OrNull<ConstPath> path);  // copied; null: none

    // 0 or 0x100, under the flags of TDCompare.h. The path makes no difference.
    uint32_t CmpTD(const TDTypedefImp* other, CmpFlags flags) const;
    int32_t CompareForSorting(const TDTypedefImp* other) const;
    TDTypedefImpPtr CheckIn() const;
    TDTypedefImpPtr CloneOrCheckOut() const;

private:
    QualifiedName m_qualifiedName;
    int32_t m_flags;
    PathRef m_path;  // part of the identity, but not flattened
    bool m_hasPath = false;
};

// References to attributes, one word each; null when there is none.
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
    explicit TDRName(const TDNameImpPtr& nameOrNone);  // checked in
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

    // kFailureErr without an attribute.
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
    explicit TDRTypedef(const TDWTypedef& sourceOrNone);  // checked in, like the next one
    TDRTypedef(const QualifiedName& name, int32_t flags) : TDRTypedef(TDWTypedef(name, flags)) {}
    const TDTypedefImpPtr& GetImpPtr() const { return m_typedef; }

    const QualifiedName& GetQualifiedName() const { return m_typedef ? m_typedef->GetQualifiedName() : QualifiedName::kEmpty; }
    const QualifiedName* GetQualifiedNamePtr() const { return m_typedef ? &m_typedef->GetQualifiedName() : nullptr; }
    int32_t GetFlags() const { return m_typedef ? m_typedef->GetFlags() : 0; }
    ConstPath GetPath() const { return m_typedef ? m_typedef->GetPath() : nullptr; }

private:
    TDTypedefImpPtr m_typedef;
};
