// Code resources: drivers and code-interface nodes that are kept in resource files as relocatable objects.
// Whoever has one prepared serialises its use.
#pragma once
#include "core/Types.h"

struct DriverFunctions;

// At the start of every code resource, which exports it as JQSBHead. Compiled code was built with this layout.
struct EXT_CODE_HEADER {
    int32_t initialised;   // of the owner of a code-interface node
    int32_t reserved1;
    QuadChar kind;         // 'DRVR' or 'CIN '
    int32_t version;       // 4 and above: entry is a table of routines; below, the one routine JQSBMain
    void* entry;
    int32_t reserved5, reserved6;
    char* temporaryFile;   // deleted with the code; null, or a path in a pointer of its own (DSNewPtr)
    void* data;            // the module, if there is no text
    int32_t reserved9;
    void* text;
    // From here on only what the kind has.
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

// What prepared code may call of the engine. The target's loader binds code by name, so there is no such table.
inline const void* GetAppRTTable() { return nullptr; }

// Loads the module "<name>.out" if there is one, else links the object. *header is null after a failure. kArgErr: no
// code. kCodeLinkErr: it is no object for this processor, is broken, or lacks something. kMemErr
[[nodiscard]] MgErr PrepExternalCode(const void* code, int32_t size, EXT_CODE_HEADER** header, OrNull<ConstPStr> nameOrNone,
                                     const void* unused2, int32_t unused);
void ReleaseExternalCode(OrNull<EXT_CODE_HEADER*> header);

// Generated code needs no change of its protection here.
inline void ProtectGeneratedCode(void* code, uint32_t size) {}
