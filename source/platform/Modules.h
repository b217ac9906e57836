// Loaded modules, the table of all symbols that they export, and the loader.
// Results are 0, or -1 with the reason in errnoGet().
#pragma once
#include "platform/OrNull.h"
#include <cstddef>
#include <cstdint>
#include <string>

struct Module;
using MODULE_ID = Module*;

struct MODULE_INFO {
    char name[256];       // file name
    char path[1024];      // its folder on the target; empty for the engine itself
    void* textAddress;
    uint32_t textSize;
};

int32_t moduleIdListGet(MODULE_ID* modules, int32_t capacity);  // how many were stored, the engine first
int32_t moduleInfoGet(MODULE_ID module, MODULE_INFO* info);
MODULE_ID moduleFindByName(const char* pathOrName);  // a file name, with its folder or without

// For the report of a crash, which takes no locks. False: no library's code is there.
bool NameLibraryAt(const void* address, char* name, size_t size);

// Where several modules export the name, the one loaded last answers.
struct SymbolTable;
extern SymbolTable* const sysSymTbl;
enum : uint8_t { kSymbolText = 1, kSymbolData = 2 };
int32_t symFindByName(SymbolTable* unused, const char* name, char** value, OrNull<uint8_t*> type);
int32_t moduleSymbolFind(MODULE_ID module, const char* name, char** value);  // only in that module

// Loads a shared object of the target's root folder; a name without a folder stands for the module of that name that is loaded, or is looked
// for in those that were added, the last one first, and then in the system folder. The libraries that it is linked to are looked for there, too,
// and in the startup folder, and loaded with it. It uses its own symbols first, then those of the libraries that it is linked to, then the
// engine's, and at last those of any other that is loaded, which is reported. Null when it cannot be loaded, or lacks a symbol. A module that is
// loaded again is counted, and leaves with the last VxFreeLibrary; when its file has changed, the new version is loaded beside it.
MODULE_ID VxLoadLibraryFromPath(const char* pathOrName, int32_t unused);
// Hears why a file that is there can't be loaded; or, when it is loaded, what may be wrong with it.
using ModuleReport = void (*)(const char* path, const char* text, bool isLoaded);
void SetModuleReport(OrNull<ModuleReport> report);
int32_t VxFreeLibrary(MODULE_ID module, int32_t unused);
using ModuleLeaving = void (*)(const MODULE_INFO& module);
void SetModuleLeaving(OrNull<ModuleLeaving> leaving);  // for whoever calls routines that modules gave him. Called without a lock
// The library whose own start-up code runs in that task. Any thread
struct StartingLibrary {
    uint32_t number = 0;  // another one for each start; 0: there is none
    std::string name;
};
StartingLibrary LibraryStartingIn(int32_t task);
void AddLibraryFolder(const char* absoluteFolder);
void LoadStartupLibraries();  // every ".out" of the folder "/c/fq-rt/startup", by name
