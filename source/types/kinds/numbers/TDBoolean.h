// Booleans of one byte, and the 16-bit booleans in old data, whose value is the highest bit.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"

// A value takes one byte in memory whatever the version of the stream; the two-byte form appears
// only in old flat data and in data described by TDBooleanU16Imp.
class TDBooleanImp : public TDImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCBoolean; }
    TDImpPtr NewInstance() const override { return new TDBooleanImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 1; }
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    // The flat size depends on the version of the stream and not on the value, so it is the same
    // for all data of one run.
    bool IsFlatDataFixedSize() const override { return true; }
    // Plain copying doesn't apply to versions with the old booleans: their data are converted one at a time.
    int32_t PlainSize() const override { return 1; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;
    // With kCopyToBooleanU16 in the flags the destination receives two bytes instead of one, so
    // the caller must provide that room.
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    // If toU16 is set, puts a new 16-bit descriptor into *tdInOut and returns 1; otherwise leaves
    // it alone and returns 0. Only the label is carried over.
    int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16) override;
    void Accept(ITDVisitor* visitor) override;
    bool IsBool() const override { return true; }
};

// Only bit 15 decides the value: 0x8000 is true, 0x7FFF is false. Flat reading and writing are not
// overridden, so the methods of the base class apply.
class TDBooleanU16Imp : public TDImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCBooleanU16; }
    TDImpPtr NewInstance() const override { return new TDBooleanU16Imp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 2; }
    bool IsFlatDataFixedSize() const override { return true; }
    // Writes a one-byte boolean.
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // The reverse of the method in TDBooleanImp: it replaces the descriptor when toU16 is 0.
    int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16) override;
    void Accept(ITDVisitor* visitor) override;
    bool IsBoolU16() const override { return true; }
};

class TDWBoolean : public TDWOfKind<TDW, &TDImp::IsBool> {
public:
    using TDWOfKind::TDWOfKind;
    // A null label makes a descriptor without one.
    explicit TDWBoolean(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDBooleanImp, label)) {}
    // Sets a mark that the type system itself does not use; other code reads it.
    MgErr SetBooleanMark(bool mark);
};

class TDRBoolean : public TDROfKind<TDR, &TDImp::IsBool> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRBoolean(OrNull<const char*> label) : TDROfKind(TDWBoolean(label)) {}
    // Reads the flag that SetBooleanMark sets; a null reference counts as unmarked.
    bool HasBooleanMark() const { return m_td && m_td->HasFlag(kTDBoolean); }
};

class TDWBooleanU16 : public TDWOfKind<TDW, &TDImp::IsBoolU16> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWBooleanU16(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDBooleanU16Imp, label)) {}
};

class TDRBooleanU16 : public TDROfKind<TDR, &TDImp::IsBoolU16> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRBooleanU16(OrNull<const char*> label) : TDROfKind(TDWBooleanU16(label)) {}
};

const TDR& GetBoolTD();
using TDBooleanFactory = TDFactoryOf<TDBooleanImp, GetBoolTD>;
using TDBooleanU16Factory = TDFactoryOf<TDBooleanU16Imp>;
// Takes GetBoolTD as accessor of the shared plain descriptor; the factory for 16-bit booleans has
// none.
inline constinit TDBooleanFactory gBooleanFactory;
inline constinit TDBooleanU16Factory gBooleanU16Factory;
