/*
 * Defines the refnum tables: one for objects, another for engines.
 */
#include "variables/objects/OpenRefnums.h"
#include "variables/objects/IObject.h"

namespace fq::variable::dynamic {

OpenRefnums<IObject> gRefnumMap;
OpenRefnums<IEngine> gEngineRefnumMap;

}  // namespace fq::variable::dynamic
