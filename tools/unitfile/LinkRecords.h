// Writes what a unit's file says about the objects that the unit refers to, except for the units that it
// calls.
//
// A line "link KIND TARGET" in a description adds one of the following records, although the code doesn't use
// it. These records come before all others, so that tests notice a record of the wrong length:
//
//   KQAV sum            a call of sum.unit that adapts to the unit. KQPV: a call of one of several units. KQPR: a call that also
//                       returns how the unit ran
//   KQIV sum            a call of an instance of a generic unit. KQGV Sort: the generic unit, which no controller has
//   KQFl table.txt      a file in the unit's folder. KQFN: a file that may be missing
//   KQXF HOXF HQFP      files that panels and diagrams refer to
//   V2LD Tank.jqlib     a value in that library. V2CC DEBUG: a symbol of the project
//   KQQN scale          a script in a file of that name, which the code doesn't need
//   KQZQ KQHQ XVPR EiVr AXVT IVGV    objects that exist only on development hosts
#pragma once
#include "unitfile/Layout.h"
#include "unitfile/LinkBlock.h"

bool LeadsToUnit(const std::string& kind);    // the target is the name of a unit's description
bool IsOfDataSpace(const std::string& kind);  // the linker writes into the unit's data space
TDR TypeWithRun(const TDR& pane);             // type of what the caller of a KQPR unit remembers about the run

// Both throw an MgErr.
void WriteLinksOfUnit(LinkBlock& block, const UnitDescription& unit);
void WriteLinksOfDataSpace(LinkBlock& block, const UnitDescription& unit, const UnitLayout& layout);
