// Instances of user-defined classes. Their type says which class; the data are the classes' own business, see
// IUDClassManagerForTDCore.h.
#pragma once
#include "types/core/descriptors/QualifiedName.h"
#include "types/kinds/refnums/TDRefnum.h"

// A class's name as QualifiedNameToPStrHack writes it, never empty.
using PackedClassName = ConstPStr;

// 0, or 1: values of the class are dropped when they are read. Other bits, as files may have them, are reported and dropped.
using UDClassInstFlags = uint16_t;

struct JQDataOptions;

// A class's name as types and data hold it: a Pascal string of Pascal strings that ends with an empty one. The class that
// all others descend from has a plain name, and so have some old classes.
inline constexpr char g_kUltBaseClassLinkNameC[] = "Quormex Object";
// kCorruptErr, reported: it takes more than 255 bytes. pstr has 256, and stays as it is then.
[[nodiscard]] MgErr QualifiedNameToPStrHack(const QualifiedName& name, PStr pstr);
// kFailureErr: no name to fill; kCorruptErr: an empty or damaged text, and an empty name.
[[nodiscard]] MgErr PStrHackToQualifiedName(QualifiedName* name, PackedClassName pstr);
bool IsPStrHackOf(const QualifiedName& name, PackedClassName pstr);  // whether that would give the very same name
// A class of a packed library that was renamed gets its name of today. Errors as above.
[[nodiscard]] MgErr TakeClassNameOfToday(const JQDataOptions& options, PStr nameInOut);

inline const JQContext* AnyContext() { return reinterpret_cast<const JQContext*>(UINTPTR_MAX); }

class OMUDClass;

class TDUDClassInstDAZuImp final : public TDOMIdImp {
public:
    static constexpr uint16_t kALL_USED_FLAGS_MASK = 1;

    // What the classes found for the id, and how often they had changed by then. Theirs alone, under their lock.
    struct KnownClass {
        OMUDClass* cls = nullptr;
        uint32_t changes = 0;
    };
    KnownClass& Known() const { return m_knownClass; }

    TDUDClassInstDAZuImp() : TDOMIdImp(kRefUDClassInst) {}

    uint16_t GetFlags() const { return m_flags; }
    void SetFlags(UDClassInstFlags flags);  // unknown ones are reported and dropped
    ConstPStr GetClassName() const { return m_className; }
    const QualifiedName& GetQualifiedName() const { return m_qualifiedName; }
    [[nodiscard]] MgErr SetClassName(PackedClassName name);  // kCorruptErr: not a class's name; it keeps the former one
    void GetCurrentName(PStr name) const;              // what it is written as: of a renamed class the new name

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override;  // of the same class
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;  // a renamed class under its new name
    MgErr ConstructDAZu(TDDataReader* reader) override;
    const JQContext* GetContext() const override { return m_context; }
    void SetContext(OrNull<const JQContext*> context) override;
    bool HoldsContext() const override { return true; }
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsUDClassInstDAZu() const override { return true; }

private:
    uint16_t m_flags = 0;
    const JQContext* m_context = nullptr;
    uint8_t m_className[256] = {};
    QualifiedName m_qualifiedName;
    mutable KnownClass m_knownClass;
};

class TDWUDClassInstDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsUDClassInstDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    TDWUDClassInstDAZu(UDClassInstFlags flags, OrNull<const JQContext*> context, PackedClassName className);  // null for a bad name
    TDUDClassInstDAZuImp* Imp() const { return static_cast<TDUDClassInstDAZuImp*>(m_id.Get()); }
    [[nodiscard]] MgErr SetClassName(PackedClassName name) { return m_id ? Imp()->SetClassName(name) : kFailureErr; }
};

class TDRUDClassInstDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsUDClassInstDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    TDRUDClassInstDAZu(UDClassInstFlags flags, OrNull<const JQContext*> context,
                       PackedClassName className) : TDROMIdOfKind(TDWUDClassInstDAZu(flags, context, className)) {}
    static TDRUDClassInstDAZu ConstructUltBaseClass();
    const TDUDClassInstDAZuImp* Imp() const { return static_cast<const TDUDClassInstDAZuImp*>(m_id.Get()); }
    uint16_t GetFlags() const { return m_id ? Imp()->GetFlags() : uint16_t(0xFFFF); }
    ConstPStr GetClassName() const { return m_id ? Imp()->GetClassName() : nullptr; }
    const QualifiedName& GetQualifiedName() const { return m_id ? Imp()->GetQualifiedName() : QualifiedName::kEmpty; }
};

using TDUDClassInstDAZuFactory = TDOMIdFactoryOf<TDUDClassInstDAZuImp>;
inline constinit TDUDClassInstDAZuFactory gUDClassInstDAZuFactory;

class TDUDClassInstImp : public TDRefnumImp {
public:
    TDUDClassInstImp() : TDRefnumImp(new TDUDClassInstDAZuImp) {}
    explicit TDUDClassInstImp(const TDOMIdImpPtr& daZu) : TDRefnumImp(daZu) {}

    TDImpPtr NewInstance() const override { return new TDUDClassInstImp; }
    void Accept(ITDVisitor* visitor) override;
    int32_t CmpTDOverride(const AnyTDImp* other, CmpFlags flags, CmpResultSoFar& result) const override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsUDClassInst() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override { return 0; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DefinedType(Bool32 fallback) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr InflateDefData(void* datum, InflateKeepCode keep, InflateClearCode clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;  // without dispose they become defaults
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;  // also takes over what its class has become
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    int32_t CompareClassData(int32_t differences, OrNull<const void*> datum, OrNull<const AnyTDImp*> other, TDImp** resultInOut) const override;  // differences: a CmpResult, the answer for what is no class's value
};

class TDWUDClassInst : public TDWOfKind<TDWRefnum, &TDImp::IsUDClassInst> {
public:
    using TDWOfKind::TDWOfKind;
    // Null for a bad name.
    TDWUDClassInst(UDClassInstFlags flags, OrNull<const JQContext*> context, PackedClassName className, OrNull<const char*> label);
};

class TDRUDClassInst : public TDROfKind<TDRRefnum, &TDImp::IsUDClassInst> {
public:
    using TDROfKind::TDROfKind;
    TDRUDClassInst(UDClassInstFlags flags, OrNull<const JQContext*> context, PackedClassName className, OrNull<const char*> label)
        : TDROfKind(TDWUDClassInst(flags, context, className, label))
    {
    }
    static TDRUDClassInst ConstructUltBaseClass();
    TDRUDClassInstDAZu GetDAZu() const { return TDRUDClassInstDAZu(TDRRefnum::GetDAZu()); }
};

// The id in a type of class instances, without counting it; null for other types.
const TDUDClassInstDAZuImp* ClassIdOf(const TDR& type);

using TDUDClassInstFactory = TDRefnumFactoryOf<TDUDClassInstImp>;
inline constinit TDUDClassInstFactory gUDClassInstFactory;
