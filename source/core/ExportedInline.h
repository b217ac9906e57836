// Makes an inline function available to external code, which calls it by name: list it in a table of ExportedInline
// entries, so that the compiler emits it.
#pragma once

struct ExportedInline {
    template <class Result, class... Args> ExportedInline(Result (*function)(Args...)) : address(reinterpret_cast<void (*)()>(function)) {}
    void (*address)();
};
