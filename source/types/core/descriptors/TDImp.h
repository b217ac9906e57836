// The base class of all type descriptors. It says what a datum is and what can be done with it. Only descriptor
// classes use TDImp directly; all other code uses TDR and TDW (TDR.h).
//
// A new descriptor is writable and belongs to its builder. CheckIn returns the equal descriptor from the dictionary,
// which never changes and may be shared by all threads.
//
// To add a kind, write a class derived from TDImp, its two references (TDROfKind in TDR.h), an Accept of one line
// (TDAcceptAs in TDVisitor.h), a factory with its line in TDTypeFactories.cpp (TDFactoryOf in TDTypeFactory.h), and
// perhaps a shared plain descriptor (StaticTD.h).
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDPredicates.h"
#include "types/core/descriptors/TDRefPtr.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <string>

class FlatDataCacheHelper;
class ITDVisitor;
class ITargetPlatformAlignment;
class JQContext;
class JQDataReader;
class JQDataWriter;
class TDDataReader;
class TDDataWriter;

// Flags of a descriptor. Bits without a name are free for the kinds. All flags but kTDCheckedIn are part of the
// identity.
enum : uint32_t {
    kTDCheckedIn = 0x1,
    kTDBoolean = 0x2,      // only for booleans
    kTDEphemeral = 0x4,
    kTDMark = 0x8,
    kTDGeneric = 0x2000,
    kTDArray = 0x4000,     // only for arrays
};

// Questions about how a datum is stored. Any answer but 0 means yes.
enum ShapeType : int32_t {
    kShapeIsHandle = 0,      // the datum itself is a handle
    kShapeHoldsHandles = 1,  // it contains handles, which must be released
};

// Tells a traversal how to continue. Any other value ends it and becomes its result.
using TDTraverseValue = int32_t;
enum : TDTraverseValue { kTDTraverseOn = 0, kTDTraverseSkip = -1 };  // kTDTraverseSkip: don't visit the elements of this descriptor

// Called for a descriptor before its elements. To replace the visited descriptor, store another one in *replacement;
// the elements of the old one are then not visited. This is possible only in writable descriptors.
using TDTraverseProc = TDTraverseValue (*)(TDImp* td, void* data, TDImpPtr* replacement);
using TDShouldRecurseProc = bool (*)(TDImp* td, void* data);  // returns whether to visit the elements

// Options of CopyData. Other bits have no meaning.
using CopyFlags = int32_t;
constexpr CopyFlags kCopyToBooleanU16 = 0x1;  // the destination has 16-bit booleans

// Options of CopyDataConvert, added up.
using ConvertFlags = int32_t;
constexpr ConvertFlags kConvertNoArraysOfMDT = 0x1;  // use kConvertNoArrays for the content of measurement data
constexpr ConvertFlags kConvertNoArrays = 0x2;       // don't convert fields of clusters that are arrays
constexpr ConvertFlags kConvertForProbe = 0x4;       // convert to a text for a probe, which shows the content of containers
constexpr ConvertFlags kFXPNoOverflowStatus = 0x8;   // don't record overflows of fixed-point numbers
// The source is a value of compiled code. Only then may a number be converted to a session, because a session is an
// address inside a driver.
constexpr ConvertFlags kConvertTrusted = 0x10;

// For InflateDefData: whether the datum keeps its present content, and if not, whether its memory must be zeroed
// first.
enum InflateKeep : int32_t { kForNewDatum = 0, kKeepsContent = 1 };
enum InflateClear : int32_t { kIsClear = 0, kClearsFirst = 1 };

class TDImp : public TDRefCountedHashedObj {
public:
    uint32_t GetHashValue() const override;  // cached only once checked in
    // Kinds add the hash of their own parts to the result of the base class.
    uint32_t ComputeHashValue() const override;
    virtual TDTypeCode GetTypeCode() const = 0;

    // Saving. A kind writes its own parts in FlattenTDPartsForSaving and reads them in ConstructTD. Kinds with
    // elements also override the functions for the size and for saving, so that the elements are handled first.
    // GetFlatSizeForSaving adds the size that the type has in a file to *size.
    [[nodiscard]] virtual MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const;

    // Returns whether both have the same kind and content, checked in or not. Overrides must call the base class
    // first; if it returns true, `other` is of their own class.
    virtual bool IsSameAs(const TDImp& other) const;
    // Returns an empty, writable descriptor of the same kind.
    virtual TDImpPtr NewInstance() const = 0;

    // Both copy the content into a new instance, and do nothing if it is null. Overrides must call the base class and
    // then copy their own fields. Members are copied with CloneOrCheckOut in the first function and with CheckIn in
    // the second.
    virtual void MemberCloneOrCheckOut(TDImpPtr& instance) const;
    virtual void MemberCheckIn(TDImpPtr& instance) const;

    virtual bool HasEnum() const { return false; }
    virtual bool HasUnits() const { return false; }

    // Set or clear the ephemeral mark, unless `onlyAsk` is true. Return the former mark.
    virtual int32_t EphemeralizeTD(Bool32 onlyAsk);
    virtual int32_t UnephemeralizeTD(Bool32 onlyAsk);

    [[nodiscard]] virtual MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const;
    [[nodiscard]] virtual MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const;
    [[nodiscard]] virtual MgErr ConstructTD(TDDataReader* reader);
    virtual void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const;

    // Data. The functions of the base class treat a datum as DataSizeCore(nullptr) raw bytes, which is right for
    // plain scalars.
    virtual int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const;  // returns 0 if the datum is sound
    virtual int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const = 0;
    virtual int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const;
    virtual int32_t AlignDatumCore(int32_t offset, OrNull<ITargetPlatformAlignment*> target) const;  // rounds the offset up
    virtual int32_t DefinedType(Bool32 fallback) const;
    // Stores the default value.
    [[nodiscard]] virtual MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const;
    // Releases everything that the data between `datum` and `datumEnd` hold.
    virtual MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const;
    virtual int32_t DataShape(ShapeType shape) const;
    virtual MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const;
    virtual int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const;
    virtual bool IsFlatDataFixedSize() const { return false; }
    // Returns the size of a datum if its flattened form equals its form in memory, in big-endian streams of versions
    // after kLastBooleanU16Version. Returns 0 if the forms differ.
    virtual int32_t PlainSize() const { return 0; }
    // Read or write `count` consecutive data until the stream has an error. Return the number of bytes read or
    // written. If `data` is null, reading skips the data, and writing writes empty or zero values.
    int32_t ReadData(JQDataReader* reader, OrNull<void*> data, int32_t count) const;
    int32_t WriteData(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const;
    // Kinds override these to read and write their data. The first two handle one datum, which may be null. Kinds
    // whose data can be converted together also override the last two.
    virtual void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const;
    virtual void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const;
    virtual void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const;
    virtual void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const;
    [[nodiscard]] virtual MgErr CopyData(const void* source, void* destination, CopyFlags flags,
                                         OrNull<const JQContext*> context) const;
    // CopyDataConvert calls these two. First, the destination's kind may do the conversion itself: its
    // CopyDataConvertDestOverride then returns a value other than 0 and sets `err`. Otherwise the source's
    // CopyDataConvertCore does it.
    virtual int32_t CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                                MgErr& err) const;
    [[nodiscard]] virtual MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                                    ConvertFlags flags) const;
    [[nodiscard]] virtual MgErr ResetToDefaultData(void* datum) const;
    // `differences` is a CmpResult, which is returned unchanged if the datum is not a class instance.
    virtual int32_t CompareClassData(int32_t differences, OrNull<const void*> datum, OrNull<const TDImp*> other, TDImp** resultInOut) const;

    // Replaces *tdInOut, a writable copy of this descriptor, by a descriptor with the other kind of booleans.
    virtual int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16);

    virtual void Accept(ITDVisitor* visitor);  // overridden by every kind

    // Comparison; see TDCompare.h for flags and results. `other` may be of any kind.
    virtual uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const;
    // Lets a kind decide a comparison itself: returns a value other than 0 and adds the differences to `result`.
    // `other` is the first descriptor of the comparison.
    virtual int32_t CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const;
    // `other` has the same type code. Returns a negative number if this descriptor comes first.
    virtual int32_t CompareForSorting(const TDImp* other) const;
    virtual bool ConversionIsLossless(const TDImp* other) const;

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

    // End of the functions that kinds override.

    bool IsCheckedIn() const { return HasFlag(kTDCheckedIn); }
    // Returns the shared descriptor that equals this one, or null if it is too large. Throws std::bad_alloc.
    TDImpPtr CheckIn() const;
    // Returns a writable copy that shares no writable parts with this descriptor, or null if none could be made.
    TDImpPtr CloneOrCheckOut() const;

    uint32_t Flags() const { return m_flags; }
    bool HasFlag(uint32_t flag) const { return m_flags & flag; }
    void SetFlag(uint32_t flag, bool on) { SetFlags(on ? m_flags | flag : m_flags & ~flag); }
    void SetFlags(uint32_t flags);  // sets the whole flag word

    const TDNameImpPtr& GetNameAttr() const { return m_name; }
    const TDTypedefImpPtr& GetTypedefAttr() const { return m_typedef; }
    bool HasName() const { return m_name.IsValid(); }
    bool IsTypedef() const { return m_typedef.IsValid(); }
    // Returns the empty string if there is no label, and null if the label has lost its text.
    ConstPStr GetName() const;
    // Leaves `text` unchanged if there is no label.
    [[nodiscard]] MgErr GetName(std::string& text) const;
    MgErr SetNameAttr(const TDNameImpPtr& nameOrNone);
    MgErr SetTypedefAttr(const TDTypedefImpPtr& typedefOrNone);
    // An empty or null text removes the label. A longer text is cut off after 255 characters. Return kMemErr if
    // memory is short.
    [[nodiscard]] MgErr SetName(OrNull<const char*> text);
    [[nodiscard]] MgErr SetName(OrNull<ConstPStr> text);
    [[nodiscard]] MgErr SetName(const std::string& text);
    MgErr ClearName() { return SetNameAttr(nullptr); }
    MgErr ClearTypedef() { return SetTypedefAttr(nullptr); }
    void SetMarkBit(bool mark) { SetFlag(kTDMark, mark); }
    int32_t HasMarkBit() const { return m_flags & kTDMark; }

    // Copies a datum of this type into a datum of another type, as far as the kinds can be converted.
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

// Zeroes the datum if `clear` is set. Kinds that write their own default value call this first.
void ClearDatumIfRequested(void* datum, const TDImp* td, InflateClear clear);

// For builders: gives a new descriptor its label, which may be null. Throws std::bad_alloc.
//   TDWInt32(const char* label) : TDWOfKind(TDLabelled(new TDInt32Imp, label)) {}
//   TDRInt32(const char* label) : TDROfKind(TDWInt32(label)) {}
TDImpPtr TDLabelled(TDImp* newTD, OrNull<const char*> label);

extern const uint8_t gEmptyTDName[1];  // the empty label, as a Pascal string
