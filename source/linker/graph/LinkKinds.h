// Base templates for kinds of link objects and references. They contain what nearly every kind would repeat: its
// code, the kind of its refee, its refer and its refee.
#pragma once
#include "linker/graph/LinkRef.h"

// InheritsFrom accepts the kind's own code and the codes of its base classes.
template <class Base, QuadChar kind> class LinkKind : public Base {
public:
    static constexpr QuadChar kType = kind;

    bool InheritsFrom(KindCode type) const override { return type == kind || Base::InheritsFrom(type); }
    QuadChar GetType() const override { return kind; }

protected:
    using Base::Base;
};

// References that can be bound only to objects of one kind.
template <class Base, QuadChar kind, QuadChar refeeKind> class LinkRefKindTo : public LinkKind<Base, kind> {
public:
    QuadChar GetRefeeType() const override { return refeeKind; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override
    {
        return object->InheritsFrom(refeeKind) ? Base::LinkObjMatch(object, load) : int32_t(LinkRef::kNoMatch);
    }

protected:
    using LinkKind<Base, kind>::LinkKind;
};

// Like LinkRefKindTo, for base classes that don't store refer and refee. Further arguments are passed to the base
// class.
template <class Base, QuadChar kind, QuadChar refeeKind, class Refee = LinkObj, class Refer = LinkObj>
class LinkRefBetween : public LinkRefKindTo<Base, kind, refeeKind> {
public:
    Refer* GetRefer() const { return m_refer; }
    Refee* GetRefee() const override { return m_refee; }

protected:
    template <class... More>
    LinkRefBetween(const LinkIdentity& refee, Refer* refer, const More&... more) : LinkRefKindTo<Base, kind, refeeKind>(refee, refer, more...), m_refer(refer)
    {
    }
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override
    {
        const MgErr err = Base::PatchCore(newRefee);
        if (!err)
            m_refee = static_cast<Refee*>(newRefee);
        return err;
    }

    Refer* const m_refer;
    Refee* m_refee = nullptr;
};
