// The history of a class: how its private data changed from one version to the next. Data that an older version stored
// are converted record by record, up to the current version.
//
// The class library stores the history as text, its genealogy. The class caches the history that was read from this
// text, because any thread may need it to read data.
#pragma once
#include "classes/data/LevelDatum.h"
#include "core/threads/Lock.h"
#include "linker/saved/SaveInfo.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/containers/TDCluster.h"
#include <compare>
#include <memory>
#include <string>
#include <vector>

class JQDataReader;
class JQDataWriter;
class OMUDClass;

constexpr LibVersion kZeroVersion{0, 0, 0, 0};
std::strong_ordering operator<=>(const LibVersion& a, const LibVersion& b);

// One version of the class, under one of the class's names.
struct MutationRecord {
    // Values of `recipe`, which says where each field of this version comes from: its position among the fields of the
    // version before, in depth-first order.
    static constexpr uint32_t kFieldIsNew = 0xFFFFFFFF;       // the field gets its default value
    static constexpr uint32_t kLayoutUnchanged = 0xFFFFFFFE;  // the only element of the recipe: all fields are as before

    MutationRecord() = default;
    MutationRecord(const MutationRecord& other);  // throws JQExcept
    MutationRecord(MutationRecord&&) noexcept = default;
    MutationRecord& operator=(MutationRecord&&) noexcept = default;

    // Sorts by name, then by version. Old names come first, in their order, and the present name last.
    static int32_t UDClassVersionCompare(const void* a, const void* b, OrNull<void*> unused);  // a and b are MutationRecords

    [[nodiscard]] MgErr InitFromUDClass(OMUDClass* cls);  // describes the class as it is now; kFailureErr: it has no parent
    [[nodiscard]] MgErr Write(JQDataWriter& writer) const;
    [[nodiscard]] MgErr Read(JQDataReader& reader);
    [[nodiscard]] MgErr ToFlattened(void* recordDatum) const;  // a datum of type GetUDClassMutationRecordTD
    // Converts data from the version before this record's.
    [[nodiscard]] MgErr MutateData(const TDR& storedType, OrNull<const void*> storedDataOrNone, const TDRCluster& newType,
                                   OrNull<void*> newDataOrNone) const;  // no data: the type has no fields
    [[nodiscard]] MgErr ReplaceClassData(OMUDClass* replacedClass);

    bool IsLayoutUnchanged() const { return recipe.size() == 1 && recipe[0] == kLayoutUnchanged; }

    LibVersion version = kZeroVersion;
    uint8_t oldNameIndex = 0;  // 0: the current name
    TDRCluster type;           // the private data that the class itself adds
    std::vector<uint32_t> recipe;
    LevelDatum defaultData;  // empty if the type has no fields
    LinkIdentity parent = LinkIdentity::GetEmptyLinkIdentity();
    uint8_t mutationFlags = 0;
    uint32_t engineVersion = 0;
    std::string userComments;
    uint8_t parentOldNameIndex = 0;
    uint16_t parentLevelsAdded = 0, parentLevelsRemoved = 0;

private:
    [[nodiscard]] MgErr AllocDefaultData(OrNull<const void*> source);  // null: the type's default value
};

class MutationHistory {
public:
    static constexpr uint32_t kLastVersionWithoutNames = 0x08502033;  // data of later versions also have names and changes of ancestors

    [[nodiscard]] MgErr FromUDClass(OMUDClass* cls);  // makes a history with only the present version

    // nameIndex selects a name of the class: 0 is the present name, and former names count from 1.
    int32_t FindRecord(uint8_t nameIndex, const LibVersion& version) const;                   // negative: not found
    const MutationRecord* GetRecord(uint8_t nameIndex, const LibVersion& version) const;      // null if not found
    const MutationRecord* GetNextRecord(uint8_t nameIndex, const LibVersion& version) const;  // null after the last record
    TDRCluster GetDataType(uint8_t nameIndex, const LibVersion& version) const;
    LinkIdentity GetParentIdentity(uint8_t nameIndex, const LibVersion& version) const;
    uint8_t GetParentOldNameIndex(uint8_t nameIndex, const LibVersion& version) const;
    uint16_t GetParentLevelsAdded(uint8_t nameIndex, const LibVersion& version) const;
    uint16_t GetParentLevelsRemoved(uint8_t nameIndex, const LibVersion& version) const;
    // These read from the next record. Without one, the first two return what was passed, and the third returns true.
    LibVersion GetNextVersion(uint8_t nameIndex, const LibVersion& version) const;
    uint8_t GetNextNameIndex(uint8_t nameIndex, const LibVersion& version) const;
    bool IsNextLayoutUnchanged(uint8_t nameIndex, const LibVersion& version) const;

    const LibVersion& MaximumVersion(uint8_t nameIndex) const;  // kZeroVersion if no record has that name
    const LibVersion& MinimumVersion(uint8_t nameIndex) const;
    const std::string& GetOldName(uint8_t nameIndex) const;  // for indexes from 1; otherwise empty

    const std::vector<MutationRecord>& Records() const { return m_records; }
    void SetRecords(std::vector<MutationRecord> records, std::vector<std::string> oldNames);  // in any order

    [[nodiscard]] MgErr Write(JQDataWriter& writer) const;
    [[nodiscard]] MgErr Read(JQDataReader& reader);
    [[nodiscard]] MgErr ToFlattened(UHandle* array) const;  // an array of type GetUDClassMutationHistoryTD
    [[nodiscard]] MgErr ReplaceClassData(OMUDClass* replacedClass);   // stops at the first error

private:
    void Sort();

    std::vector<MutationRecord> m_records;
    std::vector<std::string> m_oldNames;
};

// The history that a class caches. Readers keep the history that they started with, even if the class gets another one
// meanwhile.
class UDClassHistoryCache {
public:
    using History = std::shared_ptr<const MutationHistory>;

    // Also stores the identity of the class that the history was made for, without its path.
    History Get(OrNull<LinkIdentity*> identity = nullptr) const;
    void Set(const LinkIdentity& identityOrNone, History historyOrNone);
    void Clear() { Set(LinkIdentity::GetEmptyLinkIdentity(), nullptr); }
    [[nodiscard]] MgErr ReplaceClassData(OMUDClass* replacedClass);  // in all records

private:
    mutable Lock<"ClassMutation"> m_mutex;
    LinkIdentity m_identity = LinkIdentity::GetEmptyLinkIdentity();
    History m_history;
};

// Reads the history from the class library, or makes a new one if it doesn't fit the class. Returns kNoErr for classes
// that have no history.
[[nodiscard]] MgErr EnsureCurrentMutationHistory(OMUDClass* cls);
// Like EnsureCurrentMutationHistory, and stores the history in *history, or null if the class has none.
[[nodiscard]] MgErr GetCurrentMutationHistory(OMUDClass* cls, UDClassHistoryCache::History* history);
// Writes the history to the class library's genealogy. Does nothing for a class without library.
[[nodiscard]] MgErr StoreClassGenealogy(OMUDClass* cls, uint32_t dataVersion = gJQAPIVersion);
// For compiled code. Returns kArgErr if `array` is null.
[[nodiscard]] MgErr UDClassMutationHistoryToG(OMUDClass* cls, UHandle* array);
