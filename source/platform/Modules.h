// Loaded modules, the table of the symbols that they export, and the loader. Functions return 0, or -1 with the
// reason in errnoGet().
#pragma once
#include "platform/OrNull.h"
#include <cstddef>
#include <cstdint>
#include <string>

struct Module;
using MODULE_ID = Module*;

struct MODULE_INFO {
    char name[256];       // file name
    char path[1024];      // folder on the target; empty for the engine itself
    void* textAddress;
    uint32_t textSize;
};

int32_t moduleIdListGet(MODULE_ID* modules, int32_t capacity);  // returns the number of modules stored; the engine is the first
int32_t moduleInfoGet(MODULE_ID module, MODULE_INFO* info);
MODULE_ID moduleFindByName(const char* pathOrName);  // file name, with or without its folder

// Names the library that contains the address, and returns where it begins in memory. Takes no locks, since crash
// reports use it. Returns 0 if no library's code is there.
uintptr_t NameLibraryAt(const void* address, char* name, size_t size);
// Names an exported function and its library, as "measure in meter.out", or only the library. Returns an empty text
// if no library's code is there. Waits while another thread loads a library.
std::string NameFunctionAt(const void* address);

// Finds exported symbols. If several modules export a name, the module loaded last counts.
struct SymbolTable;
extern SymbolTable* const sysSymTbl;
enum : uint8_t { kSymbolText = 1, kSymbolData = 2 };
int32_t symFindByName(SymbolTable* unused, const char* name, char** value, OrNull<uint8_t*> type);
int32_t moduleSymbolFind(MODULE_ID module, const char* name, char** value);  // searches only that module

// Loads a shared object from the target's root folder. Returns null if it can't be loaded, or lacks a symbol.
//
// A name without a folder means the loaded module of that name. If there is none, it is looked for in the folders
// of AddLibraryFolder, the last one first, then in the system folder. Libraries that the module is linked to are
// loaded with it; they are also looked for there, and in the startup folder.
//
// Symbols are resolved in this order: the module's own, those of the libraries that it is linked to, the engine's,
// and those of any other loaded module, which is reported.
//
// Loading a module again only counts it, and the last VxFreeLibrary unloads it. If its file has changed, or that of a
// library to which it is linked, the new version is loaded beside the old one. A module whose threads, timers or
// signal handlers may go on isn't unloaded, nor are those to which it is linked: they stay in memory, but are no
// longer found by their names, until they are loaded again.
MODULE_ID VxLoadLibraryFromPath(const char* pathOrName, int32_t unused);
// Receives the reason why an existing file can't be loaded. If isLoaded is set, the file was loaded, and the text
// says what may be wrong with it.
using ModuleReport = void (*)(const char* path, const char* text, bool isLoaded);
void SetModuleReport(OrNull<ModuleReport> report);
int32_t VxFreeLibrary(MODULE_ID module, int32_t unused);
bool DoesAnyModuleStay();  // whether VxFreeLibrary would leave any module in memory. Call on the last thread that loads modules
using ModuleLeaving = void (*)(const MODULE_INFO& module);
// Called before a module is unloaded, without a lock held, so that code can forget routines of that module.
void SetModuleLeaving(OrNull<ModuleLeaving> leaving);
// The library that the given task is loading or unloading, and whose own code may run meanwhile. Other tasks can't
// load libraries until it is done. Any thread may ask.
struct LibraryChange {
    uint32_t number = 0;  // different for each time; 0 if there is none
    std::string name;
};
constexpr int32_t kAnyTask = -1;
LibraryChange LibraryChangeIn(int32_t task);
// Names the library that this thread is loading or unloading; null if there is none. Takes no locks, since crash reports
// use it.
OrNull<const char*> LibraryChangedHere();
void AddLibraryFolder(const char* absoluteFolder);
void LoadStartupLibraries();  // loads all ".out" files of the folder "/c/fq-rt/startup", sorted by name
