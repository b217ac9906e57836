// The folder of a class's property. It holds the members that read and write it, at most one of each that counts.
#pragma once
#include "libraries/LibraryFolder.h"

class MemberKQItem;
class UDClassLibrary;

class PropertyDefItem final : public LibraryFolder {
public:
    static constexpr QuadChar kType = kPropertyDefItem;

    // Both names are the folder's, until its attributes are there.
    PropertyDefItem(UDClassLibrary* library, const std::string& name, const _GUID& guid);
    UDClassLibrary* GetClassLibrary() const { return m_library; }

    const std::string& LongName() const { return m_longName; }  // of the property: no other of its class has it
    const std::string& ShortName() const { return m_shortName; }
    [[nodiscard]] MgErr SetLongName(const std::string& name);   // kArgErr: another one has it
    void SetShortName(const std::string& name);
    bool IsDeprecated() const { return m_isDeprecated; }

    MemberKQItem* GetReadAccessor() const { return m_readAccessor; }  // null: there is none
    MemberKQItem* GetWriteAccessor() const { return m_writeAccessor; }
    bool RecomputeAccessors();  // true: one changed
    MgErr TellAccessorAPIs();

    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryFolder::InheritsFrom(type); }
    MgErr LoadAttribute(const std::string& name, const JqVariant& value) override;
    MgErr Delete(bool loadIfMissing) override;
    void Rename(const std::string& name) override;
    MgErr AddByIdentity(LoadState* load, const LinkIdentity& identity, DocItemKind type, const _GUID& guid, bool reload,
                        OrNull<IjqProjectDataItem*> data, OrNull<ReadLibLinkInfoRec*> rec) override;
    MgErr ContentsRead(LoadState* load) override;  // its class lists it from now on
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
