// What a unit's file says about what it refers to beside the units that it calls.
//
// Records that a line "link KIND TARGET" adds, though the code uses none of them. They stand before all others, so a wrong length shows:
//
//   KQAV sum            a call of sum.unit that fits itself to it. KQPV: of one of several units
//   KQIV sum            a call of an instance of a generic unit; KQGV Sort: the generic one, which no controller has
//   KQFl table.txt      a file beside the unit; KQFN: one that may lack
//   KQXF HOXF HQFP      files that panels and diagrams know
//   V2LD Tank.jqlib     a value in that library; V2CC DEBUG: a symbol of the project
//   KQQN scale          a script, in a file of that name, that the code doesn't need
//   KQZQ KQHQ XVPR EiVr AXVT IVGV    what only development hosts have
#pragma once
#include "unitfile/Layout.h"
#include "unitfile/LinkBlock.h"

bool LeadsToUnit(const std::string& kind);  // whose description the target names

// Both throw an MgErr.
void WriteLinksOfUnit(LinkBlock& block, const UnitDescription& unit);
void WriteLinksOfDataSpace(LinkBlock& block, const UnitDescription& unit, const UnitLayout& layout);
