// Elements of an execution system without threads, so that a test can see which elements were made ready.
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
