// A shell command of the machine that runs the tests, whatever its processor.
#pragma once
#include "support/StartedProcess.h"

struct HostCommand : StartedProcess {
    explicit HostCommand(const std::string& command) : StartedProcess({"sh", "-c", command.c_str()}, true) {}
    ~HostCommand() { (void)EndByItself(); }
};
