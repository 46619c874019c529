// Folder -> libraries with their lists -> functions by address and by page. A call that no loaded library
// serves asks here; the library whose functions all stand in RAM is loaded.
#include "overlays/library_cache.h"

#include "base/environment.h"
#include "board/bios.h"
#include "board/guest_address.h"
#include "board/guest_memory.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <strings.h>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>
#include <unordered_map>

std::vector<CachedLibrary> cached_libraries;
std::vector<IndexedFunction> indexed_functions;
bool function_index_overflow;
std::vector<u32> overlay_checked_regions;

namespace {

constexpr u32 PAGES = 0x800000 / 4096;
constexpr size_t CHECKED_REGIONS_MAX = 256;
constexpr const char* compilers[] = {"gcc", "tcc"}; // by rank, best first

std::unordered_map<std::string, u32> library_numbers;   // by path
std::unordered_map<u32, std::vector<u32>> functions_at; // by physical entry
std::vector<u32> functions_on_page[PAGES];
u32 indexed_ram; // its size then

std::string platform_folder(const char* compiler) {
    return std::string(native_layer.cache_root) + "/" + native_layer.game + "/" + compiler + "/linux-x64";
}

std::string with_suffix(const std::string& library, const char* suffix) {
    return library.substr(0, library.size() - 3) + suffix;
}

bool is_resident(const std::string& library) {
    char text[256] = "";
    std::ifstream(with_suffix(library, ".resident"), std::ios::binary).read(text, sizeof text - 1);
    return strstr(text, "vantrel bios resident shard v1") != nullptr;
}

i64 nanoseconds(const timespec& time) { return time.tv_sec * 1000000000ll + time.tv_nsec; }

// Reads the list anew when it or the library has changed, and forgives a failure that came from the old pair.
bool take_library(int folder, const std::string& path, const std::string& name, u32 region, u32 segment,
                  u8 rank) {
    struct stat library, list = {};
    if (fstatat(folder, name.c_str(), &library, 0) || !S_ISREG(library.st_mode)) return false;
    if (fstatat(folder, with_suffix(name, ".ranges").c_str(), &list, 0)) list = {};
    const auto known = library_numbers.find(path);
    if (known == library_numbers.end()) {
        if (cached_libraries.size() == CACHED_LIBRARIES_MAX) {
            native_overlay_note(
                "*** CACHE INDEX FULL (%d): further DLLs near %s are being IGNORED — their regions will run interpreted. Raise CACHE_IDX_CAP.",
                CACHED_LIBRARIES_MAX, path.c_str());
            return false;
        }
        library_numbers[path] = (u32)cached_libraries.size();
        cached_libraries.push_back({path, region, segment, rank, 0, 0, 0, 0, {}});
    }
    CachedLibrary& entry = cached_libraries[library_numbers[path]];
    entry.seen = 1;
    const auto identity = std::tuple(nanoseconds(library.st_mtim), nanoseconds(list.st_mtim),
                                     (u64)library.st_size, (u64)list.st_size);
    if (identity == std::tuple(entry.time, entry.list_time, entry.size, entry.list_size)) return false;
    std::tie(entry.time, entry.list_time, entry.size, entry.list_size) = identity;
    entry.load_failed = 0;
    entry.resident = is_resident(path);
    entry.manifest = overlay_manifest_read(with_suffix(path, ".ranges"));
    if (entry.functions() && entry.manifest.segment != segment) {
        native_overlay_note(
            "manifest %s names segment 0x%08X, its directory 0x%08X -- left to the interpreter",
            with_suffix(path, ".ranges").c_str(), entry.manifest.segment, segment);
        entry.manifest = {};
    }
    return true;
}

// True when anything is new in it.
bool scan_folder(const std::string& path, u32 segment, u8 rank) {
    DIR* const folder = opendir(path.c_str());
    if (!folder) return false;
    bool news = false;
    u32 region;
    while (const dirent* entry = readdir(folder))
        if (const std::string name = entry->d_name; overlay_library_name_parse(name, &region))
            news |= take_library(dirfd(folder), path + "/" + name, name, region, segment, rank);
    closedir(folder);
    return news;
}

// Opens every library of a folder once, to leave out those of another interface. The folder is marked
// when all fit.
void preflight(const std::string& folder) {
    char marker[32];
    snprintf(marker, sizeof marker, "/.abi_%08x.ok", OVERLAY_ABI);
    if (!access((folder + marker).c_str(), F_OK)) return;
    u32 rejected = 0, kept = 0;
    for (CachedLibrary& library : cached_libraries) {
        if (!library.seen || library.path.compare(0, folder.size() + 1, folder + "/") ||
            library.path.find('/', folder.size() + 1) != std::string::npos)
            continue;
        if (library.load_failed) rejected++;
        // What has no list is never loaded, and may be a copy that was cut short: opening it ends the
        // program.
        if (library.load_failed || !library.functions()) continue;
        std::string error;
        void* const handle = overlay_library_open(library.path, &error);
        const auto abi = handle ? (u32(*)())dlsym(handle, "overlay_abi") : nullptr;
        const u32 version = abi ? abi() : 0;
        if (!handle)
            native_overlay_note("ABI preflight rejecting unloadable %s: %s", library.path.c_str(),
                                error.c_str());
        else if (version != OVERLAY_ABI)
            native_overlay_note("ABI preflight rejecting %s: dll=0x%X runtime=0x%X", library.path.c_str(),
                                version, OVERLAY_ABI);
        if (handle) dlclose(handle);
        (version == OVERLAY_ABI ? kept : rejected)++;
        if (version == OVERLAY_ABI) continue;
        library.manifest = {};
        library.load_failed = 1;
    }
    if (rejected)
        native_overlay_note("abi preflight: rejected %d stale DLL(s), kept %d in %s", rejected, kept,
                            folder.c_str());
    else if (const int file = open((folder + marker).c_str(), O_WRONLY | O_CREAT, 0644); file >= 0)
        close(file);
}

void index_function(u32 number, const OverlayManifestEntry& entry) {
    const u32 physical = entry.address & 0x1FFFFFFF, function = (u32)indexed_functions.size();
    indexed_functions.push_back({number, entry.address, native_code_of(entry)});
    functions_at[physical].push_back(function);
    if (physical % 4 == 0 && physical < 0x800000)
        native_entry_bitmap[physical >> 7] |= 1u << (physical >> 2 & 31);
    const NativeCode& code = indexed_functions.back().code;
    for (u32 i = 0; i < code.range_count; i++) {
        const auto [start, length] = code.ranges[i];
        const u32 at = start & guest_ram_mask;
        if (length <= guest_ram_size - at) mark_native_code_pages(at, length);
        for (u32 page = start >> 12; page <= std::min((start + length - 1) >> 12, PAGES - 1); page++)
            if (functions_on_page[page].empty() || functions_on_page[page].back() != function)
                functions_on_page[page].push_back(function);
    }
}

void rebuild_index() {
    indexed_ram = guest_ram_size;
    indexed_functions.clear();
    functions_at.clear();
    for (std::vector<u32>& page : functions_on_page) page.clear();
    function_index_overflow = false;
    memset(native_entry_bitmap, 0, sizeof native_entry_bitmap);
    for (u32 number = 0; number < cached_libraries.size(); number++) {
        CachedLibrary& library = cached_libraries[number];
        library.indexed = 0;
        if (!library.seen) continue;
        for (const OverlayManifestEntry& entry : library.manifest.entries) {
            if (indexed_functions.size() == INDEXED_FUNCTIONS_MAX) {
                function_index_overflow = true;
                break;
            }
            index_function(number, entry);
            library.indexed++;
        }
    }
    for (u32 i = 0; i < native_candidate_count; i++)
        if (const u32 at = native_candidates[i].address; at < 0x800000 && at % 4 == 0)
            native_entry_bitmap[at >> 7] |= 1u << (at >> 2 & 31);
}

// Libraries that another configuration of the game has left, while this one has none.
void note_foreign_key() {
    for (const char* compiler : compilers) {
        const std::string folder = platform_folder(compiler),
                          own = overlay_key_name(native_layer.config_hash);
        DIR* const keys = opendir(folder.c_str());
        if (!keys) continue;
        while (const dirent* key = readdir(keys)) {
            const std::string name = key->d_name;
            DIR* const files =
                name.starts_with("cg") && name != own ? opendir((folder + "/" + name).c_str()) : nullptr;
            if (!files) continue;
            bool found = false;
            u32 region;
            while (const dirent* file = readdir(files))
                found |= overlay_library_name_parse(file->d_name, &region);
            closedir(files);
            if (!found) continue;
            native_overlay_note(
                "*** OVERLAY CACHE HASH MISMATCH: this build reads %s/%s but shards exist under %s/%s. The autocompile is writing to a DIFFERENT codegen/config hash than this runtime reads -> ALL overlays run INTERPRETED (slow). Fix overlay_autocompile_cmd's --recompiler/--runtime-include to match THIS build's framework.",
                compiler, own.c_str(), compiler, name.c_str());
            closedir(keys);
            return;
        }
        closedir(keys);
    }
}

void print_inventory() {
    if (!env_flag("PSX_OVERLAY_CACHE_INVENTORY", 0)) return;
    fprintf(stderr, "overlay cache scan: %d shared library file(s) indexed [arch=%s]\n",
            (int)cached_libraries.size(), native_platform_name());
    for (size_t n = 0; n < cached_libraries.size(); n++) {
        const CachedLibrary& library = cached_libraries[n];
        fprintf(stderr, "  [%d] %s (region=0x%08X, functions=%d%s)\n", (int)n,
                library.path.c_str() + library.path.rfind('/') + 1, library.region, library.indexed,
                library.resident ? ", BIOS-resident" : "");
    }
    fflush(stderr);
}

bool offers(const CachedLibrary& library) {
    return library.seen && library.functions() && !library.load_failed && !library.suppressed &&
           !library.loaded;
}

bool all_functions_stand(u32 number) {
    return std::ranges::all_of(indexed_functions, [&](IndexedFunction& function) {
        return function.library != number || native_code_validate(&function.code);
    });
}

// The better compiler, then the newer file.
bool better(i32 a, i32 b) {
    if (b < 0) return true;
    const CachedLibrary &x = cached_libraries[a], &y = cached_libraries[b];
    return std::tie(x.rank, x.time, x.path) > std::tie(y.rank, y.time, y.path);
}

// -1: none of them has this code.
i32 choose_library(u32 segment, u32 physical, u32 region) {
    i32 whole = -1, here = -1;
    const auto consider = [&](u32 number, bool exact) {
        IndexedFunction& function = indexed_functions[number];
        const i32 library = (i32)function.library;
        const CachedLibrary& cached = cached_libraries[library];
        if (!offers(cached) || (function.address & 0xE0000000) != segment ||
            (!exact && cached.region != region) || !native_code_validate(&function.code))
            return;
        if (cached.region == region && better(library, here)) here = library;
        if (exact && cached.complete() && better(library, whole) && all_functions_stand((u32)library))
            whole = library;
    };
    if (const auto exact = functions_at.find(physical); exact != functions_at.end())
        for (const u32 number : exact->second) consider(number, true);
    if (here < 0 && physical < 0x800000)
        for (const u32 number : functions_on_page[physical >> 12]) {
            const NativeCode& code = indexed_functions[number].code;
            const auto holds = [&](const NativeRange& r) { return physical - r.start < r.length; };
            if ((indexed_functions[number].address & 0x1FFFFFFF) != physical &&
                std::any_of(code.ranges, code.ranges + code.range_count, holds))
                consider(number, false);
        }
    if (whole < 0 || (here >= 0 && cached_libraries[here].rank > cached_libraries[whole].rank)) return here;
    return whole;
}

} // namespace

std::string overlay_key_name(u32 config_hash) {
    char name[64];
    snprintf(name, sizeof name, "cg%d_%08x_gc%08x_f%u", 15, CODEGEN_HASH, config_hash, 0);
    return name;
}

std::string overlay_cache_folder(const char* compiler) {
    return platform_folder(compiler) + "/" + overlay_key_name(native_layer.config_hash);
}

// "0009a000_1234abcd.so", or with a third group: of the groups only the first means something here.
bool overlay_library_name_parse(const std::string& name, u32* region) {
    if ((name.size() != 20 && name.size() != 29) || !name.ends_with(".so")) return false;
    for (size_t i = 0; i < name.size() - 3; i++)
        if (i % 9 == 8 ? name[i] != '_' : !isxdigit((u8)name[i])) return false;
    *region = (u32)strtoul(name.substr(0, 8).c_str(), nullptr, 16);
    return true;
}

void overlay_cache_rescan() {
    for (CachedLibrary& library : cached_libraries) library.seen = 0;
    bool news = false;
    for (u8 n = 0; n < 2; n++) {
        const std::string folder = overlay_cache_folder(compilers[n]);
        const std::pair<const char*, u32> segments[] = {
            {"", 0x80000000}, {"/seg-kuseg", 0}, {"/seg-kseg1", 0xA0000000}};
        for (const auto& [name, segment] : segments)
            if (scan_folder(folder + name, segment, (u8)(2 - n))) {
                news = true;
                preflight(folder + name);
            }
    }
    const auto gone = [](const CachedLibrary& library) { return !library.seen && library.indexed; };
    if (news || std::ranges::any_of(cached_libraries, gone)) rebuild_index();
    if (cached_libraries.empty()) note_foreign_key();
    print_inventory();
}

void overlay_cache_invalidate() {
    overlay_checked_regions.clear();
    native_stats.regions_checked = 0;
    native_cache_generation_advance();
}

void overlay_cache_refresh() {
    if (!native_layer.active || native_layer.freeze) return;
    overlay_cache_rescan();
    overlay_cache_preload_resident();
    overlay_cache_invalidate();
}

void overlay_cache_reset() {
    cached_libraries.clear();
    library_numbers.clear();
    rebuild_index();
    overlay_checked_regions.clear();
    overlay_forget_loaded();
    native_overlays_reset();
}

void overlay_cache_preload_resident() {
    i32 libraries = 0, candidates = 0;
    for (size_t n = 0; n < cached_libraries.size(); n++) {
        if (!cached_libraries[n].resident || !cached_libraries[n].complete() || !offers(cached_libraries[n]))
            continue;
        const i32 loaded = overlay_library_load(cached_libraries[n].path);
        libraries += loaded > 0;
        candidates += std::max(loaded, 0);
    }
    if (libraries)
        native_overlay_note("preloaded %d exact-guarded BIOS resident shard(s), %d candidates", libraries,
                            candidates);
}

int overlay_cache_knows_entry(u32 address) {
    const auto found = functions_at.find(address & 0x1FFFFFFF);
    return found != functions_at.end() &&
           std::ranges::any_of(found->second, [&](u32 n) { return indexed_functions[n].address == address; });
}

// Down from the address over pages that the game has filled with code of its own.
u32 overlay_recovered_region(u32 physical) {
    u32 page = physical >> 12;
    const u32 floor = physical < KERNEL_END                ? 0
                      : page >= overlay_region_floor >> 12 ? overlay_region_floor >> 12
                                                           : 16;
    while (page > floor && page - 1 < PAGES &&
           code_page_dirty_bitmap[(page - 1) >> 5] >> ((page - 1) & 31) & 1)
        page--;
    return page << 12;
}

int overlay_demand_load(u32 segment, u32 physical) {
    if (native_layer.freeze || indexed_functions.empty()) return 0;
    if (indexed_ram != guest_ram_size) rebuild_index(); // the console got more memory since
    const u32 region = overlay_recovered_region(physical);
    if (overlay_checked_regions.size() < CHECKED_REGIONS_MAX &&
        !std::ranges::count(overlay_checked_regions, region)) {
        overlay_checked_regions.push_back(region);
        native_stats.regions_checked++;
    }
    for (size_t tries = 0; tries < cached_libraries.size(); tries++) {
        const i32 chosen = choose_library(segment, physical, region);
        if (chosen < 0) return 0;
        native_stats.last_file_found = 1;
        const std::string path = cached_libraries[chosen].path;
        if (overlay_library_load(path) > 0) return 1;
        cached_libraries[chosen].load_failed = 1;
    }
    return 0;
}
