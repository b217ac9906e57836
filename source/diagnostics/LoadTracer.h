// Logs when the loader reaches each phase of each file. Active only if the setting "dumpLoadLog" was on at
// start-up.
#pragma once
#include "core/ServiceRegistry.h"
#include "text/strings/StringOutput.h"
#include <memory>

// Has no lock, because only one thread loads files.
class LoadTracer {
public:
    void Start(const char* fileName);  // creates the file in the folder "/tmp/"
    void Trace(const char* phase, const char* fileName);
    void Stop();

private:
    std::unique_ptr<StringOutput> m_output;  // null if tracing is off
};
extern LoadTracer gLoadTracer;

IServiceObject* GetLoadTracerService();
