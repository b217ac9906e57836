// The way to a program unit: in memory, or out of its file. Main thread; loads nest.
#pragma once
#include "linker/graph/KindNames.h"
#include "linker/graph/LoadState.h"

class LoadInstrumentSource;
// Where a source lies: null, or one that is open already.
using SourcePlace = LoadInstrumentSource**;

class LinkObj;
class LinkRef;
class LoadInstrumentSource;

// Finds the unit, or loads it with these flags. Every output but the first may be null; alreadyThere: it was in memory,
// or lay elsewhere than the identity says. The source is as for CoreInstLoad. 0: there is no unit, and *err says why.
int32_t GetInstHandle(const LinkIdentity& identity, Gexon** unit, LoadStateFlags flags, OrNull<Bool32*> alreadyThere, OrNull<MgErr*> err,
                      OrNull<SourcePlace> sourceInOut = nullptr);

// Loads one unit in a load that is under way. A source that the caller passes is closed, and *source null, unless the
// load's flags have kDoNotCloseKQRF; without one the file is looked for. kNotFoundErr: there is no such file. kCancelledErr.
// kCorruptErr: it failed in this load before. Else the error of LoadInstrument.
[[nodiscard]] MgErr CoreInstLoad(LinkIdentity identity, LoadState* load, Gexon** unit, OrNull<SourcePlace> source = nullptr);

// The same for a reference, by the kind of what it refers to. Null without an error: units of that kind have no file, or
// this one is being loaded already.
LinkObj* KQLinkObj__Load(MgErr* err, const LinkIdentity& identity, KindCode refeeType, LoadState* load);

// What the development host shows to a person who opened something. The texts are in the engine's resource file.
enum OpeningText : int32_t { kNothingOpened = 10, kNothingToOpen = 11, kTemplateInMemory = 13 };
void AlertAboutOpening(OpeningText text);
