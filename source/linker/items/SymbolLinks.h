// Symbols of conditional compilation: a unit remembers which it was compiled for. Nobody defines any here, so each is empty.
#pragma once
#include "linker/items/ItemValueLinkRef.h"

// The item whose value a KQToCCSymbolLinkRef compares with the one its unit remembers. The value
// is fixed at construction, so another value means another object, and the references have to be
// bound to that one.
class CCSymbolLinkObj final : public RealLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("CCLO");

    CCSymbolLinkObj(const LinkIdentity& identity, const std::string& value) : RealLinkObj(identity, 1), m_value(value) {}
    const std::string& Value() const { return m_value; }

    bool InheritsFrom(QuadChar type) const override { return type == kType || RealLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    int32_t CheckContainingLibrary(int32_t type, JQLibrary** library, const LinkIdentity** identity) override;

private:
    const std::string m_value;
};

using CCSymbolLinkRefInfo = ItemValueInfo<std::string>;

// Binding goes through PatchCore of the base, which fetches the value with ValueOf and stores it
// even though RefeeChanged does nothing. An existing empty symbol still differs from a missing
// one, because the base compares its defined flag before the value.
class KQToCCSymbolLinkRef final : public ItemValueLinkRef<std::string> {
public:
    static constexpr QuadChar kType = MakeQuadChar("V2CC");

    KQToCCSymbolLinkRef(const LinkIdentity& symbol, LinkObj* refer, const std::string& linkageName, const CCSymbolLinkRefInfo& info)
        : ItemValueLinkRef(symbol, refer, linkageName, info)
    {
    }
    bool InheritsFrom(QuadChar type) const override { return type == kType || ItemValueLinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    QuadChar GetRefeeType() const override { return CCSymbolLinkObj::kType; }
    MgErr RefeeChanged() override { return kNoErr; }  // the code is compiled, and stays as it is

protected:
    // The cast relies on LinkObjMatch of the base, which rejects objects that don't inherit from
    // CCSymbolLinkObj::kType. PatchCore doesn't call this for a null refee.
    std::string ValueOf(const LinkObj* symbol) const override { return static_cast<const CCSymbolLinkObj*>(symbol)->Value(); }
    MgErr LoadItem(LoadState* load) override;
};

std::span<const LinkRefKind> SymbolLinkRefKinds();
