// The properties of each flavor of measurement data, and conversion between flavors.
#pragma once
#include "platform/OutsideApi.h"
#include "types/kinds/measurement/MeasureDataServices.h"
#include "types/kinds/measurement/TDMeasureData.h"

// A flavor, or the negated type code of other data: of a number, -kTCBoolean, -kTCArray or -kTCSubArray.
using FlavorOrCode = MeasureDataFlavor;

enum WaveformField { kStartTime, kInterval, kSamples, kError, kAttributes };

class MDTClass final : public IMDTBase {
public:
    constexpr MDTClass(MeasureDataFlavor flavor, OrNull<const char*> tagToKeep) : m_flavor(flavor), m_tag(tagToKeep) {}

    MeasureDataFlavor Flavor() const { return m_flavor; }
    const char* GetTag() const { return m_tag; }  // also the name of its XML element; null for an invalid flavor
    const TDR& GetTDR() const;                    // without a label, like the result of GetTDRArray
    const TDR& GetTDRArray() const;               // an array with one dimension
    TDRCluster GetMDTCluster() const { return TDRMeasureData(GetTDR()).GetMDTElement(); }

    MgErr InflateDefMeasureData(void* datum, InflateKeep keep) override;  // keep is a value of InflateKeep
    bool IsDefaultMeasureData(const void* datum) const;

private:
    const MeasureDataFlavor m_flavor;
    const char* const m_tag;
};

MDTClass* GetMDTClass(MeasureDataFlavor flavor);  // returns null and reports the error if the flavor is invalid
CPP_API MeasureDataFlavor WaveformFlavorFromTypeCode(TDTypeCode typeCode);  // the flavor of waveforms with such samples; 0: none

// Converts and copies data. A null source gives the default value. Returns kArgErr for flavor 0, and kFailureErr if
// the conversion isn't possible.
MgErr CopyConvertMeasureData(OrNull<const void*> source, void* destination, FlavorOrCode sourceFlavorOrCode,
                             FlavorOrCode destinationFlavorOrCode, ConvertFlags flags);
// Converts between dynamic data and other data. The flavor of plain data is its negated type code.
MgErr CopyConvertDynamicData(const void* source, void* destination, FlavorOrCode sourceFlavorOrCode, FlavorOrCode destinationFlavorOrCode,
                             ConvertFlags flags);

// Returns the cluster type that describes the layout of measurement data or of class instances. Returns other types
// unchanged.
TDR GetClusterForClustUDClassOrMeasData(const TDR& type);

IMDTManagerForTDCore* GetMDTManager();  // for the hook of the type system
