// A reference whose client calls from another engine, or from outside of compiled code, is reserved with a unit of its own
// that calls the target: its proxy caller. The front-panel protocols make them.
#pragma once
#include "server/KQRef.h"

class IKQProxyCallers {
public:
    constexpr virtual ~IKQProxyCallers() = default;

    // Makes one for the reference, whose data space it chooses. kNotSupportedErr: nobody makes them.
    [[nodiscard]] virtual MgErr Attach(KQRef*) { return kNotSupportedErr; }
    // Ends it, and the call that it has in progress.
    virtual void Detach(KQRef*) {}
};
inline IKQProxyCallers& ProxyCallers() { return Component<IKQProxyCallers>::Get(); }
