/*
 * Builds the descriptors of execution trace data directly from writable clusters and arrays, which
 * are checked in once complete. The trace, legend and call chain clusters are the base;
 * GetdttMasterClusterTD combines arrays of them, and GetDTTMasterClusterArrayTD wraps that in an
 * array with a typedef. Events refer to the other tables by number: "dataSpaceID" recurs in the
 * legend beside a name and path, and "callChainID" corresponds to "chainID" in the call chain
 * table. Each accessor builds through its own static holder, requesting inner descriptors as it
 * goes.
 */
#include "types/catalogue/TraceTypes.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"

// Takes a descriptor that is still writable, since the typedef has to be set before the check-in.
static TDR WithTypedef(TDW td, const char* name)
{
    td.SetTypedef(TDRTypedef(QualifiedName(name), 0));
    return td.CheckIn();
}

const TDR& GetdttCallChainClusterTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        // The inner cluster is completed first and then appended as one element. In a single chain
        // without parentheses, << would add its members to the outer cluster, which would then
        // have three numbers instead of a number and a cluster.
        const TDW unit = TDWCluster("kq") << TDWUInt32("dataSpaceID") << TDWUInt32("callerChainID");
        return (TDWCluster("callChainMap") << TDWUInt32("chainID") << unit).CheckIn();
    });
}

const TDR& GetdttLegendClusterTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        const TDW unit = TDWCluster("kq") << TDWString("name") << TDWPath("path");
        return (TDWCluster("dataSpaceMap") << TDWUInt32("dataSpaceID") << unit).CheckIn();
    });
}

const TDR& GetdttTraceClusterTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        // These seven numbers form a nested cluster, so the event gains one element rather than
        // seven and "other" stays its last member.
        const TDW other = TDWCluster("other") << TDWUInt32("a") << TDWUInt32("b") << TDWUInt32("c") << TDWUInt32("d") << TDWUInt32("e")
                                              << TDWUInt32("f") << TDWUInt32("g");
        return (TDWCluster("traceEvent") << TDWTimestamp("timestamp") << TDWUInt16("eventType") << TDWUInt16("eventSubType")
                                         << TDWUInt32("callChainID") << TDWUInt32("dataSpaceID") << TDWUInt16("threadID") << TDWUInt16("cpuID")
                                         << TDWString("userString") << other)
            .CheckIn();
    });
}

const TDR& GetdttMasterClusterTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        // The 1 is the number of dimensions, not a length; each array can hold any number of
        // entries.
        return (TDWCluster("trace data") << TDWString("AppInstanceName") << TDWArray(1, GetdttTraceClusterTD(), "Event Data")
                                         << TDWArray(1, GetdttLegendClusterTD(), "dsLegend")
                                         << TDWArray(1, GetdttCallChainClusterTD(), "callChainTable") << TDWBoolean("Overflowed?"))
            .CheckIn();
    });
}

const TDR& GetDTTCallChainArrayTD()
{
    static constinit StaticTDHolder typeContainer;
    // No label or typedef is added, so the array can be made in its checked-in form at once.
    return StaticTD(typeContainer, [] { return TDRArray(1, GetdttCallChainClusterTD()); });
}

const TDR& GetDTTDSLegendArrayTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRArray(1, GetdttLegendClusterTD()); });
}

const TDR& GetDTTTraceArrayTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRArray(1, GetdttTraceClusterTD()); });
}

const TDR& GetDTTMasterClusterArrayTD()
{
    static constinit StaticTDHolder typeContainer;
    // The writable array type is used here because WithTypedef still has to change it.
    return StaticTD(typeContainer, [] { return WithTypedef(TDWArray(1, GetdttMasterClusterTD()), "JQDTTMasterClusterArray.ctl"); });
}

const TDR& GetDTTEventGroupsClusterTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        TDWCluster options("options");
        // The order of this list is the order of the cluster's members: "event structure" is
        // element 0 and "memory" element 8. The threshold is appended after the loop as element 9,
        // so a group added to the list moves it.
        for (const char* group : {"event structure", "show timeout events", "queues and notifiers", "user string", "kq execution (high level)",
                                  "kq execution (low level)", "reference leaks", "unhandled error I/O", "memory"})
            options << TDWBoolean(group);
        options << TDWInt32("memory threshold");
        return WithTypedef(options, "JQDTTEventTracingOptions.ctl");
    });
}
