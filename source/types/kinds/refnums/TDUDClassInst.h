// Instances of user-defined classes. The type gives the class. The class manager handles the data; see
// IUDClassManagerForTDCore.h.
#pragma once
#include "types/core/descriptors/QualifiedName.h"
#include "types/kinds/refnums/TDRefnum.h"

struct JQDataOptions;

// The link name of the class that all others descend from. Types and data store the name of a class as a Pascal
// string that contains Pascal strings, the last of them empty. It is never empty itself. This class and some old
// ones have a plain name instead.
inline constexpr char g_kUltBaseClassLinkNameC[] = "Quormex Object";
// Writes a class's name. Returns kCorruptErr, and reports it, if the name takes more than 255 bytes; `pstr` then
// stays unchanged. `pstr` must have room for 256 bytes.
[[nodiscard]] MgErr QualifiedNameToPStrHack(const QualifiedName& name, PStr pstr);
// Returns kFailureErr if `name` is null, kCorruptErr if the text is empty or damaged or if it has an empty name.
[[nodiscard]] MgErr PStrHackToQualifiedName(QualifiedName* name, ConstPStr pstr);
// Returns true if PStrHackToQualifiedName would give exactly this name.
bool IsPStrHackOf(const QualifiedName& name, ConstPStr pstr);
// If the class is from a packed library that has been renamed, replaces the library's former name in `nameInOut`.
// Returns the errors of QualifiedNameToPStrHack and PStrHackToQualifiedName.
[[nodiscard]] MgErr TakeClassNameOfToday(const JQDataOptions& options, PStr nameInOut);

inline const JQContext* AnyContext() { return reinterpret_cast<const JQContext*>(UINTPTR_MAX); }

class OMUDClass;

class TDUDClassInstDAZuImp final : public TDOMIdImp {
public:
    static constexpr uint16_t kALL_USED_FLAGS_MASK = 1;

    // The class that the class manager found for this OM id, and the manager's number of changes at that time. Only
    // the class manager uses them, under its own lock.
    struct KnownClass {
        OMUDClass* cls = nullptr;
        uint32_t changes = 0;
    };
    KnownClass& Known() const { return m_knownClass; }

    TDUDClassInstDAZuImp() : TDOMIdImp(kRefUDClassInst) {}

    uint16_t GetFlags() const { return m_flags; }
    // With flag 1, values of the class are dropped when they are read. Unknown flags, which files may have, are
    // reported and dropped.
    void SetFlags(uint16_t flags);
    ConstPStr GetClassName() const { return m_className; }
    const QualifiedName& GetQualifiedName() const { return m_qualifiedName; }
    // Returns kCorruptErr if this is not the name of a class. The OM id then keeps its former name.
    [[nodiscard]] MgErr SetClassName(ConstPStr name);
    void GetCurrentName(PStr name) const;              // the name to write: the new one if the class was renamed

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override;  // of the same class
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    // Writes a renamed class under its new name.
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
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
    // The reference is null if the name is invalid.
    TDWUDClassInstDAZu(uint16_t flags, OrNull<const JQContext*> context, ConstPStr className);
    TDUDClassInstDAZuImp* Imp() const { return static_cast<TDUDClassInstDAZuImp*>(m_id.Get()); }
    [[nodiscard]] MgErr SetClassName(ConstPStr name) { return m_id ? Imp()->SetClassName(name) : kFailureErr; }
};

class TDRUDClassInstDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsUDClassInstDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    TDRUDClassInstDAZu(uint16_t flags, OrNull<const JQContext*> context,
                       ConstPStr className) : TDROMIdOfKind(TDWUDClassInstDAZu(flags, context, className)) {}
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
    int32_t CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsUDClassInst() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override { return 0; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DefinedType(Bool32 fallback) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    // If `dispose` is false, the data get their default value.
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    // Also converts data to the present version of their class.
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    // `differences` is a CmpResult, which is returned unchanged if the datum is not a class instance.
    int32_t CompareClassData(int32_t differences, OrNull<const void*> datum, OrNull<const TDImp*> other, TDImp** resultInOut) const override;
};

class TDWUDClassInst : public TDWOfKind<TDWRefnum, &TDImp::IsUDClassInst> {
public:
    using TDWOfKind::TDWOfKind;
    // The reference is null if the name is invalid.
    TDWUDClassInst(uint16_t flags, OrNull<const JQContext*> context, ConstPStr className, OrNull<const char*> label);
};

class TDRUDClassInst : public TDROfKind<TDRRefnum, &TDImp::IsUDClassInst> {
public:
    using TDROfKind::TDROfKind;
    TDRUDClassInst(uint16_t flags, OrNull<const JQContext*> context, ConstPStr className, OrNull<const char*> label)
        : TDROfKind(TDWUDClassInst(flags, context, className, label))
    {
    }
    static TDRUDClassInst ConstructUltBaseClass();
    TDRUDClassInstDAZu GetDAZu() const { return TDRUDClassInstDAZu(TDRRefnum::GetDAZu()); }
};

// Returns the OM id of a type of class instances without counting a reference. Returns null for other types.
const TDUDClassInstDAZuImp* ClassIdOf(const TDR& type);

using TDUDClassInstFactory = TDRefnumFactoryOf<TDUDClassInstImp>;
inline constinit TDUDClassInstFactory gUDClassInstFactory;
