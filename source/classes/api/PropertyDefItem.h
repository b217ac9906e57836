// The folder of a class's property. It holds the members that read and write the property, and uses at most one of
// each.
#pragma once
#include "libraries/LibraryFolder.h"

class MemberKQItem;
class UDClassLibrary;

class PropertyDefItem final : public LibraryFolder {
public:
    static constexpr QuadChar kType = kPropertyDefItem;

    // Both names are the folder's name until the attributes are read.
    PropertyDefItem(UDClassLibrary* library, const std::string& name, const _GUID& guid);
    UDClassLibrary* GetClassLibrary() const { return m_library; }

    const std::string& LongName() const { return m_longName; }  // name of the property, unique in its class
    const std::string& ShortName() const { return m_shortName; }
    [[nodiscard]] MgErr SetLongName(const std::string& name);   // returns kArgErr if another property has it
    void SetShortName(const std::string& name);
    bool IsDeprecated() const { return m_isDeprecated; }

    MemberKQItem* GetReadAccessor() const { return m_readAccessor; }  // null if there is none
    MemberKQItem* GetWriteAccessor() const { return m_writeAccessor; }
    bool RecomputeAccessors();  // returns true if an accessor changed
    MgErr TellAccessorAPIs();

    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryFolder::InheritsFrom(type); }
    MgErr LoadAttribute(const std::string& name, const JqVariant& value) override;
    MgErr Delete(bool loadIfMissing) override;
    void Rename(const std::string& name) override;
    MgErr AddByIdentity(LoadState* load, const LinkIdentity& identity, QuadChar type, const _GUID& guid, bool reload,
                        OrNull<IjqProjectDataItem*> data, OrNull<ReadLibLinkInfoRec*> rec) override;
    MgErr ContentsRead(LoadState* load) override;  // adds the property to its class
    void AddChildInOrder(std::unique_ptr<LibraryItem> item, OrNull<const LibraryItem*> after, bool append) override;
    std::unique_ptr<LibraryItem> TakeChild(const LibraryItem* item) override;

private:
    MgErr ReadFlag(const JqVariant& value, bool* flagInOut, bool notifyAPIs);

    UDClassLibrary* const m_library;
    MemberKQItem* m_readAccessor = nullptr;
    MemberKQItem* m_writeAccessor = nullptr;
    bool m_isAdding = false;
    bool m_isDeprecated = false, m_rerunsWithDefaultValue = false;
    std::string m_longName, m_shortName;
};
