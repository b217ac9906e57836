// The type of stored data whose class isn't loaded, and the tags of the controls that describe classes.
#pragma once
#include "config/KQFlags.h"
#include "types/kinds/containers/TDCluster.h"
#include <memory>

class Gexon;
class JqVariant;

TDRCluster MakeFlatDataOneLvlTDR();  // one string: the data in their stored form

std::unique_ptr<JqVariant> GetControlTag(const Gexon* control, const char* name);  // null if the control has no such tag

extern bool gUltimateBaseAlreadyInitialized;
