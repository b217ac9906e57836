// Another program of the target, run under the emulator beside the test.
#pragma once
#include "support/Places.h"
#include "support/StartedProcess.h"

struct Program : StartedProcess {
    template <class... Arguments>
    explicit Program(const char* path, Arguments... arguments) : StartedProcess({"qemu-ppc", "-L", "/usr/powerpc-linux-gnu", path, arguments...})
    {
    }
};
