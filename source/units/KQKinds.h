// The kinds of program units. Those with a diagram derive from StandardKQ, and only they can be cloned.
#pragma once
#include "units/Gexon.h"

class JqVariant;

class StandardKQ : public Gexon {
public:
    explicit StandardKQ(const LinkIdentity& identity) : StandardKQ(kStandardKQ, identity) {}
    StandardKQ(const StandardKQ& original, const LinkIdentity& identity) : Gexon(original, identity), m_dataLog(original.m_dataLog) {}

    Gexon* CreateClone(const LinkIdentity& identity, int32_t cloneNumber) override;
    void CloneKQUninit() override;
    bool IsStandardKQ() const override { return true; }

    void* m_dataLog = nullptr;  // the data log's record; a clone shares its original's

protected:
    StandardKQ(KQTypes kind, const LinkIdentity& identity) : Gexon(kind, identity) {}
};

// A simulation. Its parameters are stored as a variant.
class SubSystemKQ final : public StandardKQ {
public:
    explicit SubSystemKQ(const LinkIdentity& identity) : StandardKQ(kSubSystemKQ, identity) {}
    SubSystemKQ(const SubSystemKQ& original, const LinkIdentity& identity);
    ~SubSystemKQ() override;

    int32_t GetDiagType() const override { return 253; }
    Gexon* CreateClone(const LinkIdentity& identity, int32_t cloneNumber) override;
    MgErr LoadClassSpecificResources(LoadInstrumentSource* source, int32_t id) override;
    JqVariant** SimParamsPtr() { return &m_simParams; }
    [[nodiscard]] MgErr SetSimParam(OrNull<const JqVariant*> value);  // null removes the parameter

private:
    JqVariant* m_simParams = nullptr;
};

class StatechartKQ final : public StandardKQ {
public:
    explicit StatechartKQ(const LinkIdentity& identity) : StandardKQ(kStatechartKQ, identity) {}
    StatechartKQ(const StatechartKQ& original, const LinkIdentity& identity) : StandardKQ(original, identity) {}

    int32_t GetDiagType() const override { return 322; }
    Gexon* CreateClone(const LinkIdentity& identity, int32_t cloneNumber) override;
    bool IsStatechartKQ() const override { return true; }
};

class LadderKQ final : public StandardKQ {
public:
    explicit LadderKQ(const LinkIdentity& identity) : StandardKQ(kLadderKQ, identity) {}
    LadderKQ(const LadderKQ& original, const LinkIdentity& identity) : StandardKQ(original, identity) {}

    Gexon* CreateClone(const LinkIdentity& identity, int32_t cloneNumber) override;
    bool IsLadderKQ() const override { return true; }
};

// Always reentrant.
class FacadeKQ final : public StandardKQ {
public:
    explicit FacadeKQ(const LinkIdentity& identity) : StandardKQ(kFacadeKQ, identity) { m_persistFlags1 |= kKQReentrant; }
    FacadeKQ(const FacadeKQ& original, const LinkIdentity& identity) : StandardKQ(original, identity) { m_persistFlags1 |= kKQReentrant; }

    Gexon* CreateClone(const LinkIdentity& identity, int32_t cloneNumber) override;
    bool IsFacadeKQ() const override { return true; }
};

class GlobalKQ final : public Gexon {
public:
    explicit GlobalKQ(const LinkIdentity& identity) : Gexon(kGlobalKQ, identity) {}
};

class ControlKQ final : public Gexon {
public:
    explicit ControlKQ(const LinkIdentity& identity) : Gexon(kControlKQ, identity) {}

    bool IsControlKQ() const override { return true; }
    // The class library whose private data the control describes; null if there is none.
    LinkObj* GetOwningClass() const { return m_owningClass; }
    void SetOwningClass(OrNull<LinkObj*> udClass) { m_owningClass = udClass; }

private:
    LinkObj* m_owningClass = nullptr;
};

class ProbeKQ final : public Gexon {
public:
    explicit ProbeKQ(const LinkIdentity& identity) : Gexon(kProbeKQ, identity) {}
    ProbeKQ(const ProbeKQ& original, const LinkIdentity& identity);

    // Copies this probe for another context into *unit. An existing probe there is replaced and keeps its address.
    // After an error an existing probe is empty, and a null pointer stays null.
    [[nodiscard]] MgErr CopyForCrossLoad(const LinkIdentity& identity, Gexon** unit) const;
};

// Proxies for a unit of another engine: PxCallerKQ for one that calls from there, PxCalleeKQ for one that is called
// there.
class PxCallerKQ final : public Gexon {
public:
    explicit PxCallerKQ(const LinkIdentity& identity) : Gexon(kPxCallerKQ, identity) {}
};

class PxCalleeKQ final : public Gexon {
public:
    explicit PxCalleeKQ(const LinkIdentity& identity) : Gexon(kPxCalleeKQ, identity) {}
};
