// Runs a shell command on the machine that runs the tests, whatever its processor is.
#pragma once
#include "support/StartedProcess.h"

inline namespace tests {  // the engine has a HostCommand of its own
struct HostCommand : StartedProcess {
    explicit HostCommand(const std::string& command) : StartedProcess({"sh", "-c", command.c_str()}, true) {}
    ~HostCommand() { (void)EndByItself(); }
};
}  // namespace tests
