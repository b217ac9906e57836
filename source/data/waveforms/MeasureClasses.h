// What is particular to each flavor of measurement data, and how their values become those of another flavor.
#pragma once
#include "platform/OutsideApi.h"
#include "types/kinds/measurement/MeasureDataServices.h"
#include "types/kinds/measurement/TDMeasureData.h"

// A flavor, or the negated code of another type: a number's, -kTCBoolean, -kTCArray or -kTCSubArray.
using FlavorOrCode = MeasureDataFlavor;

enum WaveformField { kStartTime, kInterval, kSamples, kError, kAttributes };

class MDTClass final : public IMDTBase {
public:
    constexpr MDTClass(MeasureDataFlavor flavor, OrNull<const char*> tagToKeep) : m_flavor(flavor), m_tag(tagToKeep) {}

    MeasureDataFlavor Flavor() const { return m_flavor; }
    const char* GetTag() const { return m_tag; }  // also the name of its XML element; null: there is no such flavor
    const TDR& GetTDR() const;                    // without a label, like the other types here
    const TDR& GetTDRArray() const;               // with one dimension
    TDRCluster GetMDTCluster() const { return TDRMeasureData(GetTDR()).GetMDTElement(); }

    MgErr InflateDefMeasureData(void* datum, InflateKeepCode keep) override;  // keep: an InflateKeep
    bool IsDefaultMeasureData(const void* datum) const;

private:
    const MeasureDataFlavor m_flavor;
    const char* const m_tag;
};

MDTClass* GetMDTClass(MeasureDataFlavor flavor);  // null, reported, for a number that is no flavor
OUTSIDE_API MeasureDataFlavor WaveformFlavorFromTypeCode(TDTypeCode typeCode);  // of waveforms with such samples; 0: none

// A null source gives the default value. kArgErr: flavor 0; kFailureErr: there is no way from one to the other.
MgErr CopyConvertMeasureData(OrNull<const void*> source, void* destination, FlavorOrCode sourceFlavorOrCode,
                             FlavorOrCode destinationFlavorOrCode, ConvertFlags flags);
// Between dynamic data and anything else. The flavor of plain data is their negated type code.
MgErr CopyConvertDynamicData(const void* source, void* destination, FlavorOrCode sourceFlavorOrCode, FlavorOrCode destinationFlavorOrCode,
                             ConvertFlags flags);

// What measurement data and instances of classes are laid out as; other types as they are.
TDR GetClusterForClustUDClassOrMeasData(const TDR& type);

IMDTManagerForTDCore* GetMDTManager();  // for the types' hook
