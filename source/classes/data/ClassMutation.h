// How the private data of a class have changed from one version of it to the next. Data that an older version stored are
// converted record by record, until they are data of the current one.
//
// The class library keeps the history as text, its genealogy. The class remembers what was read of it: any thread may need it
// for data that it reads.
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

// Which of a class's names: 0 is the current one; the former ones count from 1.
using ClassNameIndex = uint8_t;

class JQDataReader;
class JQDataWriter;
class OMUDClass;

constexpr LibVersion kZeroVersion{0, 0, 0, 0};
std::strong_ordering operator<=>(const LibVersion& a, const LibVersion& b);

// One version of the class under one of its names.
struct MutationRecord {
    // Where the fields of this version come from, in depth-first order: positions among the fields of the version before.
    static constexpr uint32_t kFieldIsNew = 0xFFFFFFFF;       // it gets its default value
    static constexpr uint32_t kLayoutUnchanged = 0xFFFFFFFE;  // the only step: all data are as they were

    MutationRecord() = default;
    MutationRecord(const MutationRecord& other);  // throws JQExcept
    MutationRecord(MutationRecord&&) noexcept = default;
    MutationRecord& operator=(MutationRecord&&) noexcept = default;

    // Old names first, in their order, then the current one; under one name the lowest version first.
    static int32_t UDClassVersionCompare(const void* a, const void* b, OrNull<void*> unused);  // a, b: MutationRecords

    [[nodiscard]] MgErr InitFromUDClass(OMUDClass* cls);  // what the class is now; kFailureErr: it has no parent
    [[nodiscard]] MgErr Write(JQDataWriter& writer) const;
    [[nodiscard]] MgErr Read(JQDataReader& reader);
    [[nodiscard]] MgErr ToFlattened(void* recordDatum) const;  // of GetUDClassMutationRecordTD
    // From the record before into this one.
    [[nodiscard]] MgErr MutateData(const TDR& storedType, OrNull<const void*> storedDataOrNone, const TDRCluster& newType,
                                   OrNull<void*> newDataOrNone) const;  // none: of types without fields
    [[nodiscard]] MgErr ReplaceClassData(OMUDClass* replacedClass);

    bool IsLayoutUnchanged() const { return recipe.size() == 1 && recipe[0] == kLayoutUnchanged; }

    LibVersion version = kZeroVersion;
    uint8_t oldNameIndex = 0;  // 0: the current name
    TDRCluster type;           // of the private data that the class itself adds
    std::vector<uint32_t> recipe;
    LevelDatum defaultData;  // none when the type has no fields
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
    static constexpr uint32_t kLastVersionWithoutNames = 0x08502033;  // of data; names and changes of ancestors came later

    [[nodiscard]] MgErr FromUDClass(OMUDClass* cls);  // a history without a past

    int32_t FindRecord(ClassNameIndex nameIndex, const LibVersion& version) const;  // negative: there is none
    const MutationRecord* GetRecord(ClassNameIndex nameIndex, const LibVersion& version) const;  // null
    const MutationRecord* GetNextRecord(ClassNameIndex nameIndex, const LibVersion& version) const;  // null behind the last
    TDRCluster GetDataType(ClassNameIndex nameIndex, const LibVersion& version) const;
    LinkIdentity GetParentIdentity(ClassNameIndex nameIndex, const LibVersion& version) const;
    uint8_t GetParentOldNameIndex(ClassNameIndex nameIndex, const LibVersion& version) const;
    uint16_t GetParentLevelsAdded(ClassNameIndex nameIndex, const LibVersion& version) const;
    uint16_t GetParentLevelsRemoved(ClassNameIndex nameIndex, const LibVersion& version) const;
    // Of the record behind. Without one: what was asked for, and true.
    LibVersion GetNextVersion(ClassNameIndex nameIndex, const LibVersion& version) const;
    uint8_t GetNextNameIndex(ClassNameIndex nameIndex, const LibVersion& version) const;
    bool IsNextLayoutUnchanged(ClassNameIndex nameIndex, const LibVersion& version) const;

    const LibVersion& MaximumVersion(ClassNameIndex nameIndex) const;  // kZeroVersion: none of that name
    const LibVersion& MinimumVersion(ClassNameIndex nameIndex) const;
    const std::string& GetOldName(ClassNameIndex nameIndex) const;  // from 1; else the empty text

    const std::vector<MutationRecord>& Records() const { return m_records; }
    void SetRecords(std::vector<MutationRecord> records, std::vector<std::string> oldNames);  // in any order

    [[nodiscard]] MgErr Write(JQDataWriter& writer) const;
    [[nodiscard]] MgErr Read(JQDataReader& reader);
    [[nodiscard]] MgErr ToFlattened(UHandle* array) const;  // of GetUDClassMutationHistoryTD
    [[nodiscard]] MgErr ReplaceClassData(OMUDClass* replacedClass);   // all records; the first error ends it

private:
    void Sort();

    std::vector<MutationRecord> m_records;
    std::vector<std::string> m_oldNames;
};

// The history that a class remembers. Whoever reads data keeps the history that he began with, also when the class gets
// another one.
class UDClassHistoryCache {
public:
    using History = std::shared_ptr<const MutationHistory>;

    History Get(OrNull<LinkIdentity*> identity = nullptr) const;  // and the class that it was made for, without its path
    void Set(const LinkIdentity& identityOrNone, History historyOrNone);
    void Clear() { Set(LinkIdentity::GetEmptyLinkIdentity(), nullptr); }
    [[nodiscard]] MgErr ReplaceClassData(OMUDClass* replacedClass);  // in all records

private:
    mutable Lock<"ClassMutation"> m_mutex;
    LinkIdentity m_identity = LinkIdentity::GetEmptyLinkIdentity();
    History m_history;
};

// Reads the history from the class library, or makes one when it doesn't fit the class. A class that can have none is no error.
[[nodiscard]] MgErr EnsureCurrentMutationHistory(OMUDClass* cls);
[[nodiscard]] MgErr GetCurrentMutationHistory(OMUDClass* cls, UDClassHistoryCache::History* history);  // the same; null: it can have none
// Into the class library's genealogy. A class without library is left alone.
[[nodiscard]] MgErr StoreClassGenealogy(OMUDClass* cls, uint32_t dataVersion = gJQAPIVersion);
// For compiled code. kArgErr: no array
[[nodiscard]] MgErr UDClassMutationHistoryToG(OMUDClass* cls, UHandle* array);
