// The types of class data that isn't there, and what other types may hold.
#pragma once
#include "config/KQFlags.h"
#include "types/kinds/containers/TDCluster.h"
#include <memory>

class Gexon;
class JqVariant;

TDRCluster MakeFlatDataOneLvlTDR();  // one string: the data as they were stored

std::unique_ptr<JqVariant> GetControlTag(const Gexon* control, const char* name);  // null: it has none

extern bool gUltimateBaseAlreadyInitialized;
