// Tells whether sessions have been opened or closed since they were last listed.
#pragma once
#include <cstdint>

enum UpdateOpenSessionActions : int32_t { kOpenSessionsListed = 0, kOpenSessionsChanged = 1, kAskOpenSessions = 2 };
enum OpenSessionKind : int32_t { kVISASessions = 14, kIVISessions = 15 };  // their refnum types

// Records that the open sessions were listed or have changed, or asks whether they have changed since they were listed. Always returns
// the answer to the last question. Other kinds and actions change nothing.
int32_t ModifyRefNumOpenSesnFlag(UpdateOpenSessionActions action, OpenSessionKind kind);

// Returns how often the open sessions have changed. With this number, several users can each detect changes, independently of the flag.
uint32_t OpenSessionChanges(OpenSessionKind kind);
