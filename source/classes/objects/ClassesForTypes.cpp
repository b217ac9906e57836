// Operations on classes for the types of class instances, and for functions that handle values of any type.
#include "classes/objects/ClassesForTypes.h"
#include "classes/data/ClassProbe.h"
#include "classes/data/FlatClassData.h"
#include "classes/objects/ClassTypeChecks.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"

namespace {

// Passes a null datum on as a null pointer, which ReadData relies on when it is called without
// one.
UDClassInstPtr* ValueAt(void* datum) { return static_cast<UDClassInstPtr*>(datum); }
const UDClassInstPtr& ValueAt(const void* datum) { return *static_cast<const UDClassInstPtr*>(datum); }

// Holds the class of a type until the end of the scope.
class ClassOfType {
public:
    ClassOfType(OrNull<const TDUDClassInstDAZuImp*> id, ClassLookup lookup) : m_err(AddOrGetClass(id, nullptr, m_class.Slot(), lookup)) {}
    // For a datum of that type. It may be null, but mostly has a value of this very class, which saves the search.
    ClassOfType(const TDUDClassInstDAZuImp* id, ClassLookup lookup, OrNull<const UDClassInstPtr*> datum) : m_err(Find(id, lookup, datum)) {}
    ClassOfType(const TDROMId& id, ClassLookup lookup) : ClassOfType(TDRUDClassInstDAZu(id).Imp(), lookup) {}
    ClassOfType(const TDR& type, ClassLookup lookup) : ClassOfType(ClassIdOf(type), lookup) {}

    explicit operator bool() const { return m_class.Get(); }
    OMUDClass* operator->() const { return m_class; }
    OMUDClass* Get() const { return m_class; }
    MgErr Error() const { return m_err; }

private:
    // The value's class may be a descendant of the type's class or may have been renamed, so it is
    // used only if it is the one found by this id. Otherwise, and for a null value, the normal
    // search runs.
    MgErr Find(const TDUDClassInstDAZuImp* id, ClassLookup lookup, OrNull<const UDClassInstPtr*> datum)
    {
        OMUDClass* const cls = datum ? datum->GetClass() : nullptr;
        if (!cls || !cls->IsFoundBy(id))
            return AddOrGetClass(id, nullptr, m_class.Slot(), lookup);
        // The slot holds a counted reference whichever way it is filled. AddOrGetClass hands one
        // out, so the shortcut has to add its own, or the release at the end of the scope would
        // take away someone else's.
        cls->AddRef();
        *m_class.Slot() = cls;
        return kNoErr;
    }

    // Must stay declared before m_err. Members are initialized in the order of declaration, and
    // the call that yields m_err already writes the class into this slot.
    FoundClass m_class;
    const MgErr m_err;
};

// The value first points to the default that the class shares among its values, then gets data of
// its own. The order matters, since the second step works on what the first has set. The result is
// the error of the second step.
MgErr TakeDefaultOf(OMUDClass* cls, UDClassInstPtr* value)
{
    value->PointToDefaultDefault(cls);
    return value->SeparateFromDefaultDefault();
}

class ClassesForTypes : public IUDClassManagerForTDCore {
public:
    bool IsParent(const TDROMId& parent, const TDROMId& child) override { return OMUDClassMgr::MMgr && OMUDClassMgr::MMgr->IsParent(parent, child); }
    // Leaves *name untouched and returns false if the class isn't found.
    bool GetCurrentName(const TDROMId& id, QualifiedName* name) override
    {
        const ClassOfType cls(id, kFindLoadedClass);
        if (cls)
            *name = cls->GetIdentity().GetName();
        return bool(cls);
    }
    int32_t DefinedType(const TDROMId& id, Bool32 fallback) override
    {
        const ClassOfType cls(id, kFindLoadedClass);
        return cls ? cls->DefinedTypeAnswer() : fallback;
    }
    MgErr TakeDefault(const TDR& classType, void* datum) override
    {
        // The lookup may create a placeholder, so a type whose class isn't loaded can still get a
        // default value.
        const ClassOfType cls(classType, kFindOrMakePlaceholder);
        return cls ? TakeDefaultOf(cls.Get(), ValueAt(datum)) : cls.Error();
    }
    MgErr ResetToDefaultData(const TDR& classType, void* datum) override
    {
        const ClassOfType cls(classType, kFindOrMakePlaceholder);
        if (!cls)
            return kMemErr;
        // A value that still shares the default of this class is already reset, so it is left
        // alone and no copy is made.
        return ValueAt(datum)->IsDefaultDefaultOf(cls.Get()) ? kNoErr : TakeDefaultOf(cls.Get(), ValueAt(datum));
    }
    MgErr ReadData(const TDR& classType, JQDataReader* reader, OrNull<void*> datum) override
    {
        const TDUDClassInstDAZuImp* const id = ClassIdOf(classType);
        const ClassOfType cls(id, kFindOrMakePlaceholder, ValueAt(datum));
        UDClassReader_Bin source(reader);
        return OMUDClass::Unflatten(cls.Get(), id ? id->GetFlags() : 0, ValueAt(datum), 1, &source);
    }
    MgErr WriteData(const TDR& classType, JQDataWriter* writer, const void* datum) override
    {
        return OMUDClass::Flatten(writer, classType, &ValueAt(datum), nullptr);
    }
    int32_t FlatDataSize(const TDR& classType, JQDataWriter* writer, OrNull<const void*> datum) override
    {
        uint32_t size = 0;
        // An error is only logged, since the return value has no room for it. The caller then gets
        // what size holds, which is 0 unless Flatten has changed it.
        if (const MgErr err = OMUDClass::Flatten(writer, classType, &ValueAt(datum), &size))
            DBG_REPORT(kDWarn, "No size for a value of a class, error " << err);
        return int32_t(size);
    }
    MgErr CopyData(const TDR& classType, const void* source, void* destination, OrNull<const JQContext*> context) override
    {
        if (ValueAt(source))
            return UDClassInstPtr::Copy(ValueAt(source), ValueAt(destination), context);
        (void)ValueAt(destination)->Deflate(true);  // null stands for a value of the topmost class of all
        return kNoErr;
    }
    bool MatchesProbe(const TDROMId& id, const TDR& cluster) override
    {
        const ClassOfType cls(id, kFindClass);
        if (!cls)
            DBG_REPORT(kDWarn, "Cannot find UDClass");
        return cls && IsProbeOfClass(cls.Get(), cluster);
    }
    MgErr CopyDataConvert(const TDR& classType, const TDR& destinationTD, const void* source, void* destination, ConvertFlags flags) override
    {
        // The probe layout is used only if the caller asks for it and the destination isn't a
        // class instance. Between two class types the ordinary conversion runs even with the flag
        // set.
        if (flags & kConvertForProbe && !destinationTD.IsUDClassInst()) {
            const ClassOfType cls(classType, kFindClass);
            return cls ? CopyToClassProbe(ValueAt(source), destinationTD, destination) : cls.Error();
        }
        return UDClassInstPtr::CopyFromOtherType(ValueAt(source), ValueAt(destination), destinationTD);
    }
    void Release(void* datum, bool mayCloseClass) override { (void)ValueAt(datum)->Deflate(mayCloseClass); }
    // Shrinks only values left over from a class that has since been replaced: the value must
    // exist, its class must differ from the loaded class of the type, and that class must have a
    // replacement. The value then becomes a default value of the loaded class, so its old contents
    // are lost.
    int32_t ShrinkData(const TDR& classType, void* datum) override
    {
        const ClassOfType cls(classType, kFindLoadedClass);
        UDClassInstPtr* const value = ValueAt(datum);
        if (!cls || !*value || value->GetClass() == cls.Get() || !value->GetClass()->GetReplacement())
            return 0;  // nothing is released, not even for values of descendants
        const int32_t released = value->Deflate(true);
        // The result is the net gain. If 100 bytes were released and an instance of the new class
        // takes 40, it is 60, and it is negative if the new instance is the larger one. If no
        // default could be made, nothing new was taken and the full 100 count.
        return TakeDefaultOf(cls.Get(), value) ? released : released - cls->InstanceSize();
    }
    // A null value has no class to ask, so it gets the null type and not the topmost class.
    const TDR& GetTypeOfInstance(const void* datum) override { return ValueAt(datum) ? ValueAt(datum).GetClass()->GetInstanceType() : GNullTD(); }
};

class ClassData : public IUDClassData {
public:
    UDClassInstance GetInstance(const void* classDatum) override
    {
        const UDClassInstPtr& value = ValueAt(classDatum);
        if (!value)
            return {};
        const OMUDClass& cls = *value.GetClass();
        return {&cls, cls.GetIdentity().GetContext(), cls.GetIdentity().GetName(), cls.GetAllLvlTDR(), value.GetData()};
    }
    bool IsDefaultDefaultForTDRUDClassInst(const TDR& type, const void* datum) override
    {
        const ClassOfType cls(type, kFindClass);
        // A null value counts as the default without a comparison, but only once the class is
        // found. For an unknown class the answer is false, even for null.
        return cls && (!ValueAt(datum) || !UDClassInstPtr::NotEqual(ValueAt(datum), cls->DefaultDefault()));
    }
    int32_t UDClassInstPtr_CompareData(const void* a, const void* b, int32_t) override { return UDClassInstPtr::CompareData(ValueAt(a), ValueAt(b)); }
    TDR OMUDClass_OneLvlTDRIfNeeded(const TDR& type) override
    {
        // Only class instances and clusters are converted, and other types come back unchanged.
        return type.IsUDClassInst() || type.IsClust() ? TDR(OMUDClass::OneLvlTDRIfNeeded(type)) : type;
    }
    MgErr WriteXML(XMLDataWriter* writer, const TDR&, const void* datum) override
    {
        return CodeOf([&] { WriteClassDataXML(writer, ValueAt(datum)); });
    }
    MgErr ReadXML(XMLDataReader* reader, const TDR& classType, void* datum) override
    {
        const ClassOfType cls(classType, kFindOrMakePlaceholder);
        // The result of Unflatten can be dropped below because the reader keeps the error itself.
        UDClassReader_XML source(reader);
        (void)OMUDClass::Unflatten(cls.Get(), TDRUDClassInst(classType).GetDAZu().GetFlags(), ValueAt(datum), 1, &source);
        return source.GetError();  // returns the first error
    }
};

}  // namespace

IUDClassManagerForTDCore* GetClassesForTypes()
{
    // Created at the first call, which C++ makes safe even if several threads come at once. The
    // object has no fields of its own, so all callers can share it.
    static ClassesForTypes classes;
    return &classes;
}

IUDClassData* GetClassData()
{
    static ClassData data;
    return &data;
}

// A type with variants but no class gives kMayHoldClasses and therefore false.
bool UDClassNeedsInflateForArrayElts(const TDR& element) { return TDRMayContainUDClassData(element, nullptr) == kHoldsClasses; }
