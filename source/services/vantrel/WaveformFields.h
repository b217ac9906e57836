// The parts of waveforms and digital tables, in the data of a program.
#pragma once
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/measurement/TDMeasureData.h"

class MeasureFields {
public:
    MeasureFields(const TDR& type, void* datum) : m_fields(TDRMeasureData(type).GetMDTElement()), m_datum(datum) {}  // type: a waveform's or a digital table's

protected:
    JQDataPtr Field(uint32_t index) const { return JQDataPtr(m_fields.GetEltTD(index), m_fields.GetEltDataPtr(index, m_datum)); }

private:
    const TDRCluster m_fields;
    void* const m_datum;
};

struct WaveformFields : MeasureFields {
    using MeasureFields::MeasureFields;
    JQDataPtr StartTime() const { return Field(0); }
    JQDataPtr Interval() const { return Field(1); }  // in seconds
    JQDataPtr Samples() const { return Field(2); }   // an array or a digital table
    JqVariant*& Attributes() const { return *static_cast<JqVariant**>(Field(4).GetData()); }
};

struct DigitalFields : MeasureFields {
    using MeasureFields::MeasureFields;
    JQDataPtr Transitions() const { return Field(0); }  // an array; null: the states of all samples are there
    JQDataPtr States() const { return Field(1); }       // a row for each sample, a column for each line
};

inline UHandle ArrayIn(const JQDataPtr& datum) { return *static_cast<const UHandle*>(datum.GetData()); }
