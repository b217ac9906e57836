// The names of groups and channels, and the paths that the module makes of them. All functions here throw. All need the
// module, except ReadVantrelUntitledName and MakeVantrelDefaultName.
#pragma once
#include "services/vantrel/Routines.h"
#include "types/core/descriptors/TDR.h"
#include <string>
#include <vector>

void ReadVantrelUntitledName();  // call once; reads it from the engine's texts
std::string MakeVantrelDefaultName(uint32_t index);  // "Untitled", "Untitled 1"

std::string VantrelName(OrNull<LStrHandle> name);  // empty if `name` isn't a valid handle

// `names` is a string or an array of strings. Missing and empty names are replaced by their default. Throws kArgErr for any
// other type.
std::string ChnNameFromArray(OrNull<const void*> names, const TDR& namesTypeOrNone, uint32_t index);
std::vector<std::string> ListVantrelNames(OrNull<const void*> names, const TDR& namesTypeOrNone);

// Returns the path of a channel; without a channel that of the group; without both that of the file.
std::string MakeVantrelObjPath(const std::string& groupOrNone, const std::string& channelOrNone);
// Always returns the path of a channel; empty names get their defaults.
std::string MakeVantrelObjPathWithDefaults(const std::string& groupOrDefault, const std::string& channelOrDefault);
std::string MakeVantrelChannelObjPath(const std::string& groupOrDefault, OrNull<const void*> names, uint32_t index, const TDR& namesTypeOrNone);
// Finds the object, or creates it if it doesn't exist. `objectPath` must come from one of the MakeVantrel...ObjPath
// functions.
int32_t EnsureVantrelObject(const std::string& objectPath, VntObjectKind kind, VntFile file);
int32_t EnsureVantrelGroup(const std::string& groupOrDefault, VntFile file);

std::string GroupOfVantrelPath(const char* objectPath);
std::string ChannelOfVantrelPath(const char* objectPath);
// These return the names of an object in the file's buffer.
std::string VantrelGroupName(VntFile file, VntObject object);
std::string VantrelChannelName(VntFile file, VntObject object);

void StoreVantrelText(const std::string& text, LStrHandle* to);
// Reads the names of the channels in the file's buffer. If `names` is an array of strings it receives all names, else the
// first one, and `group` receives that channel's group. If there is no channel, both are unchanged. Both may be null.
void GetVantrelChannelNames(OrNull<LStrHandle*> group, OrNull<void*> names, const TDR& namesTypeOrNone, VntFile file);
