#include "server/members/MemberTypes.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <iterator>

using Type = const TDR& (*)();

// -- Properties: first those of applications, then those of units.

struct PropertyType {
    uint32_t id;
    Type type;
};

static constexpr PropertyType kPropertyTypes[] = {
    {0, GetStringTD}, {1, GetStringTD}, {2, GetStringTD}, {3, GetAppKindTD}, {4, GetAppTargOSTD}, {5, GetAppTargCPUTD},
    {6, GetStringTD}, {7, GetStringTD}, {8, GetStr1DTD}, {25, GetPathTD}, {26, GetStr1DTD}, {27, GetStr1DTD}, {28, GetStr1DTD},
    {30, GetStr1DTD}, {32, GetBoolTD}, {34, GetMonitors1DTD}, {39, GetBoolTD}, {40, GetPathTD}, {46, GetBoolTD},
    {47, GetPathTD}, {48, GetuW}, {49, GetuL}, {50, GetBoolTD}, {51, GetPathTD}, {52, GetStr1DTD}, {53, GetStr1DTD},
    {55, GetuL}, {56, GetPathTD}, {57, GetPathTD}, {58, GetStringTD}, {59, GetStringTD}, {60, GetStringTD}, {61, GetStringTD},
    {63, GetBoolTD}, {65, GetFPConnStatusTD}, {66, GetFPConnStatusTD}, {67, GetBoolTD}, {69, GetBoolTD}, {77, GetBoolTD},
    {78, GetPathTD}, {79, GetStr1DTD}, {82, GetBoolTD}, {83, GetBoolTD}, {84, GetStringTD}, {87, GetPathTD}, {88, GetPath1DTD},
    {89, GetBoolTD}, {90, GetBoolTD}, {93, GetuL}, {94, GetBoolTD}, {95, GetuL}, {96, GetBoolTD}, {98, GetBoolTD},
    {99, GetStringTD}, {103, GetBoolTD}, {104, GetAppRef1DTD}, {106, GetBoolTD}, {107, GetBoolTD}, {122, GetStringTD},
    {125, GetBoolTD}, {131, GetJQJQTargetObjRefTD}, {139, GetStringTD}, {140, GetuL}, {141, GetStringTD}, {143, GetStringTD},
    {144, GetJQObjAppRefTD}, {145, GetStr1DTD}, {148, GetStringTD}, {150, GetiL}, {151, GetBoolTD}, {152, GetBoolTD},
    {153, GetStr1DTD}, {162, GetBoolTD}, {170, GetBoolTD}, {175, GetBoolTD}, {176, GetBoolTD}, {179, GetBoolTD},
    {180, GetBoolTD}, {181, GetPathTD}, {182, GetPathTD}, {183, GetBoolTD}, {184, GetBoolTD}, {186, GetBoolTD},
    {189, GetBoolTD}, {193, GetBoolTD}, {194, GetBoolTD}, {205, GetStr1DTD}, {206, GetuL}, {208, GetuL}, {209, GetuL},
    {210, GetuL}, {211, GetLong1DTD}, {212, GetLong1DTD}, {213, GetuL}, {215, GetStringTD}, {217, GetBoolTD}, {219, GetiL},
    {220, GetBoolTD}, {222, GetStringTD}, {223, GetuL}, {230, GetBoolTD}, {234, GetBoolTD}, {235, GetBoolTD}, {244, GetBoolTD},
    {245, GetPathTD},

    {500, GetStringTD}, {501, GetPathTD}, {504, GetuL}, {518, GetBoolTD}, {521, GetBoolTD}, {522, GetBoolTD}, {523, GetBoolTD},
    {524, GetBoolTD}, {525, GetBoolTD}, {526, GetKQPriorityEnumTD}, {534, GetBoolTD}, {537, GetuL}, {540, GetuL}, {541, GetuL},
    {544, GetStr1DTD}, {545, GetStr1DTD}, {546, GetuL}, {547, GetuL}, {549, GetPathTD}, {550, GetBoolTD}, {551, GetBoolTD},
    {554, GetKQObjRefTD}, {555, GetBoolTD}, {557, GetKQExecStateTD}, {559, GetKQEClassEnumTD}, {561, GetBoolTD}, {562, GetKQTypeTD},
    {565, GetConPaneDataTD}, {569, GetInt1DTD}, {576, GetStringTD}, {577, GetBoolTD}, {582, GetBoolTD}, {597, GetBoolTD},
    {598, GetuL}, {599, GetuL}, {600, GetBoolTD}, {611, GetBoolTD}, {612, GetBoolTD}, {613, GetBoolTD}, {614, GetuL},
    {617, GetStringTD}, {618, GetBoolTD}, {619, GetBoolTD}, {620, GetBoolTD}, {621, GetBoolTD}, {623, GetJQObjAppRefTD},
    {637, GetJqVariantTD}, {639, GetuL}, {640, GetPath1DTD}, {641, GetPath1DTD}, {642, GetuL}, {643, GetBoolTD}, {644, GetBoolTD},
    {645, GetStringTD}, {646, GetBoolTD}, {648, GetReentrancyTypeTD}, {651, GetuB}, {652, GetuB}, {653, GetuB}, {654, GetuB},
    {655, GetuB}, {657, GetuB}, {658, GetuB}, {660, GetuB}, {664, GetuQ}, {667, GetuB}, {677, GetuL},
    {678, GetGeneratedCodeProfileKQServerSettingsTD}, {679, GetGeneratedCodeProfileKQServerResultTD}, {680, GetBoolTD},
    {681, GetBoolTD},

    {0x06A53401, GetSimNodeNewPrivDataTD},
};
static_assert(std::ranges::is_sorted(kPropertyTypes, {}, &PropertyType::id));

const TDR& PropertyTD(uint32_t property)
{
    const auto found = std::ranges::lower_bound(kPropertyTypes, property, {}, &PropertyType::id);
    return found != std::end(kPropertyTypes) && found->id == property ? found->type() : GNullTD();
}

// -- Methods: what each gives, then its parameters. Null: nothing.

struct MethodTypes {
    uint32_t id;
    Type types[14];
};

static constexpr MethodTypes kMethodTypes[] = {
    {1003, {nullptr, GetBoolTD, GetBoolTD}},  // of units
    {1009, {nullptr, GetStringTD, GetInt1DTD, GetStringTD}},
    {1010, {GetStringTD, GetStringTD, GetInt1DTD}},
    {1020, {GetFlatParamArrayTD, GetBoolTD}},
    {1033, {GetuL, GetStringTD}},
    {1034, {GetuL, GetStringTD, GetJqVariantTD}},
    {1035, {GetuL, GetStringTD, GetBoolTD}},
    {1036, {GetuL}},
    {1037, {GetBoolTD, GetStringTD, GetJqVariantTD, GetBoolTD, GetuL}},
    {1038, {GetBoolTD, GetStringTD, GetBoolTD, GetJqVariantTD}},
    {1039, {GetBoolTD, GetStringTD, GetJqVariantTD}},
    {1050, {nullptr, GetStringTD, GetuL, GetuL, GetuL, GetJQObjAppRefTD}},
    {1051, {nullptr, GetStringTD, GetJqVariantTD}},
    {1052, {GetJqVariantTD, GetStringTD}},
    {1053, {GetJqGetAllCtrlValsVariant1DTD, GetBoolTD}},
    {1057, {nullptr, GetImageDataTD, GetImageDataTD, GetImageDataTD}},
    {1107, {GetBoolTD, GetStr1DTD}},
    {1127, {nullptr, GetBoolTD, GetBoolTD}},
    {1130, {GetJqVariantTD, GetStringTD}},
    {1132, {GetKQObjRefTD, GetStringTD}},
    {1136, {GetJqVariantTD, GetStringTD}},
    {1146, {nullptr, GetStr1DTD, GetPath1DTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD, GetBoolTD,
            GetBoolTD, GetBoolTD}},
    {1148, {nullptr, GetKQObjRefTD}},
    {1150, {GetKQObjRefTD}},
    {1151, {GetKQObjRefTD}},

    {2022, {GetJqVariantTD, GetStringTD, GetJqVariantTD}},  // of applications
    {2028, {GetuL, GetInt1DTD, GetInt1DTD, GetuW}},
    {2038, {nullptr, GetKQObjRefTD, GetStringTD, GetPathTD, GetuL}},
    {2040, {nullptr, GetiL, GetiL, GetiL, GetiL}},
    {2041, {GetStringTD, GetPathTD, GetuL}},
    {2044, {nullptr, GetPathTD, GetPathTD}},
    {2046, {GetBoolTD, GetJQGenericObjRefTD, GetJQGenericObjRefTD}},
    {2053, {GetStringTD, GetPathTD, GetStringTD}},
    {2054, {GetStringTD, GetPathTD, GetStringTD}},
    {2056, {nullptr, GetPathTD, GetBoolTD}},
    {2066, {GetJQObjAppRefTD, GetStringTD}},
    {2069, {GetJQObjAppRefTD, GetStringTD, GetuL, GetuL, GetBoolTD}},
    {2078, {GetJQObjAppRefTD}},
    {2079, {GetuL}},
    {2083, {nullptr, GetStringTD, GetStringTD}},
    {2091, {GetStr1DTD, GetStringTD, nullptr, GetStringTD}},
    {2092, {GetStr1DTD, GetStringTD, GetStringTD, nullptr, GetStringTD}},
    {2106, {GetuL, GetStringTD}},
    {2107, {GetuL, GetPathTD, GetuL}},
    {2108, {nullptr, GetStringTD, GetStringTD, GetuL}},
    {2109, {nullptr, GetStringTD, GetStringTD}},
    {2110, {nullptr, GetStringTD, GetStringTD, GetuL}},
    {2111, {nullptr, GetStringTD, GetJqVariantTD}},
    {2112, {GetBoolTD, GetStringTD, GetJqVariantTD}},
    {2113, {nullptr, GetStringTD}},
    {2120, {GetuL}},
    {2127, {GetuL, GetJqVariantTD, GetJqVariantTD, GetuL}},
    {2138, {nullptr, GetPathTD, GetBoolTD}},
    {2139, {GetBoolTD, GetStringTD, GetJqVariantTD}},
    {2140, {GetBoolTD, GetStringTD, GetJqVariantTD, GetuL}},
    {2141, {GetuL}},
    {2142, {GetBoolTD, GetStringTD, GetuL}},
    {2143, {GetuL, GetPathTD, GetuL}},
    {2147, {GetuL}},
    {2148, {GetuL}},
    {2156, {GetStringTD, GetuL}},
    {2158, {GetStringTD, GetPathTD, GetuL}},
    {2180, {GetBoolTD, GetPathTD, GetStringTD, GetJqVariantTD}},
    {2183, {GetStringTD, GetPathTD, GetBoolTD}},
    {2184, {GetStringTD, GetPathTD, GetBoolTD}},
    {2187, {GetuL, GetJqVariantTD}},
    {2198, {GetBoolTD, GetPathTD, GetStr1DTD}},
    {2305, {GetKQObjRefTD, GetPathTD}},
    {2317, {GetKQObjRefTD, GetPathTD, GetuL}},
    {2327, {nullptr, GetPathTD}},
    {2330, {GetJqVariantTD, GetPathTD, GetJqVariantTD}},
    {2358, {GetJqVariantTD, GetJqVariantTD, GetJqVariantTD}},
    {2375, {GetStringTD, GetPathTD, GetuL}},
    {2384, {nullptr, GetPathTD, GetPathTD, GetStringTD}},
    {2388, {GetStringTD, GetPathTD, GetuL}},
    {2392, {nullptr, GetBoolTD, GetStringTD, GetJqVariantTD, GetJqVariantTD}},
    {2396, {nullptr, GetPathTD, GetStr1DTD, GetPath1DTD}},
};
static_assert(std::ranges::is_sorted(kMethodTypes, {}, &MethodTypes::id));

static const MethodTypes* FindMethodTypes(uint32_t method)
{
    const auto found = std::ranges::lower_bound(kMethodTypes, method, {}, &MethodTypes::id);
    return found == std::end(kMethodTypes) || found->id != method ? nullptr : found;
}

int32_t MethodParameterCount(uint32_t method)
{
    const MethodTypes* const found = FindMethodTypes(method);
    if (!found)
        return 0;
    auto count = int32_t(std::size(found->types));
    while (count > 1 && !found->types[count - 1])
        count--;
    return count;
}

const TDR& MethodParameterTD(uint32_t method, int32_t parameter)
{
    const MethodTypes* const found = FindMethodTypes(method);
    if (!found || parameter < 0 || size_t(parameter) >= std::size(found->types))
        return GNullTD();
    const Type type = found->types[parameter];
    return type ? type() : GNullTD();
}
