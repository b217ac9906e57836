// The steps that make a unit from what its file holds, in the order in which LoadInstrument takes them. Each works on
// what those before it filled. Main thread.
#pragma once
#include "linker/graph/LoadState.h"
#include "loading/LoadError.h"
#include "types/core/DSTM.h"
#include "units/Gexon.h"
#include "units/LoadInstrumentSource.h"

// -- The unit itself (LoadHeader.cpp)

// The unit stays in *unit also when a later part of the step fails. *version is the file's.
[[nodiscard]] LoadError CreateKQFromHeader(LoadInstrumentSource* source, int32_t resId, Gexon** unit, const LinkIdentity& identity,
                                           LoadStateFlags flags, uint32_t* version);
// Some options are for this unit only, and are cleared for those that come along.
[[nodiscard]] LoadError InitKQFromLoadOptions(Gexon* unit, LoadStateFlags* flagsInOut, const LinkIdentity& identity, LoadInstrumentSource* source);
void FixUpKQFlags(Gexon* unit, LoadStateFlags flags);
[[nodiscard]] LoadError FinishKQLoad(Gexon* unit, LoadInstrumentSource* source);

// -- Its data and its code (LoadData.cpp)

// The types are those that the file's places refer to; null: the unit's own. headerRepaired: the code was compiled for
// another header, and must not be read. misfit: what is wrong with the data, where more can be said than by the error.
[[nodiscard]] LoadError LoadKQDataSpace(Gexon* unit, LoadInstrumentSource* source, int32_t resId, OrNull<TMTypeList*> types,
                                        Bool32* headerRepairedInOut, std::string* misfit);
[[nodiscard]] LoadError LoadCodeBlock(Gexon* unit, LoadInstrumentSource* source, int32_t resId, LoadStateFlags flags, bool skipReading);
bool KQLoadStateIs(const Gexon* unit, PlatformCode platform);  // its code is there, and for that platform

// -- What it refers to (LoadRefs.cpp)

[[nodiscard]] MgErr LoadKQRefs(Gexon* unit, LoadState* load);

// Says on the debug stream, and to the log, what could not be loaded and why.
void ReportLoadFailure(const LinkIdentity& identity, LoadError error, const std::string& why);
