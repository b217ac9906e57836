// The steps that make a unit from its file, in the order in which LoadInstrument calls them. Each step uses the results
// of the earlier ones. Main thread.
#pragma once
#include "linker/graph/LoadState.h"
#include "loading/LoadError.h"
#include "types/core/DSTM.h"
#include "units/Gexon.h"
#include "units/LoadInstrumentSource.h"

// -- The unit itself (LoadHeader.cpp)

// Makes the unit from the file's header, and stores the file's version. *unit is set even if a later part of the step
// fails.
[[nodiscard]] LoadError CreateKQFromHeader(LoadInstrumentSource* source, int32_t resId, Gexon** unit, const LinkIdentity& identity,
                                           LoadStateFlags flags, uint32_t* version);
// Applies the load's options to the unit. Options that are for this unit only are cleared in *flagsInOut, so that they
// don't apply to the units loaded with it.
[[nodiscard]] LoadError InitKQFromLoadOptions(Gexon* unit, LoadStateFlags* flagsInOut, const LinkIdentity& identity, LoadInstrumentSource* source);
void FixUpKQFlags(Gexon* unit, LoadStateFlags flags);
[[nodiscard]] LoadError FinishKQLoad(Gexon* unit, LoadInstrumentSource* source);

// -- Its data and its code (LoadData.cpp)

// `types` is the list that the file's type numbers refer to; null stands for the unit's own. *headerRepairedInOut is
// set if the code was compiled for another data-space header, and must not be read. *misfit says what is wrong with the
// data, if more is known than the error tells.
[[nodiscard]] LoadError LoadKQDataSpace(Gexon* unit, LoadInstrumentSource* source, int32_t resId, OrNull<TMTypeList*> types,
                                        Bool32* headerRepairedInOut, std::string* misfit);
[[nodiscard]] LoadError LoadCodeBlock(Gexon* unit, LoadInstrumentSource* source, int32_t resId, LoadStateFlags flags, bool skipReading);
bool KQLoadStateIs(const Gexon* unit, QuadChar platform);  // whether the unit has code for that platform

// -- What it refers to (LoadRefs.cpp)

[[nodiscard]] MgErr LoadKQRefs(Gexon* unit, LoadState* load);

// Reports on the debug stream and in the log what couldn't be loaded, and why.
void ReportLoadFailure(const LinkIdentity& identity, LoadError error, const std::string& why);
