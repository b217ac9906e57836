// Refnums for the configuration of a shared variable. Their type contains the kind of variable. While the type is
// being built it also has attributes, but they are not part of its identity: copies and the shared type have none.
//
// A datum is a handle of big-endian words: the number 1, followed by records. The first word of a record is the
// distance to the next record, or negative at the end. The second word is not 0 if the record is in use. A null datum
// is a configuration without records.
#pragma once
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/VariableConfiguration.h"
#include <map>
#include <string>

class TDVarConfDAZuImp final : public TDOMIdImp {
public:
    explicit TDVarConfDAZuImp(const std::string& name) : TDOMIdImp(kRefVarConf), m_name(name) {}
    const std::string& GetName() const { return m_name; }  // the kind of variable

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override { return new TDVarConfDAZuImp(m_name); }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    // Returns kFailureErr if the record has an unknown layout.
    MgErr ConstructDAZu(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsVarConfDAZu() const override { return true; }

private:
    uint32_t m_version = 0;
    std::string m_name;
};

class TDRVarConfDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsVarConfDAZu> {
public:
    static constexpr char kAnyVarType[] = "Any";  // accepts every kind of variable

    using TDROMIdOfKind::TDROMIdOfKind;
};

class TDWVarConfDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsVarConfDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
};

inline TDOMIdImpPtr MakeVarConfDAZu(const char* name) { return new TDVarConfDAZuImp(name); }

class TDVarConfRefnumImp final : public TDRefnumImp, public fq::variable::MVariableConfiguration {
public:
    explicit TDVarConfRefnumImp(const TDOMIdImpPtr& daZu = MakeVarConfDAZu(TDRVarConfDAZu::kAnyVarType)) : TDRefnumImp(daZu) {}

    using MVariableConfiguration::getAttribute;
    using MVariableConfiguration::setAttribute;
    // Every configuration has the attribute "<kind of variable>:Enabled", whose value is true.
    bool hasAttribute(const fq::hyx::String& name) const override;
    bool getAttribute(const fq::hyx::String& name, fq::hyx::String& value) const override;
    // A shared type can't be changed; the attempt is reported.
    void setAttribute(const fq::hyx::String& name, const fq::hyx::String& value) override;

    TDImpPtr NewInstance() const override { return new TDVarConfRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override { return CmpDAZuTD(*other, flags); }
    bool IsVarConfRef() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;  // returns 0 or kVarConfBadHandle
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr ResetToDefaultData(void* datum) const override;
    // Returns the number of bytes released. If `dispose` is false, the configuration remains, without records.
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    // Flattened data contain only the number of records, so reading gives null.
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override { return 4; }
    bool IsFlatDataFixedSize() const override { return false; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // Returns kArgErr if the destination is for another kind of variable.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

private:
    const std::string& VariableType() const;
    fq::hyx::String EnabledName() const;

    std::map<fq::hyx::String, fq::hyx::String> m_attributes;
};

constexpr int32_t kVarConfBadHandle = 0x400;

class TDWVarConfRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsVarConfRef> {
public:
    using TDWOfKind::TDWOfKind;
    TDVarConfRefnumImp* Imp() const { return static_cast<TDVarConfRefnumImp*>(m_td.Get()); }
};

class TDRVarConfRefnum : public TDROfKind<TDRRefnum, &TDImp::IsVarConfRef> {
public:
    using TDROfKind::TDROfKind;
    const TDVarConfRefnumImp* Imp() const { return static_cast<const TDVarConfRefnumImp*>(m_td.Get()); }
};

using TDVarConfRefnumFactory = TDRefnumFactoryOf<TDVarConfRefnumImp>;
inline constinit TDVarConfRefnumFactory gVarConfRefnumFactory;
