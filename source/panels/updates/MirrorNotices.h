// Tells all who show a unit's panel of new values. Development hosts and debuggers follow the unit's changes as methods; while panel
// clients show it, too, everybody gets messages. Never both: chart points would arrive twice.
#pragma once
#include "components/Forward.h"

namespace fq::jq::remoteobject {
class RChannel;
}

void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded);  // the code has written it. Flag: its run has ended
void TellOfOperateValue(Gexon* unit, int32_t element);             // a program or a client has set it; other clients know that already
void TellHostOfOperateValue(Gexon* unit, int32_t element, fq::jq::remoteobject::RChannel* host);  // again, and nobody else
