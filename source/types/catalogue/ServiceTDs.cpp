// Data that services of the running engine return: the profiler, counters, clocks, connections.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"

// Describes the results of profiling, counters, clocks and connection queries as recipes without a
// typedef. Several clusters have unlabelled members, as in GetMemDumpCountersTD, so a reader can
// tell those apart only by position. In the profile table entry, "padding" brings the numbers to 3
// * 8 + 2 * 4 = 32 bytes, a multiple of 8. The profiler's modes count from 0, from "RDTSC" as 0 to
// the bus lock clocks as 13, so a new mode belongs at the end. The domain "ID" uses sixteen U8
// members because a cluster fixes the count, whereas Array has a variable size.
CATALOGUE_TD(GetGeneratedCodeProfileResultTableEntryTD, Cluster(nullptr, U64("begin"), U64("accum"), U64("count"), U32("index"),
             U32("padding")))
CATALOGUE_TD(GetGeneratedCodeProfileKQServerResultTD, Array(nullptr, Cluster(nullptr, U64("count"), U64("accum"), U32("id"),
             U32("parentId"), U32("uid"), U32("clumpId"), Str("name"))))
CATALOGUE_TD(GetGeneratedCodeProfileKQServerSettingsTD, Cluster("generated code profile settings",
             Enum(U32("mode"), "RDTSC", "HRTime Raw", "HRTime (nS)", "HiResClock Raw", "HiResClock (nS)",
                  "CPU Branch Mispredictions (BR_INST_RETIRED.MISPRED_NOT_TAKEN|BR_INST_RETIRED.MISPRED_TAKEN)",
                  "CPU L1 Instruction Fetches (L1I_READS)", "CPU L1 Instruction Fetch Misses (L1I_MISSES)",
                  "CPU L1 Data Line Reads (L1D_REPL)", "CPU L1 Data Line Modified Reads (L1D_M_REPL)",
                  "CPU L1 Data Line Modified Evictions (L1D_M_EVICT)", "CPU L2 Cache Reads (L2_LD)", "CPU L2 Cache Stores (L2_ST)",
                  "CPU Bus Lock Clock Cycles (BUS_LOCK_CLOCKS)"),
             Bool("profile kq"), Bool("profile clump"), Bool("profile diagram"), Bool("profile structure"), Bool("profile node")))
CATALOGUE_TD(GetMemDumpCountersTD, Cluster(nullptr, I32(), I32(), I32(), I32()))
CATALOGUE_TD(GetRunTestsOutputTD, Cluster(nullptr, Str(), I32(), I32()))
CATALOGUE_TD(GetUnitEntryGTypeDataTD, Cluster(nullptr, I16("UnitType"), I16("UnitExp")))
CATALOGUE_TD(GetTimeStampClusterTD, Cluster(nullptr, U32(" "), U16(" ")))
CATALOGUE_TD(GetTimeStampTD, Cluster(nullptr, U32(" "), U16(" ")))  // for streaming files; the engine's own time type is GetATime128TD
CATALOGUE_TD(GetECArrayTD, Array(nullptr, Cluster(nullptr, I32(), Str())))  // error codes and their texts
CATALOGUE_TD(GetRKQClockMappingTD, Array(nullptr, Cluster(nullptr, Str(), Str(), Array(nullptr, Str()))))
CATALOGUE_TD(GetJQFQSecDomainsTD, Array(nullptr, Cluster("Domain", Str("Machine"), Str("Name"),
             Cluster("ID", U8("b0"), U8("b1"), U8("b2"), U8("b3"), U8("b4"), U8("b5"), U8("b6"), U8("b7"), U8("b8"), U8("b9"), U8("b10"),
                     U8("b11"), U8("b12"), U8("b13"), U8("b14"), U8("b15")))))
CATALOGUE_TD(GetAXServerInfoTD, Cluster("AX Server Info", U16("Major Version"), U16("Minor Version"), Str("ProgID Prefix"),
             Array("Obj CLSIDs", Str()), Array("Enum CLSIDs", Str())))
CATALOGUE_TD(GetIrdaDevListTD, Array(nullptr, Cluster(nullptr, U32("Device ID"), Str("Device Name"))))
CATALOGUE_TD(GetFeedlinkStatusEnumTD, Cluster(nullptr, Enum(U32("Feedlink Status"), "Invalid", "Unconnected", "ConnectionActive",
             "ConnectionIdle", "ConnectionError", "Connecting"), I32("Connection Error Code")))
CATALOGUE_TD(GetJqGetAllCtrlValsVariant1DTD, Array(nullptr, Cluster(nullptr, Str("Name"), Variant("Variant Data"))))
