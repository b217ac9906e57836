// Notifies all viewers of a unit's panel of new values. Panel clients get messages. Normally development hosts and debuggers receive the
// unit's changes as method calls. While panel clients show the unit, too, they also get messages, unless the setting
// RemotePanelRemoteKQObjReady is on. No viewer gets both, because points of charts would arrive twice.
#pragma once
#include "components/Forward.h"

namespace fq::jq::remoteobject {
class RChannel;
}

void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded);  // written by the unit's code. hasEnded: its run has ended
void TellOfOperateValue(Gexon* unit, int32_t element);             // set by a program or a client; the other clients have already been told
void TellHostOfOperateValue(Gexon* unit, int32_t element, fq::jq::remoteobject::RChannel* host);  // tells only this host, once more
