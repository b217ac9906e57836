// A project file in memory: a document with a tree of items, which have typed properties. Libraries are read from it.
//
// These interfaces are the only access to the objects. References are counted: whoever receives an object must release
// it. Methods return a result code, which is negative after an error. The only exception that they throw is
// std::bad_alloc. Text consists of 16-bit characters and ends with a 0. Returned text belongs to the caller, who frees
// it with fq::hyx::FreeArray (OwnedText in ProjectText.h does that). Only one thread at a time may use a document and
// its items.
#pragma once
#include "core/Types.h"
#include "core/IUnknown.h"
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "files/paths/PathRef.h"
#include <algorithm>
#include <initializer_list>

class JQContext;
class IjqEnumPropertyTag;
class IjqProjectData;
class IjqProjectDataItem;
class IjqProjectDataItemList;

// Result codes in addition to those in core/IUnknown.h.
constexpr int32_t kYesResult = 0;                               // also means success
constexpr int32_t kNoResult = 1;                                // also a success: the answer is no, or there is no such item
constexpr int32_t kNullPointerResult = int32_t(0x80004003);     // a required argument is null
constexpr int32_t kAccessDeniedResult = int32_t(0x80070005);
constexpr bool Succeeded(int32_t result) { return result >= 0; }

inline constexpr _GUID IID_IjqProjectDataItem = GuidOf("2ECFCECA-7896-4DC9-8F81-D66B6CF46270");
inline constexpr _GUID IID_IjqProjectDataItem2 = GuidOf("2ECFCECA-7896-4DC9-8F81-D66B6CF46271");
inline constexpr _GUID IID_IjqProjectDataItem3 = GuidOf("53F38139-E4CA-4227-B34C-72FB9458FB75");
inline constexpr _GUID IID_IjqProjectDataItem4 = GuidOf("E09A8C81-9AE9-43BC-8797-F742A21D2717");
inline constexpr _GUID IID_IjqProjectDataItem5 = GuidOf("FA77B1DF-D098-4D79-B9B9-D55E92A0B412");
inline constexpr _GUID IID_IjqProjectPropertyBag = GuidOf("B19DBCB0-623E-4404-908B-2EE1A9CA0F25");
inline constexpr _GUID IID_IjqProjectPropertyBag2 = GuidOf("6283AA84-F5B3-4E19-BA22-84A044D3A83A");
inline constexpr _GUID IID_IjqProjectPropertyBag3 = GuidOf("53C418F7-0D71-47A3-9695-2683A32BA121");
inline constexpr _GUID IID_IjqEnumPropertyTag = GuidOf("5732E977-452A-4336-8BE3-63FE8FE91BC7");
inline constexpr _GUID IID_IjqProjectDataItemList = GuidOf("92BB659A-3275-40EE-8428-A5044F13D040");
inline constexpr _GUID IID_IjqProjectDataItemList2 = GuidOf("A2BB659A-3275-40EE-8428-A5044F13D040");
inline constexpr _GUID IID_IjqProjectData = GuidOf("7B30683C-E139-4CC9-AC35-02EC0C207764");
inline constexpr _GUID IID_IjqProjectData2 = GuidOf("C45DA986-275F-4F68-A82F-040415D6E789");
inline constexpr _GUID IID_IjqProjectData3 = GuidOf("2EB546D1-63E2-4347-94C9-4BC9E5680AD8");

// The kind of an item, named after its XML element in the file.
enum _jqProjectDataType : int32_t {
    kUnknownElement = 0,
    kProjectElement = 1,
    kLibraryElement = 2,
    kItemElement = 3,
    kPropertyElement = 4,  // never the kind of an item
    kClassElement = 5,
    kWigletElement = 6,
    kHexletElement = 7,
    kStatechartElement = 8,
    kOtherLibraryElement = 9,  // saved as a library
};

enum _jqProjectPropType : int32_t {
    kNoProperty = 0,  // no value yet
    kStringProperty = 1,
    kIntegerProperty = 2,
    kBinaryProperty = 3,
    kRefProperty = 4,  // refers to another item, by "{GUID}" or by its label path, which begins with "/"
    kDoubleProperty = 5,
    kUnsignedProperty = 6,
    kBooleanProperty = 7,
    kXmlProperty = 8,
    kPathProperty = 9,
    kRelativePathProperty = 10,  // saved relative to the project file
};

// Keys of the properties that describe libraries and their items.
inline constexpr char kLibPrefix[] = "FQ.Lib.";  // begins all keys of a library
inline constexpr char kLibVersionKey[] = "FQ.Lib.Version";
inline constexpr char kLibContainingLibKey[] = "FQ.Lib.ContainingLib";
inline constexpr char kLibContainingLibPathKey[] = "FQ.Lib.ContainingLibPath";
inline constexpr char kLibDisplayNameKey[] = "FQ.Lib.DisplayName";
inline constexpr char kLibLocalNameKey[] = "FQ.Lib.LocalName";
inline constexpr char kLibDescriptionKey[] = "FQ.Lib.Description";
inline constexpr char kLibHelpPathKey[] = "FQ.Lib.HelpPath";
inline constexpr char kLibHelpTagKey[] = "FQ.Lib.HelpTag";
inline constexpr char kLibIconKey[] = "FQ.Lib.Icon";
inline constexpr char kLibLockedKey[] = "FQ.Lib.Locked";
inline constexpr char kLibPasswordKey[] = "FQ.Lib.Password";
inline constexpr char kLibDefaultMenuKey[] = "FQ.Lib.DefaultMenu";
inline constexpr char kLibFriendGUIDKey[] = "FQ.Lib.FriendGUID";
inline constexpr char kLibFriendGUIDEncryptedKey[] = "FQ.Lib.FriendGUIDEncrypted";
inline constexpr char kLibFriendGUIDSignatureKey[] = "FQ.Lib.FriendGUIDSignature";
inline constexpr char kLibItemScopeKey[] = "FQ.LibItem.Scope";
inline constexpr char kLibItemHelpTagKey[] = "FQ.LibItem.Prop.HelpTag";
inline constexpr char kLibItemDescriptionKey[] = "FQ.LibItem.Prop.Localized.Description";
inline constexpr char kLibItemIdentifierKey[] = "FQ.LibItem.Prop.Identifier";
inline constexpr char kLibItemLongNameKey[] = "FQ.LibItem.Prop.Localized.LongName";
inline constexpr char kLibDataItemDataKey[] = "FQ.LibData.ItemData";
inline constexpr char kLibDataVersionKey[] = "FQ.LibData.Version";

// The engine hands these objects to no outside code yet. Such code would call the methods by their position in the virtual
// table. So keep their order, within an interface and across its versions.

class IjqProjectDataItem : public IUnknown {
public:
    virtual int32_t GetType(_jqProjectDataType* type) = 0;
    virtual int32_t GetPersistentID(char16_t** labelPath) = 0;  // same as GetLabelPath
    virtual int32_t GetID(_GUID* id) = 0;
    virtual int32_t GetClass(char16_t** guidText) = 0;  // the class as "{GUID}"
    virtual int32_t SetClass(OrNull<const char16_t*> typeName) = 0;  // a name of ItemTypeNames.h, or "{GUID}"
    // The root's label and URL are those of the document, and can't be set here.
    virtual int32_t GetLabel(char16_t** label) = 0;
    virtual int32_t SetLabel(const char16_t* label) = 0;
    virtual int32_t GetURL(char16_t** url) = 0;  // returns kBadArgumentResult if the item has none
    virtual int32_t SetURL(const char16_t* url) = 0;  // the URL is a path
    virtual int32_t Delete() = 0;  // removes the item from the tree; returns kFailedResult if it has no parent
    virtual int32_t DeleteChild(IjqProjectDataItem* child) = 0;  // returns kBadArgumentResult if it isn't a child of this item
    // Add an item to the tree. An item of this document is moved; one of another document is copied with all its
    // descendants. *added receives the item that is now in the tree. Return kBadArgumentResult if the item would become
    // its own descendant.
    virtual int32_t AppendChild(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added) = 0;
    virtual int32_t InsertSiblingBefore(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added) = 0;
    virtual int32_t InsertSiblingAfter(IjqProjectDataItem* item, OrNull<IjqProjectDataItem**> added) = 0;
    // These return kNoResult and store null if there is no such item.
    virtual int32_t GetParent(IjqProjectDataItem** parent) = 0;
    virtual int32_t GetFirstChild(IjqProjectDataItem** child) = 0;
    virtual int32_t GetLastChild(IjqProjectDataItem** child) = 0;
    virtual int32_t GetNextSibling(IjqProjectDataItem** sibling) = 0;
    virtual int32_t GetPreviousSibling(IjqProjectDataItem** sibling) = 0;
    virtual int32_t HasChildren() = 0;  // kYesResult or kNoResult
    virtual int32_t GetChildren(IjqProjectDataItemList** children) = 0;  // a list that doesn't change afterwards
    virtual int32_t GetDocument(IjqProjectData** document) = 0;
    virtual int32_t Clone(Bool32 deep, IjqProjectDataItem** clone) = 0;  // the clone has an ID of its own, and isn't in the tree
    virtual int32_t GetCProjectItem(void** link) = 0;  // a pointer for the caller's own use; null at first
    virtual int32_t SetCProjectItem(OrNull<void*> link) = 0;
};

class IjqProjectDataItem2 : public IjqProjectDataItem {
public:
    virtual int32_t PersistingChildren() = 0;  // kYesResult if children of kind kItemElement are saved
    virtual int32_t SetPersistingChildren(Bool32 persisting) = 0;
    virtual int32_t GetParentIndex(int32_t* index) = 0;  // -1 if the item never had a parent
    virtual int32_t DeleteAllChildren() = 0;
};

class IjqProjectDataItem3 : public IjqProjectDataItem2 {
public:
    virtual int32_t SetPersistingItem(Bool32 persisting) = 0;
    // Stores a copy of the reference as it is saved, and whether that is a GUID. *text must be null before the call, or
    // kBadArgumentResult is returned. Returns kFailedResult if there is no reference of that name.
    virtual int32_t GetUnresolvedRefProperty(const char16_t* name, char16_t** text, Bool32* isID) = 0;
};

class IjqProjectDataItem4 : public IjqProjectDataItem3 {
public:
    using IjqProjectDataItem::GetClass;
    virtual int32_t GetLabelPath(char16_t** path) = 0;  // IjqProjectData::GetItemByPersistentID finds the item by this path
    virtual int32_t GetClass(_GUID* guid) = 0;  // the null GUID for an unknown type name
};

class IjqProjectDataItem5 : public IjqProjectDataItem4 {
public:
    virtual int32_t SetJQContext(OrNull<JQContext*> contextToKeep) = 0;  // must outlive the item
    virtual int32_t GetPersistingItem() = 0;  // kYesResult or kNoResult
};

// The properties of an item. Get this interface from the item with QueryInterface. Names are compared without case.
// Setters replace a value of any type. A property is saved if `persistent` isn't 0. Getters return kBadArgumentResult
// if the property is missing or has another type. Their outputs must not be null.
class IjqProjectPropertyBag : public IUnknown {
public:
    virtual int32_t EnumProperties(IjqEnumPropertyTag** names) = 0;
    virtual int32_t HasProperty(const char16_t* name) = 0;  // kYesResult or kNoResult
    virtual int32_t DeleteProperty(const char16_t* name) = 0;
    virtual int32_t SetBooleanProperty(const char16_t* name, Bool32 value, Bool32 persistent) = 0;
    virtual int32_t SetIntegerProperty(const char16_t* name, int32_t value, Bool32 persistent) = 0;
    virtual int32_t SetUnsignedIntegerProperty(const char16_t* name, uint32_t value, Bool32 persistent) = 0;
    virtual int32_t SetStringProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent) = 0;
    virtual int32_t SetBinaryProperty(const char16_t* name, uint32_t size, OrNull<const uint8_t*> bytes, Bool32 persistent) = 0;
    // The text is a label path or "{GUID}"; an empty text refers to no item.
    virtual int32_t SetRefProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent) = 0;
    virtual int32_t SetXmlProperty(const char16_t* name, OrNull<const char16_t*> text, Bool32 persistent) = 0;
    virtual int32_t SetPathProperty(const char16_t* name, OrNull<ConstPath> path, Bool32 persistent) = 0;
    virtual int32_t GetBooleanProperty(const char16_t* name, int32_t* value) = 0;
    virtual int32_t GetIntegerProperty(const char16_t* name, int32_t* value) = 0;           // reads both integer types
    virtual int32_t GetUnsignedIntegerProperty(const char16_t* name, uint32_t* value) = 0;  // reads both integer types
    virtual int32_t GetStringProperty(const char16_t* name, char16_t** text) = 0;
    virtual int32_t GetBinaryProperty(const char16_t* name, uint32_t* size, uint8_t** bytes) = 0;  // the caller frees them with free()
    // Stores the item's "{GUID}", or null for an empty reference. Returns kFailedResult if there is no such item.
    virtual int32_t GetRefProperty(const char16_t* name, char16_t** text) = 0;
    virtual int32_t GetXmlProperty(const char16_t* name, char16_t** text) = 0;
    virtual int32_t GetPathProperty(const char16_t* name, Path* path) = 0;  // creates a path if *path is null
    virtual int32_t DeleteAllProperties() = 0;
};

class IjqProjectPropertyBag2 : public IjqProjectPropertyBag {
public:
    virtual int32_t SetDoubleProperty(const char16_t* name, double value, Bool32 persistent) = 0;
    virtual int32_t GetDoubleProperty(const char16_t* name, double* value) = 0;
    virtual int32_t GetPropertyType(const char16_t* name, _jqProjectPropType* type) = 0;
    virtual int32_t IsPersistent(const char16_t* name) = 0;  // kYesResult or kNoResult
    // Like GetRefProperty, but doesn't check whether there is an item with the GUID.
    virtual int32_t GetUnqualifiedRefProperty(const char16_t* name, char16_t** text) = 0;
};

class IjqProjectPropertyBag3 : public IjqProjectPropertyBag2 {
public:
    virtual int32_t SetPathPersistedRelativeProperty(const char16_t* name, OrNull<ConstPath> path, Bool32 persistent) = 0;
    virtual int32_t GetPathPersistedRelativeProperty(const char16_t* name, Path* path) = 0;
};

// The names of an item's properties at the time when this list was made.
class IjqEnumPropertyTag : public IUnknown {
public:
    virtual int32_t GetCount(uint32_t* count) = 0;
    // Stores up to `count` names, and in *fetched how many. Returns kNoResult if there were fewer.
    virtual int32_t Next(uint32_t count, char16_t** names, OrNull<uint32_t*> fetched) = 0;
    // Returns kFailedResult, and doesn't move, if no names would be left.
    virtual int32_t Skip(uint32_t count) = 0;
    virtual int32_t Reset() = 0;
    virtual int32_t Clone(IjqEnumPropertyTag** clone) = 0;  // the clone has the same position
};

// Children of an item. Methods return kBadArgumentResult if there is no such index.
class IjqProjectDataItemList : public IUnknown {
public:
    virtual int32_t GetSize(int32_t* count) = 0;
    virtual int32_t GetNode(int32_t index, IjqProjectDataItem** item) = 0;
    virtual int32_t GetNodeNoAddref(int32_t index, IjqProjectDataItem** item) = 0;  // valid while the caller holds the list
};
class IjqProjectDataItemList2 : public IjqProjectDataItemList {};

enum ProjectDocumentEvent : int32_t { kDocumentLoaded = 1, kDocumentSaved = 2, kDocumentChanged = 3 };

class IjqProjectDataObserver : public IUnknown {
public:
    virtual int32_t OnDocumentEvent(ProjectDocumentEvent event, IjqProjectData* document) = 0;  // the result is ignored
};

class IjqProjectData : public IUnknown {
public:
    virtual int32_t GetVersion(uint32_t* version) = 0;  // version of the file's format
    virtual int32_t SetPluginVersion(const char16_t* name, uint32_t version) = 0;  // returns kNotImplementedResult
    // Returns kNoResult, and stores 0xFFFFFFFF, if the version is unknown.
    virtual int32_t GetPluginVersion(const char16_t* name, uint32_t* version) = 0;
    virtual int32_t GetType(_jqProjectDataType* type) = 0;  // kind of the root item
    // These replace the whole tree, even if they fail. May return kAccessDeniedResult.
    virtual int32_t LoadFromURL(const char16_t* absolutePath, int32_t unused) = 0;
    virtual int32_t LoadFromBuffer(const char* bytes, uint32_t size, int32_t unused) = 0;
    virtual int32_t IsLoaded(Bool32* loaded) = 0;
    // Null saves to the document's own file. After an error the file is unchanged.
    virtual int32_t Save(OrNull<const char16_t*> absolutePath) = 0;
    virtual int32_t SetUrl(OrNull<const char16_t*> absolutePath) = 0;
    virtual int32_t GetUrl(char16_t** url) = 0;
    virtual int32_t IsDirty(Bool32* dirty) = 0;
    virtual int32_t SetDirty(Bool32 dirty) = 0;
    virtual int32_t GetRoot(IjqProjectDataItem** root) = 0;  // returns kFailedResult if there is none
    // `type` is a name from ItemTypeNames.h, or "{GUID}". The item isn't in the tree yet.
    virtual int32_t CreateItem(const char16_t* type, const char16_t* label, IjqProjectDataItem** item) = 0;
    // These return kFailedResult and store null if there is no such item.
    virtual int32_t GetItemByID(_GUID id, IjqProjectDataItem** item) = 0;
    virtual int32_t GetItemByPersistentID(OrNull<const char16_t*> labelPath, IjqProjectDataItem** item) = 0;
    // Does nothing if the type or the alias is defined already.
    virtual int32_t DefineTypeAlias(_GUID type, const char16_t* alias) = 0;
    virtual int32_t UndefineTypeAlias(_GUID type) = 0;
    // The document holds no reference to the observer. Remove the observer before it is deleted.
    virtual int32_t AddObserver(IjqProjectDataObserver* observerToKeep) = 0;
    virtual int32_t RemoveObserver(IjqProjectDataObserver* observer) = 0;  // kBadArgumentResult: not an observer
};

class IjqProjectData2 : public IjqProjectData {
public:
    virtual int32_t SetAutoUrlConversion(Bool32 enable) = 0;  // 0: URLs are stored unchanged
    // Calls with 0 are counted: each needs a call with 1.
    virtual int32_t EnableObserverNotification(Bool32 enable) = 0;
};

class IjqProjectData3 : public IjqProjectData2 {
public:
    // Saves in the format of an older version.
    virtual int32_t SaveForPrevious(OrNull<const char16_t*> absolutePath, uint32_t version) = 0;
    virtual int32_t SetRelativizePaths(Bool32 enable) = 0;  // 0: saves absolute paths
};

// Holds an interface of an object, or null if the object doesn't have it.
template <class Interface> struct InterfacePtr : CountedPtr<Interface> {
    using CountedPtr<Interface>::CountedPtr;

    template <class Object> static InterfacePtr Ask(OrNull<Object*> object, const _GUID& id)
    {
        InterfacePtr answer;
        void* found = nullptr;
        if (object && Succeeded(object->QueryInterface(id, &found)))
            *answer.Out() = static_cast<Interface*>(found);
        return answer;
    }
};

template <class Value, class Slot> int32_t GiveValue(const Value& value, Slot* out)
{
    if (!out)
        return kNullPointerResult;
    *out = value;
    return kYesResult;
}

// Implements QueryInterface for an object whose interfaces form a chain of inheritance and have these identifiers.
template <class Interface> int32_t GiveInterface(Interface* object, std::initializer_list<_GUID> known, const _GUID& id, void** out)
{
    if (!out)
        return kNullPointerResult;
    *out = nullptr;
    if (id != IID_IUnknown && std::ranges::find(known, id) == known.end())
        return kNoInterfaceResult;
    object->AddRef();
    *out = object;
    return kYesResult;
}
