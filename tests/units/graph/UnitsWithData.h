// Units with a data space that has room for the addresses that the linker stores.
#pragma once
#include "exec/dataspace/DataSpace.h"
#include "types/kinds/containers/TDBlock.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/LinkedUnits.h"
#include "units/KQDataSpace.h"

class UnitsWithData : public LinkedUnits {
protected:
    static constexpr int32_t kFirst = sizeof(DSHeader), kEnd = kFirst + 64;

    DSLinkObj* UnitWithData(const std::string& name, const TDR& room = TDRAlignedBlock(kEnd - kFirst, 4))
    {
        Gexon* const unit = CreateKQOfKind(kStandardKQ, Ident(name), nullptr);
        unit->m_dstm = new DSTM;
        for (const TDR& type : {TDR(TDRAlignedBlock(kFirst, 4)), room})
            EXPECT_EQ(unit->m_dstm->AddEntry(TypeMapEntry(type, 0)), kNoErr);
        MgErr err = kNoErr;
        unit->m_execution.dataBlock = DataSpaceCreate(&err, unit, 4, 0, unit->m_dstm);
        InitDataSpace(unit->m_execution.dataBlock, kInitNewDataSpace);
        DSLinkObj* const object = FindOrCreateDSLinkObj(&err, unit->m_execution.dataBlock, unit->m_identity);
        EXPECT_TRUE(CreateKQLinkObj(&err, nullptr, unit, kKQLinkObjType, unit->m_identity, false));
        return object;
    }
    static Gexon* UnitOf(const DSLinkObj* object) { return object->GetDS()->Header()->unit; }
    template <class T> static T& At(const DSLinkObj* object, int32_t offset) { return *DSDatum<T>(object->GetDS()->Header(), offset); }

    DebugLines m_lines;
};
