// Returns program units from memory, or loads them from their files. Main thread; loads may be nested.
#pragma once
#include "linker/graph/KindNames.h"
#include "linker/graph/LoadState.h"

class LinkObj;
class LinkRef;
class LoadInstrumentSource;

// Finds the unit in memory, or loads it with these flags. *alreadyThere is set if the unit was in memory, or was found
// at another place than the identity says. CoreInstLoad explains sourceInOut. Returns 0 if there is no unit, with the
// reason in *err.
int32_t GetInstHandle(const LinkIdentity& identity, Gexon** unit, LoadStateFlags flags, OrNull<Bool32*> alreadyThere, OrNull<MgErr*> err,
                      OrNull<LoadInstrumentSource**> sourceInOut = nullptr);

// Loads one unit as part of a load in progress, from the caller's source or, without one, from the unit's file. Closes
// the source and sets *source to null, unless the load has the flag kDoNotCloseKQRF. Returns kNotFoundErr if there is
// no such file, kCancelledErr, kCorruptErr if the file has failed in this load before, or else the error of
// LoadInstrument.
[[nodiscard]] MgErr CoreInstLoad(LinkIdentity identity, LoadState* load, Gexon** unit, OrNull<LoadInstrumentSource**> source = nullptr);

// Loads the target of a reference; refeeType is the kind of the target. Returns null without an error if units of that
// kind have no file, or if the unit is being loaded already.
LinkObj* KQLinkObj__Load(MgErr* err, const LinkIdentity& identity, KindCode refeeType, LoadState* load);

// Messages that the development host shows when a person has opened something. The texts are in the engine's resource
// file.
enum OpeningText : int32_t { kNothingOpened = 10, kNothingToOpen = 11, kTemplateInMemory = 13 };
void AlertAboutOpening(OpeningText text);
