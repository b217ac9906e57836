// Elements whose execution system has no threads, so that one can see what was made ready.
#pragma once
#include "support/ClumpSpace.h"

struct ReadyElements {
    ReadyElements()
    {
        context.system = &system;
        for (QElement* element : {&a, &b, &c}) {
            element->dataSpace = &header;
            element->context = &context;
        }
    }
    ReadyElements(const ReadyElements&) = delete;
    QElement* NextReady() { return DeqUnprotected(&system.queue); }

    DSHeader header{};
    PrEQ system;
    EContext context;
    QElement a{}, b{}, c{};
};
