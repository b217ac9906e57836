#include "types/catalogue/UnitTDs.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

const TDR& GetDCOOpDataFlagsDiagTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return (TDWCluster("udf") << TDWUInt32("flg") << TDWPtr("oRt") << TDWUInt32("eof")).CheckIn(); });
}
