// The storage of one running instance of a unit: a header, then the data that the unit's type map
// describes.
//
// The main thread, or the thread that reserves a unit, creates, grows and disposes of data spaces;
// these functions take no lock. The unit owns its data space and the type map, which must outlive
// the data space. Growing moves the block without adjusting the addresses in the header, so a data
// space may only grow while its unit is being built.
#pragma once
#include "components/CodeEvents.h"
#include "exec/dataspace/AlignedBlock.h"
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

struct JQDataOptions;

// Flags of a type-map entry. They tell, among other things, which parts of its datum are saved and
// copied.
constexpr uint32_t kTMEWhole = 0x1 | 0x2000;  // the whole datum; without it, the flags for fields select parts of a cluster
constexpr uint32_t kTMEField2 = 0x40, kTMEField3 = 0x20;
constexpr uint32_t kTMEAnyField = kTMEOperateData | kTMEChartHistory | kTMEField2 | kTMEField3;
constexpr uint32_t kTMESkipsFirstField = 0x200;  // reading omits the first selected field
constexpr uint32_t kTMENotSaved = 0x800;
constexpr uint32_t kTMEEventStructure = 0x100;
constexpr uint32_t kTMEShrinks = 0x80;         // gives back memory after a run; a map has this flag if any of its entries has it
constexpr uint32_t kDSTMKeepsMemory = 0x1000;  // flag of a type map: its data never give back memory

// Whether the entry has a datum in the data space. False for an entry that a damaged map places
// over the header, which saved data would overwrite.
inline bool HasDatum(const TypeMapEntry& entry) { return entry.HasStorage() && entry.GetDSOffset() >= int32_t(sizeof(DSHeader)); }

class DataSpace {
public:
    DSHeader* Header() const { return m_header; }

    DSHeader* m_header;  // must be the first field: a pointer to a data space is a handle of its header
    AlignedBlock m_block;
    uint32_t m_alignment;
    uint8_t m_linkerFlag;        // used by the linker only; clones inherit it
    bool m_isParallel;           // a DSLinkObj has it in its list of clones' data spaces
    DataSpace* m_previousClone;  // the clone whose header's nextClone is this data space
};

// Return null after an error, which is stored in *err: kMemErr, or the error of the first datum
// that could not be filled.
// Without a type map, the unit's own is used, so either unit or typeMapToKeep is needed. A size
// below 1 stands for the size that the map needs. For spareSize see AlignedBlockAlloc.
DataSpace* DataSpaceCreate(MgErr* err, OrNull<Gexon*> unit, int32_t alignment, int32_t sizeOrDefault = 0, OrNull<DSTM*> typeMapToKeep = nullptr,
                           uint32_t spareSize = 0);
// Copies the data of the source. The unit must have a type map equal to the source's.
DataSpace* DataSpaceClone(MgErr* err, Gexon* unit, DataSpace* source);
// Creates the data space from the saved data of a unit's file, which lie in the order of the map.
DataSpace* DataSpaceCreateFromFlatData(MgErr* err, Gexon* unit, int32_t alignment, OrNull<const void*> buffer, uint32_t size,
                                       JQDataOptions* readerOptions);
void DataSpaceDispose(OrNull<DataSpace*> dataSpace);  // also frees everything that its data hold; null is ignored

[[nodiscard]] MgErr DataSpaceInflateDefaults(DataSpace* dataSpace, const DSTM* typeMap);
int32_t DataSpaceDeflateAll(DataSpace* dataSpace);                   // returns the sum of the types' DeflateData results
int32_t DataSpaceShrinkData(DataSpace* dataSpace, bool onlyMarked);  // returns the number of bytes given back
// Call only while the unit is being built.
OUTSIDE_API [[nodiscard]] MgErr DataSpaceAddEntry(DataSpace* dataSpace, const TDR& td, OrNull<uint32_t*> index, uint32_t flags);
[[nodiscard]] MgErr DataSpaceGrow(DataSpace* dataSpace);  // until it holds everything in its type map
void DataSpaceMemoryUsage(DataSpace* dataSpace, int32_t* handles, int32_t* bytes);

// Whether size bytes at the offset lie behind the header and inside the block. Accepts any numbers.
bool DSOffsetInBounds(const DataSpace* dataSpace, int32_t offset, int32_t size);
inline void DSSetLocked(DataSpace* dataSpace, bool locked) { dataSpace->Header()->locked = locked; }
bool DSIsLocked(const DataSpace* dataSpace);  // if so, linking must not change its offsets
inline void DSSetFPHeapState(DataSpace* dataSpace, Bool32 isShown) { dataSpace->Header()->fpHeapStatus = isShown; }
inline void DSSetLinkerFlag(DataSpace* dataSpace, bool on) { dataSpace->m_linkerFlag = on; }
inline bool DSGetLinkerFlag(const DataSpace* dataSpace) { return dataSpace->m_linkerFlag; }
inline FPDCOInfoTableEntry* DSFPElementTable(DataSpace* dataSpace) { return DSFPElements(dataSpace->Header()); }
inline int32_t DSEntryOffset(const DSTM* typeMap, uint32_t tmi) { return typeMap->GetDSOffset(tmi); }
void* DSEntryData(DataSpace* dataSpace, uint32_t tmi);  // null if the map has no such entry

// Call for each event in the application's queue when a data space is disposed of. Returns whether
// the event refers to the data space and so has to be removed.
bool PurgeDSHeaderEvents(const int32_t* event, DataSpace* dataSpace);
