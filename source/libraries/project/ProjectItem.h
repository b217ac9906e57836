// One item of a project document's tree, with its attributes and typed properties.
#pragma once
#include "libraries/project/ProjectItemList.h"
#include "libraries/project/ProjectProperty.h"
#include <map>

class CProjectData;

// Leads from an item to its document. It is shared, because items may outlive their document; `document` is null then.
struct DocumentLink : RefCounted<DocumentLink> {
    explicit DocumentLink(CProjectData* owner) : document(owner) {}
    CProjectData* document;
};

// ProjectInterfaces.h explains the methods of the interfaces.
class CProjectDataItem final : public CountedObject<IjqProjectDataItem5, IjqProjectPropertyBag3> {
public:
    using Properties = std::map<WideText, CProjectDataProperty, LessNoCase>;
    struct Attribute {
        WideText name, value;
    };

    CProjectDataItem(CProjectData* document, _jqProjectDataType kind);
    ~CProjectDataItem();

    int32_t QueryInterface(const _GUID& id, void** object) override;

    int32_t GetType(_jqProjectDataType* type) override;
    int32_t GetPersistentID(char16_t** path) override { return GetLabelPath(path); }
    int32_t GetID(_GUID* id) override;
    int32_t GetClass(char16_t** guidText) override;
    int32_t SetClass(OrNull<const char16_t*> typeName) override;
    int32_t GetLabel(char16_t** label) override;
    int32_t SetLabel(const char16_t* label) override;
    int32_t GetURL(char16_t** url) override;
    int32_t SetURL(const char16_t* url) override;
    int32_t Delete() override;
    int32_t DeleteChild(IjqProjectDataItem* child) override;
    int32_t AppendChild(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added) override;
    int32_t InsertSiblingBefore(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added) override;
    int32_t InsertSiblingAfter(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added) override;
    int32_t GetParent(IjqProjectDataItem** parent) override;
    int32_t GetFirstChild(IjqProjectDataItem** child) override;
    int32_t GetLastChild(IjqProjectDataItem** child) override;
    int32_t GetNextSibling(IjqProjectDataItem** sibling) override;
    int32_t GetPreviousSibling(IjqProjectDataItem** sibling) override;
    int32_t HasChildren() override { return m_children.empty() ? kNoResult : kYesResult; }
    int32_t GetChildren(IjqProjectDataItemList** children) override;
    int32_t GetDocument(IjqProjectData** document) override;
    int32_t Clone(Bool32 deep, IjqProjectDataItem** clone) override;
    int32_t GetCProjectItem(void** link) override;
    int32_t SetCProjectItem(OrNull<void*> link) override;
    int32_t PersistingChildren() override { return m_persistingChildren ? kYesResult : kNoResult; }
    int32_t SetPersistingChildren(Bool32 persisting) override;
    int32_t GetParentIndex(int32_t* index) override;
    int32_t DeleteAllChildren() override;
    int32_t SetPersistingItem(Bool32 persisting) override;
    int32_t GetUnresolvedRefProperty(const char16_t* name, char16_t** text, Bool32* isID) override;
    int32_t GetLabelPath(char16_t** path) override;
    int32_t GetClass(_GUID* guid) override;
    int32_t SetJQContext(OrNull<JQContext*> contextToKeep) override;
    int32_t GetPersistingItem() override { return m_persistingItem ? kYesResult : kNoResult; }
    virtual int32_t GetChildrenInternal(IjqProjectDataItemList** children);  // returns a new list that doesn't change with the children

    int32_t EnumProperties(IjqEnumPropertyTag** names) override;
    int32_t HasProperty(const char16_t* name) override;
    int32_t DeleteProperty(const char16_t* name) override;
    int32_t SetBooleanProperty(const char16_t* name, Bool32 value, Bool32 persistent) override;
    int32_t SetIntegerProperty(const char16_t* name, int32_t value, Bool32 persistent) override;
    int32_t SetUnsignedIntegerProperty(const char16_t* name, uint32_t value, Bool32 persistent) override;
    int32_t SetStringProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent) override;
    int32_t SetBinaryProperty(const char16_t* name, uint32_t size, OrNull<const uint8_t*> bytes, Bool32 persistent) override;
    int32_t SetRefProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent) override;
    int32_t SetXmlProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent) override;
    int32_t SetPathProperty(const char16_t* name, OrNull<ConstPath> path, Bool32 persistent) override;
    int32_t GetBooleanProperty(const char16_t* name, int32_t* value) override;
    int32_t GetIntegerProperty(const char16_t* name, int32_t* value) override;
    int32_t GetUnsignedIntegerProperty(const char16_t* name, uint32_t* value) override;
    int32_t GetStringProperty(const char16_t* name, char16_t** text) override;
    int32_t GetBinaryProperty(const char16_t* name, uint32_t* size, uint8_t** bytes) override;
    int32_t GetRefProperty(const char16_t* name, char16_t** text) override;
    int32_t GetXmlProperty(const char16_t* name, char16_t** text) override;
    int32_t GetPathProperty(const char16_t* name, Path* path) override;
    int32_t DeleteAllProperties() override;
    int32_t SetDoubleProperty(const char16_t* name, double value, Bool32 persistent) override;
    int32_t GetDoubleProperty(const char16_t* name, double* value) override;
    int32_t GetPropertyType(const char16_t* name, _jqProjectPropType* type) override;
    int32_t IsPersistent(const char16_t* name) override;
    int32_t GetUnqualifiedRefProperty(const char16_t* name, char16_t** text) override;
    int32_t SetPathPersistedRelativeProperty(const char16_t* name, OrNull<ConstPath> path, Bool32 persistent) override;
    int32_t GetPathPersistedRelativeProperty(const char16_t* name, Path* path) override;

    // The attributes "ID", "Name", "Label" and "Type" are fields of the item. Any other attribute is stored with its
    // name, which is compared without case. Return kBadArgumentResult if there is no such attribute, or if the text for
    // "ID" isn't a GUID.
    int32_t GetAttribute(const char16_t* name, WideText* value) const;
    int32_t SetAttribute(const char16_t* name, const char16_t* value);
    void SetID(const _GUID& id);
    void SetDocumentVersion(uint32_t version);  // for the root item

    CProjectData* Document() const { return m_document->document; }  // null if the document was deleted
    CProjectDataItem* Parent() const { return m_parent; }
    _jqProjectDataType Kind() const { return m_kind; }
    const _GUID& ID() const { return m_id; }
    bool IsPersisting() const { return m_persistingItem; }
    bool IsPersistingChildren() const { return m_persistingChildren; }
    const WideText& Label() const { return m_label; }
    const WideText& TypeName() const { return m_class; }
    const std::vector<Attribute>& Attributes() const { return m_attributes; }
    const std::vector<CProjectDataItem*>& Children() const { return m_children; }
    const Properties& GetProperties() const { return m_properties; }

    CProjectDataProperty* FindProperty(const char16_t* name);  // null if there is none
    CProjectDataProperty* FindOrCreateProperty(const char16_t* name, bool persistent);  // null if `name` is null

    WideText BuildLabelPath() const;
    CProjectDataItem* FindChildBySegment(WideView segment) const;  // `segment` is one part of a label path
    JQContext* GetContext() const;  // the item's own context, or that of the nearest ancestor that has one
    bool IsPersisted() const;       // whether the item and all its ancestors are saved
    void MarkModified();

private:
    // A list that shows the current children. If they change while a caller holds the list, it continues to show the
    // former ones. Holding the list also holds the item.
    class CInternalList final : public IjqProjectDataItemList2 {
    public:
        explicit CInternalList(CProjectDataItem* owner) : m_owner(owner) {}
        int32_t QueryInterface(const _GUID& id, void** object) override;
        uint32_t AddRef() override;
        uint32_t Release() override;
        int32_t GetSize(int32_t* count) override;
        int32_t GetNode(int32_t index, IjqProjectDataItem** item) override;
        int32_t GetNodeNoAddref(int32_t index, IjqProjectDataItem** item) override;

        bool IsFrozen() const { return bool(m_snapshot); }
        void Freeze();

    private:
        int32_t m_holders = 0;
        CProjectDataItem* m_owner;
        InterfacePtr<IjqProjectDataItemList> m_snapshot;
    };

    bool IsRoot() const;
    int32_t OwnOrCopy(IjqProjectDataItem* item, CountedPtr<CProjectDataItem>* own);
    int32_t CopyFrom(const CProjectDataItem& source, bool deep);
    bool IsBelow(const CProjectDataItem* item) const;  // true also for the item itself
    int32_t InsertSibling(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added, Bool32 behind);
    void MakeRoom();
    void Leave();
    void TakeOut(CProjectDataItem* child);
    void Insert(CProjectDataItem* child, size_t position);
    void RegisterID();
    void UnregisterID();
    WideText PathSegment() const;
    bool HasUniqueLabel() const;

    CProjectDataProperty* FindTyped(const char16_t* name, _jqProjectPropType type);
    template <class Set> int32_t SetProperty(const char16_t* name, bool persistent, Set set);  // `set` takes a CProjectDataProperty*
    int32_t SetTextProperty(const char16_t* name, OrNull<const char16_t*> text, TextPropType type, bool persistent);
    int32_t SetNumberProperty(const char16_t* name, uint32_t value, NumberPropType type, bool persistent);
    int32_t SetAnyPathProperty(const char16_t* name, OrNull<ConstPath> path, PathPropType type, bool persistent);
    int32_t GetTextProperty(const char16_t* name, char16_t** text, TextPropType type);
    int32_t GetAnyPathProperty(const char16_t* name, Path* path, PathPropType type);
    int32_t GetRefPropertyCore(const char16_t* name, char16_t** text, bool check);

    CInternalList m_list{this};
    void* m_projectItem = nullptr;
    CountedPtr<DocumentLink> m_document;
    _jqProjectDataType m_kind;
    _GUID m_id{};
    WideText m_label;
    WideText m_class;
    std::vector<Attribute> m_attributes;
    CProjectDataItem* m_parent = nullptr;
    int32_t m_index = -1;
    std::vector<CProjectDataItem*> m_children;  // each with a reference
    Properties m_properties;
    int32_t m_persistingItem = 1;
    int32_t m_persistingChildren = 1;
    bool m_isRegistered = false;  // whether the document finds the item by its ID
    JQContext* m_context = nullptr;
};
