// Options for flattening typed data: the engine version to write for, and whether descriptors are written in full or
// as indices into a type list that writer and reader share.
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

// The last versions with an old format:
constexpr uint32_t kLastBooleanU16Version = 0x04502003;  // booleans took 16 bits
constexpr uint32_t kLastOldTDVersion = 0x08002183;       // a descriptor was not written as a type list

// Notified when a writer had to drop something that an old version can't represent.
class IDataLossNotifier {
public:
    virtual void DataLost(Bool32 lost) = 0;

protected:
    ~IDataLossNotifier() = default;
};

// A packed library whose file has been renamed since it was built. Data inside it still refer to it and its members
// by the former name.
struct RenamedLibrary {
    std::string before, now;

    // Replaces the former name, if `nameInOut` is the library or one of its members. Other names stay unchanged.
    void TakeNameOfToday(QualifiedName* nameInOut) const;
};

// Only one reader or writer may use it at a time.
struct JQDataOptions {
    explicit JQDataOptions(uint32_t version);  // for writing
    // For reading. The type list is ignored if the version has no type indices, or if `noTypes` is set.
    JQDataOptions(OrNull<TMTypeList*> sharedTypesToKeep, OrNull<const JQContext*> context, uint32_t version, bool noTypes = false,
                  bool collectIndices = false);

    void ComputeCurrentFormatFlag();
    // Sets the list only if the constructor would use it.
    void SetSharedTypeList(OrNull<TMTypeList*> listToKeep);
    bool UsesTypeIndices() const;
    bool VersionShouldMutateFrom8604005() const;

    TMTypeList* sharedTypes = nullptr;
    const JQContext* context = nullptr;
    // The library that the data lie in; names in the data are changed to its present name. Null if there is none.
    std::shared_ptr<const RenamedLibrary> renamed;
    uint32_t version;
    bool noTypes = false;           // descriptors are written as indices, and read as null
    bool collectIndices = false;    // readers collect type indices, and writers write them back
    bool suppressIndices = false;   // descriptors are written in full, whatever the other options say
    bool currentFormat = false;     // the version knows type indices
    IDataLossNotifier* lossNotifier = nullptr;
    IRefnumExchange* refnums = nullptr;  // exchanges refnums with the other side; may be null
    std::list<int32_t> collectedIndices;
};

// Options for writing in this engine's version. They are shared: don't change them.
JQDataOptions* GetPersistTDDataCurrentVersion();
