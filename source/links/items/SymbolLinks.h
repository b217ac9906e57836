// Symbols of conditional compilation. A unit knows which values it was compiled for. This engine defines no symbols, so
// each value is empty.
#pragma once
#include "links/items/ItemValueLinkRef.h"

class CCSymbolLinkObj final : public LinkKind<LooseLinkObj, MakeQuadChar("CCLO")> {
public:
    CCSymbolLinkObj(const LinkIdentity& identity, const std::string& value) : LinkKind(identity), m_value(value) {}
    const std::string& Value() const { return m_value; }

private:
    const std::string m_value;
};

using CCSymbolLinkRefInfo = ItemValueInfo<std::string>;

class KQToCCSymbolLinkRef final : public ItemValueLinkRef<std::string, MakeQuadChar("V2CC"), CCSymbolLinkObj::kType> {
public:
    using ItemValueLinkRef::ItemValueLinkRef;
    MgErr RefeeChanged() override { return kNoErr; }  // the unit is compiled already, and doesn't change

protected:
    std::string ValueOf(const LinkObj* symbol) const override { return static_cast<const CCSymbolLinkObj*>(symbol)->Value(); }
    MgErr LoadItem(LoadState* load) override;
};

std::span<const LinkRefKind> SymbolLinkRefKinds();
