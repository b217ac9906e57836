// The OM ids of refnums for the application's own objects, such as units, controls and projects. The code of the
// object's class distinguishes them; external classes also have a name. The element is the type of a control's value
// or the function type of a unit. A refnum with an element is strict.
#pragma once
#include "types/core/descriptors/QualifiedName.h"
#include "types/kinds/refnums/TDContainerDAZu.h"

// SavedClass and ClassOfSaved pass these values to and from saved data as 16-bit numbers, so
// changing one changes the meaning of existing data.
enum JQObjClass : int16_t {
    kClassApplication = 1,
    kClassUnit = 2,
    kClassGeneric = 3,  // for code that doesn't know the class
    kClassTarget = 91,
};

// Adds a class code, an external kind and a name to the element held by the base class. All of
// them count for identity, so the setters are for writable ids only: changing a checked-in id
// would put it out of step with its place in the dictionary.
class TDJQObjDAZuImp : public TDContainerDAZuBaseImp {
public:
    explicit TDJQObjDAZuImp(int16_t classId, const TDImpPtr& elementOrNone = gNullImpPtr, QuadChar externalKindOrNone = 0,
                            const QualifiedName& nameOrNone = {})
        : TDContainerDAZuBaseImp(kRefJQObj, elementOrNone), m_classCode(classId), m_externalKind(externalKindOrNone), m_name(nameOrNone)
    {
    }

    int16_t GetClassID() const { return m_classCode; }
    // The kind of an external class, such as 'QMRT'.
    QuadChar GetExternalKind() const { return m_externalKind; }
    const QualifiedName& GetQualifiedName() const { return m_name; }
    void SetClassID(int16_t classId);
    void SetExternalKind(QuadChar externalKindOrNone);
    [[nodiscard]] MgErr SetQualifiedName(const QualifiedName& nameOrNone);
    bool IsRecursiveType() const;

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    // CheckIn and CloneOrCheckOut start from this instance. The three fields of this class are
    // passed here because it doesn't override the member copying functions; a new field needs the
    // same, or copies lose it. The element is left null for the inherited functions that run next.
    TDOMIdImpPtr NewInstance() const override { return new TDJQObjDAZuImp(m_classCode, nullptr, m_externalKind, m_name); }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;
    int32_t DefinedType(Bool32 fallback) const override { return 1; }
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;

    bool IsJQObjDAZu() const override { return true; }
    // Compares the code itself, unlike the tests below, which ask the object manager.
    bool IsJQObjAppDAZu() const override { return m_classCode == kClassApplication; }
    bool IsJQObjKQOMId() const override;
    bool IsJQObjStrictKQOMId() const override;
    bool IsJQObjControlDAZu() const override;
    bool IsJQObjStrictControlDAZu() const override;
    bool IsJQObjProjectDAZu() const override;
    bool IsJQObjSceneDAZu() const override;
    bool IsJQObjJQTargetDAZu() const override;

private:
    // DAZuCmpCore calls CmpOtherClass if the class codes differ, CmpUnits for units and CmpObjects
    // for other known classes. The results are directional: swapping the two ids can turn
    // kDiffConvert into kDiffClass.
    uint32_t CmpOtherClass(const TDJQObjDAZuImp& other, DAZuCmpFlags flags) const;
    uint32_t CmpUnits(const TDJQObjDAZuImp& other) const;
    uint32_t CmpNames(const TDJQObjDAZuImp& other) const;
    uint32_t CmpObjects(const TDJQObjDAZuImp& other) const;
    uint32_t CmpElements(const TDJQObjDAZuImp& other, CmpFlags flags) const;  // returns differences from TDCompare.h

    int16_t m_classCode;
    // Zero if there is none.
    QuadChar m_externalKind;
    QualifiedName m_name;
};

class TDRJQObjDAZu : public TDROMIdOfKind<TDRContainerDAZuBase, &TDOMIdImp::IsJQObjDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    // The temporary is never stored itself: CheckIn returns an equal id from the dictionary or
    // enters a new instance, so it may live on the stack.
    TDRJQObjDAZu(int16_t classId, const TDImpPtr& elementOrNone) : TDROMIdOfKind(TDJQObjDAZuImp(classId, elementOrNone).CheckIn()) {}

    // The cast is valid because the base class keeps only ids that pass IsJQObjDAZu. Null for a
    // null reference, hence the tests in the functions below.
    const TDJQObjDAZuImp* Imp() const { return static_cast<const TDJQObjDAZuImp*>(m_id.Get()); }
    int16_t GetClassID() const { return m_id ? Imp()->GetClassID() : int16_t(0); }
    QuadChar GetExternalKind() const { return m_id ? Imp()->GetExternalKind() : QuadChar(0); }
    const QualifiedName& GetQualifiedName() const { return m_id ? Imp()->GetQualifiedName() : QualifiedName::kEmpty; }
    bool HasQualifiedName() const { return GetQualifiedName().GetNumParts() > 0; }
};

class TDWJQObjDAZu : public TDWOMIdOfKind<TDWContainerDAZuBase, &TDOMIdImp::IsJQObjDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    // Allocated on the heap, since the reference keeps this very object, which stays writable
    // until it is checked in.
    TDWJQObjDAZu(int16_t classId, const TDImpPtr& elementOrNone) : TDWOMIdOfKind(TDOMIdImpPtr(new TDJQObjDAZuImp(classId, elementOrNone))) {}
    TDJQObjDAZuImp* Imp() const { return static_cast<TDJQObjDAZuImp*>(m_id.Get()); }
};

using TDJQObjDAZuFactory = TDOMIdFactoryOf<TDJQObjDAZuImp>;
// Being constinit, it is ready before any dynamic initialization runs, so the order of start-up
// between source files doesn't matter.
inline constinit TDJQObjDAZuFactory gJQObjDAZuFactory;
