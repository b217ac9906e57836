// Stands in for the engine's libraries: one library whose items all have the same value.
#pragma once
#include "linker/LinkerImports.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBoolean.h"
#include <gtest/gtest.h>

class DataItem final : public LinkKind<LooseLinkObj, MakeQuadChar("LDLO")> {
public:
    explicit DataItem(const LinkIdentity& identity) : LinkKind(identity) {}
};

class OneValueLibrary final : public IJQLibrary {
public:
    // The object is the library component for as long as it lives. Two at a time don't work,
    // because the destructor of either leaves no component behind.
    OneValueLibrary() { Component<IJQLibrary>::Provide(this); }
    ~OneValueLibrary() { Component<IJQLibrary>::Provide(nullptr); }
    void Set(uint8_t flag) { EXPECT_EQ(value.SetContents(&flag, GetBoolTD()), kNoErr); }

    LinkObj* FindLibraryDataItemLinkObj(MgErr* err, const LinkIdentity& identity, LoadState* load) override
    {
        // Without the item, the answer is that of the base class.
        if (!hasItem)
            return IJQLibrary::FindLibraryDataItemLinkObj(err, identity, load);
        // A new object is made on each call and is returned even when CompleteCreation reports an
        // error, so callers must look at err.
        auto* const item = new DataItem(identity);
        *err = LinkObj::CompleteCreation(item, load);
        return item;
    }
    const JqVariant* GetItemData(const LinkObj*) override { return &value; }

    bool hasItem = true;
    JqVariant value;
};
