// A unit with a number, a text, and a chart of the number that keeps four points.
#pragma once
#include "core/memory/MemoryManager.h"
#include "exec/charts/ChartHistory.h"
#include "support/TestKQ.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

class Charted : public TestKQ {
public:
    Charted() : TestKQ({{GetiL(), 3}, {GetStringTD(), 7, false}})
    {
        const TDR ring = TDRCluster(TDWCluster("ring") << TDRAlignedBlock(4, 4) << TDRAlignedBlock(4, 4) << TDRAlignedBlock(4, 4)
                                                       << TDRArray(1, GetiL()));
        uint32_t groups, record;
        EXPECT_EQ(Map().AddEntry(TypeMapEntry(TDRAlignedBlock(sizeof(ChartGroup) + sizeof(ChartEntry), 4), kTMEWhole), &groups), kNoErr);
        EXPECT_EQ(Map().AddEntry(TypeMapEntry(TDRCluster(TDWCluster("chart") << ring << TDRAlignedBlock(12, 4) << ring), kTMEWhole), &record),
                  kNoErr);
        MakeReady();
        Header()->initialized = 1;
        DSInitBlock(Header())->chartCount = 1;
        DSInitBlock(Header())->charts = Map().GetDSOffset(groups);
        ChartGroup* const group = DSDatum<ChartGroup>(Header(), Map().GetDSOffset(groups));
        group->count = 1;
        group->Entries()[0] = {0, int32_t(record), Map().GetDSOffset(record)};
        Element(0)->displayFlags = kFPDCOHasCharts;
        operateValues = {&number, &text};
        for (ChartHistory* history : {&Chart().history, &Chart().update}) {
            history->buffer = DSNewHClr(20);
            *reinterpret_cast<int32_t*>(*history->buffer) = 4;
        }
        Chart().eltSize = 4;
        Chart().dims = 1;
        Chart().dataOffset = 4;
    }
    ~Charted() override
    {
        Dispose();
        DSDisposeHandle(text);
    }

    int32_t ChartOffset() { return FindChartGroup(Header(), 0)->Entries()[0].offset; }
    StripChart& Chart() { return *ChartAt(Header(), ChartOffset()); }
    void Write(std::vector<int32_t> points) { WriteChartHistory(4, 4, points.data(), int32_t(points.size()), &Chart().history, {}); }

    int32_t number = 7;
    LStrHandle text = nullptr;
};
