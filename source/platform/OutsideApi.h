// Marks functions that have no caller in the engine. tools/check-callers finds those that lack such a mark.
#pragma once

#define OUTSIDE_API  // Libraries, drivers and modules of a site call it: its name, parameters and behaviour stay as they are.
#define TEST_API     // Only tests call it.
