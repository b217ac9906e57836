// Waveforms of numbers, one kind for each numeric type.
#pragma once
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/measurement/TDMeasureData.h"

// Common base of the numeric waveforms. A derived class supplies a flavor and a sample type, and
// the constructor finds the layout from them. Comparison and conversion use IsAnalogWaveform to
// treat these kinds alike, and GetSampleTD where the numeric type matters.
class TDAnalogWaveformImp : public TDWaveformImp {
public:
    void Accept(ITDVisitor* visitor) override;
    bool IsAnalogWaveform() const override { return true; }
    // The kind for kOldFloat64Waveform returns true here. The kind called Float64Waveform also returns true, as it
    // overrides this function.
    bool IsFloat64Waveform() const override { return GetFlavor() == kOldFloat64Waveform; }

protected:
    // The layout is kept by flavor alone, so a flavor must come with the same sample type each
    // time. Another sample type would still get the layout made first.
    TDAnalogWaveformImp(MeasureDataFlavor analogFlavor, const TDR& sample);
};

// Refers to a numeric waveform type of whatever kind. The references made by the macro below
// derive from it and narrow the test to one kind.
class TDWAnalogWaveform : public TDWOfKind<TDWMeasureData, &TDImp::IsAnalogWaveform> {
public:
    using TDWOfKind::TDWOfKind;
};

class TDRAnalogWaveform : public TDROfKind<TDRMeasureData, &TDImp::IsAnalogWaveform> {
public:
    using TDROfKind::TDROfKind;
    // Returns a null type for a null reference. For OldFloat64 the result is the type that GetfD
    // supplies.
    TDR GetSampleTD() const;
};

// X(kind, accessor of the samples' type)
#define TD_ANALOG_WAVEFORMS(X) TD_BASIC_NUMERIC_KINDS(X) X(OldFloat64, GetfD)

// Declares TDInt8WaveformImp with its references TDRInt8Waveform and TDWInt8Waveform, and the same for the other
// kinds.
#define TD_ANALOG_WAVEFORM(Kind, GetSample)                                                                      \
    class TD##Kind##WaveformImp : public TDAnalogWaveformImp {                                                   \
    public:                                                                                                      \
        TD##Kind##WaveformImp();                                                                                 \
        TDImpPtr NewInstance() const override { return new TD##Kind##WaveformImp; }                              \
        void Accept(ITDVisitor* visitor) override;                                                               \
        bool Is##Kind##Waveform() const override { return true; }                                                \
    };                                                                                                           \
    class TDW##Kind##Waveform : public TDWOfKind<TDWAnalogWaveform, &TDImp::Is##Kind##Waveform> {                \
    public:                                                                                                      \
        using TDWOfKind::TDWOfKind;                                                                              \
        explicit TDW##Kind##Waveform(const char* label) : TDWOfKind(TDLabelled(new TD##Kind##WaveformImp, label)) {} \
    };                                                                                                           \
    class TDR##Kind##Waveform : public TDROfKind<TDRAnalogWaveform, &TDImp::Is##Kind##Waveform> {                \
    public:                                                                                                      \
        using TDROfKind::TDROfKind;                                                                              \
        explicit TDR##Kind##Waveform(const char* label) : TDROfKind(TDW##Kind##Waveform(label)) {}               \
    };
// The same list generates the constructors in TDAnalogWaveform.cpp and the lines of the table in
// NewMeasureDataTD. A new kind therefore also needs a flavor constant, such as kInt8Waveform for
// Int8, and a virtual function in TDImp, such as IsInt8Waveform, for the override.
TD_ANALOG_WAVEFORMS(TD_ANALOG_WAVEFORM)
#undef TD_ANALOG_WAVEFORM
