// The storage of one running instance of a unit: the header, then the data that the unit's type map describes.
//
// Data spaces are made, grown and disposed of by the main thread, or by the thread that reserves a unit; these functions
// take no lock. The unit owns its data space and the type map, which has to outlive it. The block moves when it grows,
// and addresses in the header don't follow: a data space grows only while its unit is being built.
#pragma once
#include "components/CodeEvents.h"
#include "exec/dataspace/AlignedBlock.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

struct JQDataOptions;

// What the flags of a type-map entry say of the datum: what of it is saved and copied, and more.
constexpr uint32_t kTMEWhole = 0x1 | 0x2000;     // all of it. Else, of a cluster:
constexpr uint32_t kTMEField2 = 0x40, kTMEField3 = 0x20;
constexpr uint32_t kTMEAnyField = kTMEOperateData | kTMEChartHistory | kTMEField2 | kTMEField3;
constexpr uint32_t kTMESkipsFirstField = 0x200;  // of those, when they are read
constexpr uint32_t kTMENotSaved = 0x800;
constexpr uint32_t kTMEEventStructure = 0x100;
constexpr uint32_t kTMEShrinks = 0x80;           // it gives back memory after a run; also of a map that has such entries
constexpr uint32_t kDSTMKeepsMemory = 0x1000;    // of a map

// Whether the entry has a datum in the data space. What a damaged map puts over the header is none: saved data would
// overwrite it.
inline bool HasDatum(const TypeMapEntry& entry) { return entry.HasStorage() && entry.GetDSOffset() >= int32_t(sizeof(DSHeader)); }

class DataSpace {
public:
    DSHeader* Header() const { return m_header; }

    DSHeader* m_header;          // first: a pointer to a data space is a handle of its header
    AlignedBlock m_block;
    uint32_t m_alignment;
    uint8_t m_linkerFlag;        // the linker's own; clones inherit it
    DataSpace* m_previousClone;  // whose header has this one as nextClone
};

// These give null after an error, which goes to *err: kMemErr, or that of the first datum that could not be filled.
// Without a type map, the unit's own. A size below 1: what the map needs. Room: see AlignedBlockAlloc.
DataSpace* DataSpaceCreate(MgErr* err, OrNull<Gexon*> unit, int32_t alignment, int32_t sizeOrDefault = 0, OrNull<DSTM*> typeMapToKeep = nullptr,
                           uint32_t spareSize = 0);  // without a map the unit's; one of the two is needed
// With the data of the source. The unit has an equal type map.
DataSpace* DataSpaceClone(MgErr* err, Gexon* unit, DataSpace* source);
// With the saved data of a unit's file, in the order of the map.
DataSpace* DataSpaceCreateFromFlatData(MgErr* err, Gexon* unit, int32_t alignment, OrNull<const void*> buffer, uint32_t size,
                                       JQDataOptions* readerOptions);
void DataSpaceDispose(OrNull<DataSpace*> dataSpace);  // and everything that its data hold; null is ignored

[[nodiscard]] MgErr DataSpaceInflateDefaults(DataSpace* dataSpace, const DSTM* typeMap);
int32_t DataSpaceDeflateAll(DataSpace* dataSpace);                       // the sum of what the types answer
int32_t DataSpaceShrinkData(DataSpace* dataSpace, bool onlyMarked);      // bytes given back
// Only while the unit is being built.
OUTSIDE_API [[nodiscard]] MgErr DataSpaceAddEntry(DataSpace* dataSpace, const TDR& td, OrNull<uint32_t*> index, uint32_t flags);
[[nodiscard]] MgErr DataSpaceGrow(DataSpace* dataSpace);                 // until the map fits
void DataSpaceMemoryUsage(DataSpace* dataSpace, int32_t* handles, int32_t* bytes);

// Whether that many bytes lie behind the header and inside the block.
bool DSOffsetInBounds(const DataSpace* dataSpace, int32_t offset, int32_t size);  // any numbers
inline void DSSetLocked(DataSpace* dataSpace, bool locked) { dataSpace->Header()->locked = locked; }
bool DSIsLocked(const DataSpace* dataSpace);                             // linking must leave its offsets alone
inline void DSSetFPHeapState(DataSpace* dataSpace, Bool32 isShown) { dataSpace->Header()->fpHeapStatus = isShown; }
inline void DSSetLinkerFlag(DataSpace* dataSpace, bool on) { dataSpace->m_linkerFlag = on; }
inline bool DSGetLinkerFlag(const DataSpace* dataSpace) { return dataSpace->m_linkerFlag; }
inline FPDCOInfoTableEntry* DSFPElementTable(DataSpace* dataSpace) { return DSFPElements(dataSpace->Header()); }
inline int32_t DSEntryOffset(const DSTM* typeMap, uint32_t tmi) { return typeMap->GetDSOffset(tmi); }
void* DSEntryData(DataSpace* dataSpace, uint32_t tmi);                   // null: no such entry

// For the application's event queue when a data space goes away: whether the event speaks of it.
bool PurgeDSHeaderEvents(QueuedEvent event, DataSpace* dataSpace);
