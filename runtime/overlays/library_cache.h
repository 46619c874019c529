// The folder of compiled overlay libraries, and which guest functions they hold. Nothing is opened before the
// game calls one of them, but for the few that belong to the BIOS.
#pragma once

#include "overlays/ranges_manifest.h"

#include <string>

enum { CACHED_LIBRARIES_MAX = 4096, INDEXED_FUNCTIONS_MAX = 65536 };

struct CachedLibrary {
    std::string path;
    u32 region; // where the code was loaded, from the file's name
    u32 segment;
    u8 rank; // 2 gcc, 1 tcc
    i64 time, list_time;
    u64 size, list_size;
    OverlayRangesManifest manifest;
    i32 indexed = 0; // functions that found room in the index
    u8 seen = 0, load_failed = 0, suppressed = 0, resident = 0, loaded = 0;

    i32 functions() const { return (i32)manifest.entries.size(); }
    bool complete() const { return functions() > 0 && indexed == functions(); }
};

struct IndexedFunction {
    u32 library;
    u32 address;
    NativeCode code;
};

extern std::vector<CachedLibrary> cached_libraries;
extern std::vector<IndexedFunction> indexed_functions;
extern bool function_index_overflow;

// The folder for libraries of one compiler, for code reached through KSEG0.
std::string overlay_cache_folder(const char* compiler);

std::string overlay_key_name(u32 config_hash); // of that folder
void overlay_cache_rescan();                   // reads what is new
void overlay_cache_refresh();                  // the same after a compilation, unless the layer is frozen
void overlay_cache_preload_resident();
void overlay_cache_reset(); // forgets everything, loaded libraries included
void overlay_cache_invalidate();

bool overlay_library_name_parse(const std::string& name, u32* region);
int overlay_demand_load(u32 segment, u32 physical);
int overlay_cache_knows_entry(u32 address);
u32 overlay_recovered_region(u32 physical);
extern std::vector<u32> overlay_checked_regions;

// Above 0: candidates registered. -1: the same functions are loaded already. 0: the interpreter keeps them.
i32 overlay_library_load(const std::string& path);
void overlay_forget_loaded();
// Opens a library. One that has changed since it was written is deleted instead: the compiler makes it anew.
void* overlay_library_open(const std::string& path, std::string* error);
