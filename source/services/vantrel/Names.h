// The names of groups and channels, and the paths that the module makes of them. Everything here throws; all but the first
// two need the module.
#pragma once
#include "services/vantrel/Routines.h"
#include "types/core/descriptors/TDR.h"
#include <string>
#include <vector>

void ReadVantrelUntitledName();  // from the engine's texts, once
std::string MakeVantrelDefaultName(uint32_t index);  // "Untitled", "Untitled 1"

std::string VantrelName(OrNull<LStrHandle> name);  // empty for what is no handle, too

// The names are those of a string or of an array of strings; those that lack or are empty have their default. kArgErr: another type
std::string ChnNameFromArray(OrNull<const void*> names, const TDR& namesTypeOrNone, uint32_t index);
std::vector<std::string> ListVantrelNames(OrNull<const void*> names, const TDR& namesTypeOrNone);

// The path of the file, of a group or of a channel: an empty name lacks.
std::string MakeVantrelObjPath(const std::string& groupOrNone, const std::string& channelOrNone);
std::string MakeVantrelObjPathWithDefaults(const std::string& groupOrDefault, const std::string& channelOrDefault);  // always of a channel
std::string MakeVantrelChannelObjPath(const std::string& groupOrDefault, OrNull<const void*> names, uint32_t index, const TDR& namesTypeOrNone);
int32_t EnsureVantrelObject(const std::string& objectPath, VntObjectKind kind, VntFile file);  // makes it if it lacks. objectPath: one of MakeVantrelObjPath
int32_t EnsureVantrelGroup(const std::string& groupOrDefault, VntFile file);

std::string GroupOfVantrelPath(const char* objectPath);
std::string ChannelOfVantrelPath(const char* objectPath);
// Of an object in the file's buffer.
std::string VantrelGroupName(VntFile file, VntObject object);
std::string VantrelChannelName(VntFile file, VntObject object);

void StoreVantrelText(const std::string& text, LStrHandle* to);
// The names of the channels in the file's buffer: all of them for an array of strings, else the first one, whose group goes
// to group. Without a channel both stay as they are; they may lack.
void GetVantrelChannelNames(OrNull<LStrHandle*> group, OrNull<void*> names, const TDR& namesTypeOrNone, VntFile file);
