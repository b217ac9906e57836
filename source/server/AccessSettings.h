// The access lists that contexts and clients set.
#pragma once
#include "context/ContextConfig.h"
#include "files/paths/PathRef.h"
#include <string>
#include <vector>

class IKQServerSecurity;
IKQServerSecurity* GetKQServerSecurity();  // for the contexts

bool MayAccessKQ(const ContextConfig& config, const LinkIdentity& unit);  // by the context's list of units

enum class AccessListKind { kHosts, kUnits };

// There is one file of settings: the lists of other applications hold for this run, or they would replace those of the main one.
constexpr int32_t kNotSaved = 0;
int32_t TokenOfMainApp(int32_t token, const JQContext* context);

// New patterns in place of the old ones, which stay after an error. They are kept in the settings under the token's number, unless
// that is kNotSaved, or they are the default. kArgErr: one of them is no pattern.
[[nodiscard]] MgErr SetAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, int32_t token, CPStrHandle* stored, UHandle* list,
                                     CPStrHandle defaults);
// The same for a list that a development host keeps: what is no pattern stays in it, and is not used.
[[nodiscard]] MgErr StoreAppAccessList(const std::vector<std::string>& patterns, AccessListKind kind, int32_t token, CPStrHandle* stored, UHandle* list,
                                       CPStrHandle defaults);
