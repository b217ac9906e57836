// Services for measurement data that treat all kinds as their clusters. Conversions between kinds are only recorded.
#pragma once
#include "types/kinds/measurement/MeasureDataServices.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/TestDatum.h"

#define NO_ATTRIBUTES "10008000 00000001 00040000 0001 0000 00000000"  // the flattened attributes of a waveform that has none

class MeasureServices : public IMDTManagerForTDCore, IMDTBase {
public:
    MeasureServices() { SetMDTManagerForTDCore(this); }
    ~MeasureServices() { SetMDTManagerForTDCore(nullptr); }

    IMDTBase* ToMDT(MeasureDataFlavor flavor) override
    {
        m_flavor = flavor;
        return this;
    }
    MgErr InflateDefMeasureData(void* datum, InflateKeep keep) override { return ElementOf(m_flavor).InflateDefData(datum, keep, kClearsFirst); }
    MgErr CopyConvertMeasureData(const void* source, void* destination, MeasureDataFlavor from, MeasureDataFlavor to, int32_t flags) override
    {
        if (from == to)
            return ElementOf(from).CopyData(source, destination, nullptr, flags);
        return Note(from, to);
    }
    MgErr CopyConvertDynamicData(const void*, void*, MeasureDataFlavor from, MeasureDataFlavor to, int32_t) override { return Note(from, to); }
    TDR GetMeasureFlavoredTDR(MeasureDataFlavor flavor) override { return TDR(NewMeasureDataTD(flavor)->CheckIn()); }

    std::pair<int16_t, int16_t> asked;  // the flavors of the last conversion

private:
    static TDRCluster ElementOf(int16_t flavor) { return TDRMeasureData(NewMeasureDataTD(MeasureDataFlavor(flavor))).GetMDTElement(); }
    MgErr Note(int16_t from, int16_t to)
    {
        asked = {from, to};
        return kNoErr;
    }

    int16_t m_flavor = 0;
};
