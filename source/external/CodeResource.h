// Code resources: drivers and code-interface nodes stored as relocatable objects in resource files. Callers
// must not prepare the same resource on two threads at once.
#pragma once
#include "core/Types.h"

struct DriverFunctions;

// The header at the start of every code resource, which exports it as JQSBHead. Compiled code depends on this
// layout.
struct EXT_CODE_HEADER {
    int32_t initialised;   // used by the owner of a code-interface node
    int32_t reserved1;
    QuadChar kind;         // 'DRVR' or 'CIN '
    // From version 4 on, entry is a table of routines. Before, it is the single routine JQSBMain.
    int32_t version;
    void* entry;
    int32_t reserved5, reserved6;
    // A file to delete when the code is released. Null, or a path allocated with DSNewPtr.
    char* temporaryFile;
    void* data;            // the loaded module if text is null
    int32_t reserved9;
    void* text;
    // Which of these structs exists depends on kind.
    union {
        struct {
            const DriverFunctions* functions;
            int32_t openDevices;
        } driver;
        struct {
            void* argument;
            int32_t message;
            void* engine;
        } node;
    };
};
static_assert(sizeof(void*) != 4 || sizeof(EXT_CODE_HEADER) == 56);

// Returns the table of engine functions for prepared code. It is null, because this target's loader finds
// functions by name.
inline const void* GetAppRTTable() { return nullptr; }

// Loads the module "<name>.out" if it exists, otherwise links the object. *header is null after a failure.
// Returns kArgErr if there is no code, kCodeLinkErr if the object is damaged, is for another processor or
// needs a missing symbol, and kMemErr when memory is exhausted.
[[nodiscard]] MgErr PrepExternalCode(const void* code, int32_t size, EXT_CODE_HEADER** header, OrNull<ConstPStr> nameOrNone,
                                     const void* unused2, int32_t unused);
void ReleaseExternalCode(OrNull<EXT_CODE_HEADER*> header);

// Does nothing: on this target, generated code needs no change of memory protection.
inline void ProtectGeneratedCode(void* code, uint32_t size) {}
