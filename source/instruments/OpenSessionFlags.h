// Whether sessions were opened or closed since somebody last listed them.
#pragma once
#include <cstdint>

enum UpdateOpenSessionActions : int32_t { kOpenSessionsListed = 0, kOpenSessionsChanged = 1, kAskOpenSessions = 2 };
enum OpenSessionKind : int32_t { kVISASessions = 14, kIVISessions = 15 };  // their refnum types

// Gives the answer to the last question. Other kinds and actions change nothing.
int32_t ModifyRefNumOpenSesnFlag(UpdateOpenSessionActions action, OpenSessionKind kind);

// How often they have changed: for those who are not alone in listing them, so that one can't hide a change from another.
uint32_t OpenSessionChanges(OpenSessionKind kind);
