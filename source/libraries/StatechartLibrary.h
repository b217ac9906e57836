// A statechart is stored as a library that owns the units generated from it. Loading the library doesn't load its
// units. A unit that is loaded remains in memory as long as the library.
#pragma once
#include "libraries/LibraryDocItems.h"
#include "libraries/JQLibrary.h"

inline constexpr QuadChar kStatechartItemType = MakeQuadChar("SKQI");

class JQStatechartToKQRef final : public LinkKind<LibToAbstractKQRef, MakeQuadChar("S2KQ")> {
public:
    JQStatechartToKQRef(const LinkIdentity& unit, LinkObj* library, LibraryDocItem* item) : LinkKind(unit, library, item) {}
    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return false; }
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState* load) override { return kNoErr; }
};

using JQStatechartKQItem = LibraryDocItemOf<kStatechartItemType, JQStatechartToKQRef, LibraryAbstractKQItem>;

class JQStatechartLinkObj final : public JQLibrary {
public:
    JQStatechartLinkObj(const LinkIdentity& identity, uint32_t fileVersion, bool listed) : JQLibrary(identity, fileVersion, listed, false) {}
    bool InheritsFrom(KindCode type) const override { return type == kStatechartLibraryType || JQLibrary::InheritsFrom(type); }
    QuadChar GetType() const override { return kStatechartLibraryType; }
    QuadChar PersistentGUIDToLibItemType(const _GUID& guid) const override;
    std::unique_ptr<LibraryDocItem> NewSpecialDocItem(QuadChar type, const _GUID& guid, MgErr* err) override;
};
