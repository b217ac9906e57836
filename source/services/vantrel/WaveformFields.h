// Access to the fields of waveforms and digital tables in a program's data.
#pragma once
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/measurement/TDMeasureData.h"

class MeasureFields {
public:
    // `type` must be that of a waveform or a digital table.
    MeasureFields(const TDR& type, void* datum) : m_fields(TDRMeasureData(type).GetMDTElement()), m_datum(datum) {}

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
    JQDataPtr Transitions() const { return Field(0); }  // an array; if null, the states of all samples are stored
    JQDataPtr States() const { return Field(1); }       // one row for each sample, one column for each line
};

inline UHandle ArrayIn(const JQDataPtr& datum) { return *static_cast<const UHandle*>(datum.GetData()); }
