// The base of every type descriptor: what a datum is, and what can be done with it. Only the descriptor
// classes hold a TDImp; everyone else goes through TDR and TDW (TDR.h).
//
// A new descriptor is writable and belongs to its builder. CheckIn exchanges it for the one equal
// descriptor that the dictionary keeps, which never changes again and may be shared by all threads.
//
// A kind has a class derived from TDImp, its two references (TDROfKind in TDR.h), an Accept of one line
// (TDAcceptAs in TDVisitor.h), a factory with its line in TDTypeFactories.cpp (TDFactoryOf in
// TDTypeFactory.h), and perhaps a shared plain descriptor (StaticTD.h).
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDPredicates.h"
#include "types/core/descriptors/TDRefPtr.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <string>

using InflateClearCode = Bool32;  // an InflateClear

using InflateKeepCode = Bool32;  // an InflateKeep

using AnyTDImp = class TDImp;  // of any kind, not only the receiver's

// The flag word of a descriptor: kTDCheckedIn and those behind it, added up, with the bits that its kind uses.
using TDFlags = uint32_t;

class FlatDataCacheHelper;
class ITDVisitor;
class ITargetPlatformAlignment;
class JQContext;
class JQDataReader;
class JQDataWriter;
class TDDataReader;
class TDDataWriter;

// The flag word. Bits without a name are free for the kinds. All but the first enter the identity.
enum : uint32_t {
    kTDCheckedIn = 0x1,
    kTDBoolean = 0x2,      // of the boolean kind
    kTDEphemeral = 0x4,
    kTDMark = 0x8,
    kTDGeneric = 0x2000,
    kTDArray = 0x4000,     // of the array kinds
};

// Questions about the storage of a datum; any answer but 0 means yes.
enum ShapeType : int32_t {
    kShapeIsHandle = 0,      // the datum itself is a handle
    kShapeHoldsHandles = 1,  // it holds handles, which somebody has to release
};

// How a traversal goes on. Any other value ends it and is its result.
using TDTraverseValue = int32_t;
enum : TDTraverseValue { kTDTraverseOn = 0, kTDTraverseSkip = -1 };  // skip: not into this descriptor

// Called for a descriptor before its elements. A descriptor stored in *replacement takes the place of the
// one visited, whose elements are then passed over; only writable trees allow that.
using TDTraverseProc = TDTraverseValue (*)(TDImp* td, void* data, TDImpPtr* replacement);
using TDShouldRecurseProc = bool (*)(TDImp* td, void* data);  // whether to visit the elements

// What CopyData does beyond copying. Others than these mean nothing.
using CopyFlags = int32_t;
constexpr CopyFlags kCopyToBooleanU16 = 0x1;  // the destination has old booleans

// How CopyDataConvert converts, added up.
using ConvertFlags = int32_t;
constexpr ConvertFlags kConvertNoArraysOfMDT = 0x1;  // as the next, of measurement data
constexpr ConvertFlags kConvertNoArrays = 0x2;       // fields that are arrays stay as they are
constexpr ConvertFlags kConvertForProbe = 0x4;       // a text for a probe, which shows what is in a container
constexpr ConvertFlags kFXPNoOverflowStatus = 0x8;   // an overflow is not noted
// The source is a value of compiled code. Only there may a number be a session: it is an address inside a driver.
constexpr ConvertFlags kConvertTrusted = 0x10;

// How InflateDefData finds a datum: whether what it holds stays, and else whether it has to be zeroed first.
enum InflateKeep : int32_t { kForNewDatum = 0, kKeepsContent = 1 };
enum InflateClear : int32_t { kIsClear = 0, kClearsFirst = 1 };

class TDImp : public TDRefCountedHashedObj {
public:
    uint32_t GetHashValue() const override;  // kept only once checked in
    // A kind adds its own parts to its base's value.
    uint32_t ComputeHashValue() const override;
    virtual TDTypeCode GetTypeCode() const = 0;

    // Saving. Results are errors. A kind writes its own parts in FlattenTDPartsForSaving and reads them back
    // in ConstructTD; one with elements also sizes and writes those first.
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(SavedSizeSum* size, TDDataWriter* writer, OrNull<int32_t*> index) const;

    // Same kind and same content, checked in or not. A kind's override asks its base first and may then
    // take the other for one of its own class.
    virtual bool IsSameAs(const TDImp& other) const;
    virtual TDImpPtr NewInstance() const = 0;  // empty and writable, of the same kind

    // Both fill a new instance with this descriptor's content; nothing for null. A kind's override calls its
    // base's, then copies its own fields: members by CloneOrCheckOut in the first, by CheckIn in the second.
    virtual void MemberCloneOrCheckOut(TDImpPtr& instance) const;
    virtual void MemberCheckIn(TDImpPtr& instance) const;

    virtual bool HasEnum() const { return false; }
    virtual bool HasUnits() const { return false; }

    // Set and clear the ephemeral mark, unless only asked for it. The result is the former mark.
    virtual int32_t EphemeralizeTD(Bool32 onlyAsk);
    virtual int32_t UnephemeralizeTD(Bool32 onlyAsk);

    [[nodiscard]] virtual MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const;
    [[nodiscard]] virtual MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const;
    [[nodiscard]] virtual MgErr ConstructTD(TDDataReader* reader);
    virtual void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const;

    // Data. The base takes a datum for DataSizeCore(nullptr) raw bytes, which is right for plain scalars.
    virtual int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const;  // 0: sound
    virtual int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const = 0;
    virtual int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const;
    virtual int32_t AlignDatumCore(int32_t offset, OrNull<ITargetPlatformAlignment*> target) const;  // rounded up
    virtual int32_t DefinedType(Bool32 fallback) const;
    // A default value where there was none: an InflateKeep and an InflateClear.
    [[nodiscard]] virtual MgErr InflateDefData(void* datum, InflateKeepCode keep, InflateClearCode clear) const;
    // Releases what the data from start to end hold.
    virtual MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const;
    virtual int32_t DataShape(ShapeType shape) const;
    virtual MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const;
    virtual int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const;
    virtual bool IsFlatDataFixedSize() const { return false; }
    // The bytes of a datum that flattened data hold just as memory does, in big-endian streams of versions after
    // kLastBooleanU16Version; 0: those of this kind differ.
    virtual int32_t PlainSize() const { return 0; }
    // So many data, one after the other, until the stream has an error. The result is the number of bytes read or written.
    // Without data reading passes over them, and writing writes empty or zero values.
    int32_t ReadData(JQDataReader* reader, OrNull<void*> data, int32_t count) const;
    int32_t WriteData(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const;
    // What the kinds give for that: one datum, or null. Those whose data lie flat one after the other take a whole run.
    virtual void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const;
    virtual void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const;
    virtual void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const;
    virtual void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const;
    [[nodiscard]] virtual MgErr CopyData(const void* source, void* destination, CopyFlags flags,
                                         OrNull<const JQContext*> context) const;
    // The two halves of CopyDataConvert. The destination's kind may take the copy over: then not 0, with err.
    virtual int32_t CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                                MgErr& err) const;
    [[nodiscard]] virtual MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                                    ConvertFlags flags) const;
    [[nodiscard]] virtual MgErr ResetToDefaultData(void* datum) const;
    virtual int32_t CompareClassData(int32_t differences, OrNull<const void*> datum, OrNull<const AnyTDImp*> other, TDImp** resultInOut) const;  // differences: a CmpResult, the answer for all but values of classes

    // Puts into *tdInOut, which holds a writable descriptor like this, one with the other kind of booleans.
    virtual int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16);

    virtual void Accept(ITDVisitor* visitor);  // every kind has its own

    // Comparison; see TDCompare.h for flags and results.
    virtual uint32_t CmpTD(const AnyTDImp* other, CmpFlags flags, CmpResult resultSoFar) const;
    // Not 0: decided, with result. Asked with the first descriptor of the comparison as other.
    virtual int32_t CmpTDOverride(const AnyTDImp* other, CmpFlags flags, CmpResultSoFar& result) const;
    virtual int32_t CompareForSorting(const TDImp* other) const;  // the same type code; negative: this one first
    virtual bool ConversionIsLossless(const AnyTDImp* other) const;

#define TD_PLAIN(name) virtual bool name() const { return false; }
#define TD_MODE(name) virtual bool name(Bool32 anyInteger) const { return false; }
#define TD_FLAG(name, flag) virtual bool name() const { return HasFlag(flag); }
    TD_PREDICATES(TD_PLAIN, TD_MODE, TD_FLAG)
#undef TD_PLAIN
#undef TD_MODE
#undef TD_FLAG

    virtual TDTraverseValue TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse, TDImpPtr* replacementInOut);
    virtual const JQContext* GetContext() const { return nullptr; }
    virtual void SetContext(OrNull<const JQContext*> context) { ClearHash(); }
    virtual void SetGenericness(Bool32 generic) { SetFlag(kTDGeneric, generic); }
    virtual bool HoldsContext() const { return false; }

    // The end of what kinds override.

    bool IsCheckedIn() const { return HasFlag(kTDCheckedIn); }
    TDImpPtr CheckIn() const;          // the shared equal of this; null: too large. Throws std::bad_alloc.
    TDImpPtr CloneOrCheckOut() const;  // a writable copy that shares nothing writable with this; null when none could be made

    uint32_t Flags() const { return m_flags; }
    bool HasFlag(TDFlags flag) const { return m_flags & flag; }
    void SetFlag(TDFlags flag, bool on) { SetFlags(on ? m_flags | flag : m_flags & ~flag); }
    void SetFlags(TDFlags flags);  // the whole word

    const TDNameImpPtr& GetNameAttr() const { return m_name; }
    const TDTypedefImpPtr& GetTypedefAttr() const { return m_typedef; }
    bool HasName() const { return m_name.IsValid(); }
    bool IsTypedef() const { return m_typedef.IsValid(); }
    // The empty text without a label; null when the label has lost its text.
    ConstPStr GetName() const;
    [[nodiscard]] MgErr GetName(std::string& text) const;  // without a label text stays as it is
    MgErr SetNameAttr(const TDNameImpPtr& nameOrNone);
    MgErr SetTypedefAttr(const TDTypedefImpPtr& typedefOrNone);
    // An empty or missing text removes the label; a longer one is cut at 255 characters. kMemErr
    [[nodiscard]] MgErr SetName(OrNull<const char*> text);
    [[nodiscard]] MgErr SetName(OrNull<ConstPStr> text);
    [[nodiscard]] MgErr SetName(const std::string& text);
    MgErr ClearName() { return SetNameAttr(nullptr); }
    MgErr ClearTypedef() { return SetTypedefAttr(nullptr); }
    void SetMarkBit(bool mark) { SetFlag(kTDMark, mark); }
    int32_t HasMarkBit() const { return m_flags & kTDMark; }

    // Copies a datum of this descriptor into one of the other, as far as their kinds can be converted.
    [[nodiscard]] MgErr CopyDataConvert(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const;

protected:
    explicit TDImp(const TDNameImpPtr& nameOrNone = gNullNameImpPtr, const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr);

private:
    bool HasLikeAttributes(const TDImp& copy) const;
    [[nodiscard]] MgErr SetNameText(OrNull<const void*> text, uint32_t length);

    TDNameImpPtr m_name;
    TDTypedefImpPtr m_typedef;
    uint32_t m_flags = 0;
};

// What InflateDefData does first in kinds that write their own default value.
void ClearDatumIfRequested(void* datum, const TDImp* td, InflateClearCode clear);

// For builders, whose label may be missing: the new descriptor with its label. Throws std::bad_alloc.
//   TDWInt32(const char* label) : TDWOfKind(TDLabelled(new TDInt32Imp, label)) {}
//   TDRInt32(const char* label) : TDROfKind(TDWInt32(label)) {}
TDImpPtr TDLabelled(TDImp* newTD, OrNull<const char*> label);

extern const uint8_t gEmptyTDName[1];  // the empty label, as a Pascal string
