// The types of class data that isn't there, and what other types may hold.
#pragma once
#include "config/KQFlags.h"
#include "types/kinds/containers/TDCluster.h"
#include <memory>

class Gexon;
class JqVariant;

constexpr KQFlags4 kKQDataInTags{0x40000};  // of a class's control: its type and values come from its tags

TDRCluster MakeFlatDataOneLvlTDR();  // one string: the data as they were stored

std::unique_ptr<JqVariant> GetControlTag(const Gexon* control, const char* name);  // null: it has none

extern bool gUltimateBaseAlreadyInitialized;
