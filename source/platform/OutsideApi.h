// Marks functions that have no caller in the engine. tools/check-callers finds those that lack such a mark.
#pragma once

#define OUTSIDE_API  // called by a site's libraries, drivers and modules: keep the function's name, parameters and behaviour
#define TEST_API     // Only tests call it.
