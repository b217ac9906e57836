// Clusters: records of fields, each with its own descriptor. To build one, write
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDContainer.h"
#include "types/kinds/numbers/TurnedWords.h"
#include <atomic>

class TDArrayImp;

class TDClusterImp : public TDMultiContainerImp {
public:
    // Properties that depend on all fields. A few hundred bytes can describe clusters with hundreds of thousands of
    // fields, because clusters share parts, so a checked-in cluster computes each trait only once.
    enum Trait : uint16_t {
        kIsHandle = 0x1,
        kHoldsHandles = 0x2,
        kNumericFields = 0x4,
        kSemiGenericFields = 0x8,
        kChartHistory = 0x10,
        kOperationData = 0x20,
        kHoldsVariants = 0x40,
        kHoldsClasses = 0x80,
        kHoldsBoundedData = 0x100,
        kHoldsContext = 0x200,  // also true if only types that a field refers to hold a context
        kDefinedFields = 0x400,
        kFixedFlatSize = 0x800,
    };
    bool HasTrait(Trait trait) const
    {
        const uint32_t known = m_traits.load(std::memory_order_relaxed);
        return known & trait ? known >> kAnswerShift & trait : LookForTrait(trait);
    }
    double RoomHeldByFields() const;  // for RoomHeldByDefault
    // Calls visitKind for each part of the data whose kind must handle it itself, with its offset, until a call
    // returns an error. Returns kNotSupportedErr unless the cluster is checked in.
    template <class Visit> MgErr ForEachKind(Visit visitKind) const  // MgErr visitKind(const TDImp& kind, int32_t offset)
    {
        MgErr err = IsCheckedIn() ? kNoErr : kNotSupportedErr;
        for (auto run = m_runs.begin(); run != m_runs.end() && !err; ++run)
            if (run->kind)
                err = visitKind(*run->kind, run->offset);
        return err;
    }

    // Returns PlainSize if data can be moved as plain bytes in this byte order, otherwise 0. Versions up to
    // kLastBooleanU16Version can't use it.
    int32_t PlainSizeIn(const Endianizer* order) const { return order->IsSwapping() && !m_words.AreKnown() ? 0 : m_plainSize; }
    // Convert `count` data without a stream. Call only if PlainSizeIn isn't 0 for this byte order.
    void FlattenPlain(const Endianizer* order, const uint8_t* data, uint8_t* flat, int32_t count) const;
    void UnflattenPlain(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const;

    explicit TDClusterImp(const TDNameImpPtr& nameOrNone = gNullNameImpPtr, const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDMultiContainerImp(nameOrNone, typedefOrNone)
    {
    }
    explicit TDClusterImp(std::vector<TDImpPtr> elements, const TDNameImpPtr& nameOrNone = gNullNameImpPtr,
                          const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDMultiContainerImp(std::move(elements), nameOrNone, typedefOrNone)
    {
    }

    TDTypeCode GetTypeCode() const override { return kTCCluster; }
    TDImpPtr NewInstance() const override { return new TDClusterImp; }
    void MemberCheckIn(TDImpPtr& instance) const override;
    int32_t UnephemeralizeTD(Bool32 onlyAsk) override;
    void Accept(ITDVisitor* visitor) override;
    MgErr ConstructTD(TDDataReader* reader) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetEltOffset(uint32_t index, OrNull<ITargetPlatformAlignment*> target) const;  // returns 0 if there is no field with that index
    int32_t DefinedType(Bool32 fallback) const override;
    int32_t DataShape(ShapeType shape) const override;
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t PlainSize() const override { return m_plainSize; }
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    bool IsFlatDataFixedSize() const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

    bool IsClust() const override { return true; }
    bool IsNumericClust() const override;
    bool IsSemiGeneric() const override;
    bool IsErrorCluster(Bool32 anyInteger) const override;  // a cluster of status, code and source
    bool IsChartHistTD() const override;
    bool IsFPDCOOpData() const override;

private:
    using Offsets = std::vector<int32_t>;  // offsets of the fields, followed by the size of the whole cluster
    static constexpr int32_t kAnswerShift = 16;

    struct Field {
        const TDImp* td;
        int32_t offset;
    };

    // A piece of a datum that looks the same when flattened, or a field whose kind must convert it.
    struct Run {
        const TDImp* kind;  // null for a plain piece
        int32_t offset, size;
        uint32_t firstWords;  // index into m_words
    };

    void MovePiece(const Endianizer* order, const Run& run, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep,
                   int32_t count) const;
    void ListFieldsWithData();
    void AddRuns(const TDImp& field, int32_t offset);
    // Returns whether flattened data of this version and byte order can be moved in pieces.
    bool HasRunsFor(uint32_t version, const Endianizer* order) const;
    template <class Stream> bool HasRunsFor(Stream* stream) const { return HasRunsFor(stream->GetVersion(), stream->GetEndianizer()); }
    Offsets PlaceFields(OrNull<ITargetPlatformAlignment*> target) const;
    const Offsets& NativeOffsets(Offsets& own) const { return IsCheckedIn() ? m_offsets : own = PlaceFields(nullptr); }
    bool FindTrait(Trait trait) const;
    bool LookForTrait(Trait trait) const;

    template <class Visit> MgErr ForEachField(Visit visitField) const;  // MgErr visitField(const TDImp& field, int32_t offset)
    template <class Visit> MgErr ForEachDatum(Visit visitField) const;  // MgErr visitField(const TDImp& field, int32_t offset)
    template <class Drop> int32_t ReleaseFields(OrNull<void*> start, void* end, Drop dropField) const;  // int32_t dropField(field, from, to)
    MgErr CopyWithOtherBooleans(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const;
    MgErr ConvertToArray(const TDArrayImp& arrayTD, const void* source, UHandle* array, ConvertFlags flags) const;
    MgErr ConvertToCluster(const TDClusterImp& cluster, const void* source, void* destination, ConvertFlags flags) const;

    // Only a checked-in cluster fills these members: the elements of a writable one can still change.
    Offsets m_offsets;
    std::vector<Field> m_fieldsWithData;
    std::vector<Run> m_runs;
    PlainWords m_words;       // the words of the runs that have no kind
    int32_t m_plainSize = 0;  // size of the flattened datum; 0 if a kind must convert part of it
    int32_t m_alignment = 1;
    double m_roomHeld = 0;
    // The low half has a bit for each trait that is known, the high half the answers. Threads may compute a trait
    // twice; they get the same answer.
    mutable std::atomic<uint32_t> m_traits{0};
};

class TDRCluster;

class TDWCluster : public TDWOfKind<TDWMultiContainer, &TDImp::IsClust> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWCluster(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDClusterImp, label)) {}
    explicit TDWCluster(const TDR& source) : TDWOfKind(source.CloneOrCheckOut()) {}  // makes a writable copy
};

class TDRCluster : public TDROfKind<TDRMultiContainer, &TDImp::IsClust> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRCluster(OrNull<const char*> label) : TDROfKind(TDWCluster(label)) {}  // makes a cluster without fields

    // Returns 0 if there is no field with that index.
    int32_t GetEltOffset(uint32_t index, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    // Returns 0, and reports it, if there is no field with that name.
    int32_t GetEltOffsetByName(const char* name, OrNull<ITargetPlatformAlignment*> target = nullptr) const;
    void* GetEltDataPtr(uint32_t index, OrNull<void*> datum) const;
    const void* GetEltDataPtr(uint32_t index, OrNull<const void*> datum) const;
    uint32_t GetNumEltsRecursive() const;  // includes the fields of clusters inside this one
};

const TDR& GetClust0TD();  // the cluster without fields
using TDClusterFactory = TDFactoryOf<TDClusterImp, GetClust0TD>;
inline constinit TDClusterFactory gClusterFactory;
