// Writes when the loader passed which phase of which file, if the setting "dumpLoadLog" asks for it at start-up.
#pragma once
#include "core/ServiceRegistry.h"
#include "text/strings/StringOutput.h"
#include <memory>

// Only one thread loads, and so calls this.
class LoadTracer {
public:
    void Start(const char* fileName);  // in the folder "/tmp/"
    void Trace(const char* phase, const char* fileName);
    void Stop();

private:
    std::unique_ptr<StringOutput> m_output;  // null: no trace
};
extern LoadTracer gLoadTracer;

IServiceObject* GetLoadTracerService();
