// An inline function that external code calls by its name: it is in the engine once a table of these names it.
#pragma once

struct ExportedInline {
    template <class Result, class... Args> ExportedInline(Result (*function)(Args...)) : address(reinterpret_cast<void (*)()>(function)) {}
    void (*address)();
};
