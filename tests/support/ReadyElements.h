// Elements whose execution system has no threads, so that one can see what was made ready.
#pragma once
#include "support/ClumpSpace.h"

struct ReadyElements {
    ReadyElements()
    {
        runner.system = &system;
        for (QElement* clump : {&a, &b, &c}) {
            clump->dataSpace = &header;
            clump->runner = &runner;
        }
    }
    ReadyElements(const ReadyElements&) = delete;
    QElement* NextReady() { return DeqUnprotected(&system.queue); }

    DSHeader header{};
    PrEQ system;
    EContext runner;
    QElement a{}, b{}, c{};
};
