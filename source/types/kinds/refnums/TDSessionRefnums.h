// The kinds of session refnums. They differ in the class that they use if no class name is given.
#pragma once
#include "types/kinds/refnums/TDIVIOMId.h"
#include "types/kinds/refnums/TDRCRefnum.h"

class TDOculRefnumImp : public TDIORefnumImp {
public:
    explicit TDOculRefnumImp(OrNull<const char*> className = nullptr) : TDIORefnumImp(new TDIOOMIdImp(kRefOcul, className ? className : "OCUL")) {}
    explicit TDOculRefnumImp(const TDOMIdImpPtr& daZu) : TDIORefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDOculRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsOculRef() const override { return true; }
};

class TDVisaRefnumImp : public TDIORefnumImp {
public:
    explicit TDVisaRefnumImp(OrNull<const char*> className = nullptr) : TDIORefnumImp(new TDIOOMIdImp(kRefVisa, className ? className : "Instr")) {}
    explicit TDVisaRefnumImp(const TDOMIdImpPtr& daZu) : TDIORefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDVisaRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsRefnumTag() const override { return true; }
    bool IsVisaRef() const override { return true; }
};

class TDIVIRefnumImp : public TDIORefnumImp {
public:
    explicit TDIVIRefnumImp(OrNull<const char*> className = nullptr) : TDIORefnumImp(new TDIVIOMIdImp(className)) {}
    explicit TDIVIRefnumImp(const TDOMIdImpPtr& daZu) : TDIORefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDIVIRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsRefnumTag() const override { return true; }
    bool IsIVIRef() const override { return true; }
};

class TDUserDefinedRefnumImp : public TDUDRefnumImp {
public:
    explicit TDUserDefinedRefnumImp(OrNull<const char*> kindName = "", OrNull<const char*> className = "Generic Thing")
        : TDUDRefnumImp(new TDUserDefinedDAZuImp(kRefUserDefined, kindName, className))
    {
    }
    explicit TDUserDefinedRefnumImp(const TDOMIdImpPtr& daZu) : TDUDRefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDUserDefinedRefnumImp; }
    int32_t CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                        MgErr& err) const override;
    void Accept(ITDVisitor* visitor) override;
    bool IsUserDefinedRef() const override { return true; }
    bool IsFPGAInterfaceType() const override;
};

class TDUserDefinedTagRefnumImp : public TDUDRefnumImp {
public:
    explicit TDUserDefinedTagRefnumImp(OrNull<const char*> kindName = "", OrNull<const char*> className = "Generic Tag Thing")
        : TDUDRefnumImp(new TDUserDefinedDAZuImp(kRefUserDefinedTag, kindName, className))
    {
    }
    explicit TDUserDefinedTagRefnumImp(const TDOMIdImpPtr& daZu) : TDUDRefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDUserDefinedTagRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsRefnumTag() const override { return true; }
    bool IsUserDefinedTagRef() const override { return true; }
};

class TDUserDefinedTagFlattenRefnumImp : public TDUDRefnumImp {
public:
    explicit TDUserDefinedTagFlattenRefnumImp(OrNull<const char*> kindName = "", OrNull<const char*> className = "Generic Tag Thing")
        : TDUDRefnumImp(new TDUserDefinedDAZuImp(kRefUserDefinedTagFlatten, kindName, className))
    {
    }
    explicit TDUserDefinedTagFlattenRefnumImp(const TDOMIdImpPtr& daZu) : TDUDRefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDUserDefinedTagFlattenRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsRefnumTag() const override { return true; }
    bool IsUserDefinedTagFlattenRef() const override { return true; }
};

// Data acquisition tasks. A saved type is read back as a plain user-defined tag.
class TDSampraRefnumImp : public TDUDRefnumImp {
public:
    explicit TDSampraRefnumImp(OrNull<const char*> className = nullptr)
        : TDUDRefnumImp(new TDUserDefinedDAZuImp(kRefUserDefinedTag, "FQDAQ", className ? className : "Task"))
    {
    }
    TDImpPtr NewInstance() const override { return new TDSampraRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsRefnumTag() const override { return true; }
    bool IsUserDefinedTagRef() const override { return true; }
    bool IsSampraRef() const override { return true; }
};

// References also build descriptors: TDRVisaRefnum("Instr"). A null class name stands for the kind's default class.
#define TD_SESSION_REFERENCES(name, family, isKind, Parameters, arguments)                                          \
    class TDW##name##Refnum : public TDWOfKind<TDW##family##Refnum, &TDImp::isKind> {                               \
    public:                                                                                                         \
        using TDWOfKind::TDWOfKind;                                                                                 \
        explicit TDW##name##Refnum Parameters : TDWOfKind(TDImpPtr(new TD##name##RefnumImp arguments)) {}           \
    };                                                                                                              \
    class TDR##name##Refnum : public TDROfKind<TDR##family##Refnum, &TDImp::isKind> {                               \
    public:                                                                                                         \
        using TDROfKind::TDROfKind;                                                                                 \
        explicit TDR##name##Refnum Parameters : TDROfKind(TDW##name##Refnum arguments) {}                           \
    };
#define TD_SESSION_KINDS(ByClass, ByKindAndClass)                             \
    ByClass(Ocul, IO, IsOculRef)                                              \
    ByClass(Visa, IO, IsVisaRef)                                              \
    ByClass(IVI, IO, IsIVIRef)                                                \
    ByClass(Sampra, UD, IsSampraRef)                                          \
    ByKindAndClass(UserDefined, UD, IsUserDefinedRef)                         \
    ByKindAndClass(UserDefinedTag, UD, IsUserDefinedTagRef)                   \
    ByKindAndClass(UserDefinedTagFlatten, UD, IsUserDefinedTagFlattenRef)
#define TD_BY_CLASS(name, family, isKind) TD_SESSION_REFERENCES(name, family, isKind, (OrNull<const char*> className), (className))
#define TD_BY_KIND_AND_CLASS(name, family, isKind) \
    TD_SESSION_REFERENCES(name, family, isKind, (OrNull<const char*> kindName, OrNull<const char*> className), (kindName, className))
TD_SESSION_KINDS(TD_BY_CLASS, TD_BY_KIND_AND_CLASS)
#undef TD_BY_CLASS
#undef TD_BY_KIND_AND_CLASS
#undef TD_SESSION_REFERENCES

using TDOculRefnumFactory = TDRefnumFactoryOf<TDOculRefnumImp>;
using TDVisaRefnumFactory = TDRefnumFactoryOf<TDVisaRefnumImp>;
using TDIVIRefnumFactory = TDRefnumFactoryOf<TDIVIRefnumImp>;
using TDUserDefinedRefnumFactory = TDRefnumFactoryOf<TDUserDefinedRefnumImp>;
using TDUserDefinedTagRefnumFactory = TDRefnumFactoryOf<TDUserDefinedTagRefnumImp>;
using TDUserDefinedTagFlattenRefnumFactory = TDRefnumFactoryOf<TDUserDefinedTagFlattenRefnumImp>;
inline constinit TDOculRefnumFactory gOculRefnumFactory;
inline constinit TDVisaRefnumFactory gVisaRefnumFactory;
inline constinit TDIVIRefnumFactory gIVIRefnumFactory;
inline constinit TDUserDefinedRefnumFactory gUserDefinedRefnumFactory;
inline constinit TDUserDefinedTagRefnumFactory gUserDefinedTagRefnumFactory;
inline constinit TDUserDefinedTagFlattenRefnumFactory gUserDefinedTagFlattenRefnumFactory;
