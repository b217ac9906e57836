// The resource files of this engine: the map is kept in memory, each resource is loaded when it is first needed,
// and an update writes the changes.
#pragma once
#include "files/resources/ResFileMap.h"
#include <unordered_map>

// Joins a ResFileMap, which describes the resources, to a ResFileStore, which the object owns.
// Resources in memory are JQResource objects that point back here: they look up their entry in the
// map by type and id, ask Writable before they alter it, and report the change through
// MarkChanged. Because they hold a plain pointer to this object, it must stay alive while they are
// attached to it.
class JQResFile : public ResFile {
public:
    // Only takes over the store: m_open stays false and the map stays empty. The store must not be
    // null, since Store() dereferences it unchecked.
    explicit JQResFile(std::unique_ptr<ResFileStore> store) : m_store(std::move(store)) {}
    ~JQResFile() override;

    [[nodiscard]] MgErr Open();
    ResFileStore& Store() { return *m_store; }
    void CreateInMemory(const RsrcHeader& header);
    const RsrcHeader& Header() const { return m_map.header; }

    MgErr RCloseFile() override;
    MgErr RGet(_ResourceType type, int32_t id, Resource** out) override;
    MgErr RExists(_ResourceType type, int32_t id, int32_t* out) override;
    MgErr RGetNamed(_ResourceType type, ConstPStr name, Resource** out) override;
    MgErr RIsLoaded(_ResourceType type, int32_t id, bool* out) override;
    MgErr RGetIndStringPtr(ConstPStr* out, int32_t id, int32_t number, _ResourceType type) override;
    MgErr GetResourceForHandle(UHandle handle, Resource** out) override;
    MgErr RUpdateFile() override;
    MgErr RAddPtr(const void* data, int32_t size, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone) override;
    MgErr RAdd(UHandle handle, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone) override;
    MgErr RReplacePtr(const void* data, int32_t size, _ResourceType type, int32_t id) override;
    MgErr RReplaceDSHandle(UHandle handle, _ResourceType type, int32_t id) override;
    MgErr RRemove(Resource* resource) override;
    MgErr RCount(_ResourceType type, int32_t* out) override;
    MgErr RCountTypes(int32_t* out) override;
    MgErr RGetInd(_ResourceType type, int32_t number, Resource** out) override;
    MgErr RGetIndType(_ResourceType* out, int32_t number) override;
    int32_t RUniqueID(_ResourceType type) override;
    MgErr RGetModDate(const PathRef& unused, uint32_t* date, OrNull<Bool32*> readOnly) override;
    MgErr RGetFileAttrs(ResAttribute* out) override;
    MgErr RSetFileAttrs(ResAttribute attributes) override;
    MgErr RPreAllocFile(int32_t size) override;
    MgErr RGetUHandleOwnership(UHandle* newHandle) override;
    MgErr RGetMemFileHandle(UHandle* newHandle) override;

private:
    // JQResource searches m_map for its own entry and calls Writable and MarkChanged, which are
    // private to keep other code from flagging changes without an entry to match.
    friend class JQResource;

    // JQResource calls this before it touches an entry and passes an error on to its caller, so a
    // refused change leaves both the entry and the file's flags as they were.
    MgErr Writable() const;
    // Sets one bit and keeps the other attributes. This flag is for the file as a whole; whether
    // the data of a single resource has changed is kept in its entry, as unsaved.
    void MarkChanged() { m_attributes |= kResFileChanged; }
    [[nodiscard]] MgErr BlockAt(uint32_t dataOffset, uint32_t* length);
    [[nodiscard]] MgErr Load(_ResourceType type, ResEntry& entry, Resource** out);
    [[nodiscard]] MgErr ReadBlock(const ResEntry& entry, std::vector<uint8_t>* block);
    [[nodiscard]] MgErr Replace(_ResourceType type, int32_t id, const void* data, uint32_t size);
    [[nodiscard]] MgErr MakeImage(UHandle* out);
    [[nodiscard]] MgErr CopyImage(UHandle* out);  // the map then has the offsets in the image
    std::vector<uint8_t> PlaceMap(uint32_t place, uint32_t dataSize);
    [[nodiscard]] MgErr WriteContents(ResFileMap* onDiskInOut);
    [[nodiscard]] MgErr WriteTail(uint32_t place, const std::vector<uint8_t>& data, ResFileMap* onDiskInOut);
    [[nodiscard]] MgErr Append(std::vector<uint8_t>* dataInOut, uint32_t keptSize);
    uint32_t KeptInPlace();
    void FindNames();
    void Forget();

    std::unique_ptr<ResFileStore> m_store;
    ResFileMap m_map;
    ResAttribute m_attributes = kResNoAttributes;
    bool m_open = false;
    // Ids of named resources, by type and name. Made by FindNames when a name is needed and the resources have
    // changed.
    std::unordered_map<std::string, int32_t> m_names;
    // Starts false so that an empty m_names is not taken for a file without named resources.
    bool m_namesKnown = false;
};
