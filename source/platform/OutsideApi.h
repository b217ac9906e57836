// Marks functions that have no caller in the engine. tools/check-callers finds those that lack such a mark.
#pragma once

#define OUTSIDE_API  // A site's libraries, drivers and modules find it by its name: keep the name, the parameters and the behaviour.
#define CPP_API      // The same for modules written in C++: only those built with this header find it, since its name contains the types.
#define TEST_API     // Only tests call it.
