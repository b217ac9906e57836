#include "types/kinds/numbers/NumericArrayTDs.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

template <const TDR& (*kGetElement)()> static const TDR& ArrayOf()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        const TDR& element = kGetElement();
        return element ? TDRArray(1, element) : TDRArray();  // not valid yet if memory was short for the element
    });
}

const TDR& GetIbyt1DTD() { return ArrayOf<GetiB>(); }
const TDR& GetInt1DTD() { return ArrayOf<GetiW>(); }
const TDR& GetLong1DTD() { return ArrayOf<GetiL>(); }
const TDR& GetQuad1DTD() { return ArrayOf<GetiQ>(); }
const TDR& GetUbyt1DTD() { return ArrayOf<GetuB>(); }
const TDR& GetUWord1DTD() { return ArrayOf<GetuW>(); }
const TDR& GetULong1DTD() { return ArrayOf<GetuL>(); }
const TDR& GetUQuad1DTD() { return ArrayOf<GetuQ>(); }
const TDR& GetSingle1DTD() { return ArrayOf<GetfS>(); }
const TDR& GetDbl1DTD() { return ArrayOf<GetfD>(); }
