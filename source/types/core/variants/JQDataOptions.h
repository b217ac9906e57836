// How typed data are flattened: for which version of the engine, and whether descriptors travel in full or
// as places in a type list that writer and reader share.
#pragma once
#include "core/Types.h"
#include <cstdint>
#include <list>
#include <memory>
#include <string>

class IRefnumExchange;
class JQContext;
class QualifiedName;
class TMTypeList;

// The last versions in which
constexpr uint32_t kLastBooleanU16Version = 0x04502003;  // a boolean took 16 bits
constexpr uint32_t kLastOldTDVersion = 0x08002183;       // a descriptor was not a type list

// Told when a writer had to lose something that an old version cannot hold.
class IDataLossNotifier {
public:
    virtual void DataLost(Bool32 lost) = 0;

protected:
    ~IDataLossNotifier() = default;
};

// A packed library whose file was renamed since it was built: what lies in it calls it and its members by the name that it had then.
struct RenamedLibrary {
    std::string before, now;

    void TakeNameOfToday(QualifiedName* nameInOut) const;  // its own or a member's; others stay
};

// Belongs to one pass at a time.
struct JQDataOptions {
    explicit JQDataOptions(uint32_t version);  // to write
    // To read. The list is left out for versions without type indices, and without types.
    JQDataOptions(OrNull<TMTypeList*> sharedTypesToKeep, OrNull<const JQContext*> context, uint32_t version, bool noTypes = false,
                  bool collectIndices = false);

    void ComputeCurrentFormatFlag();
    void SetSharedTypeList(OrNull<TMTypeList*> listToKeep);  // where the constructor would keep it
    bool UsesTypeIndices() const;
    bool VersionShouldMutateFrom8604005() const;

    TMTypeList* sharedTypes = nullptr;
    const JQContext* context = nullptr;
    std::shared_ptr<const RenamedLibrary> renamed;  // in which the data lie: names in them become those of today. Null: in none
    uint32_t version;
    bool noTypes = false;           // descriptors are written as indices and read as nothing
    bool collectIndices = false;    // readers collect type indices, writers write them back
    bool suppressIndices = false;   // descriptors travel in full whatever else is set
    bool currentFormat = false;     // the version knows type indices
    IDataLossNotifier* lossNotifier = nullptr;
    IRefnumExchange* refnums = nullptr;  // with the other side; null: there is none
    std::list<int32_t> collectedIndices;
};

// To write for this engine's version. Nobody changes it.
JQDataOptions* GetPersistTDDataCurrentVersion();
