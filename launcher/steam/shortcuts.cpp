// The launcher's entry in each account's list of non-Steam games, with its pictures. Everything else in the
// list is written back as it was read.
#include "steam/shortcuts.h"

#include "steam/steam_files.h"
#include "work/hub.h"
#include "work/own_file.h"

#include "base/checksums.h"

#include <algorithm>
#include <charconv>

namespace cvf::hub {

namespace fs = std::filesystem;

static std::string Quoted(const fs::path& path) { return '"' + path.string() + '"'; }

// The length is tested because in a text of one quote the same character would be both front and
// back.
std::string StripQuotes(std::string text) {
    const bool quoted = text.size() >= 2 && text.front() == '"' && text.back() == '"';
    return quoted ? text.substr(1, text.size() - 2) : text;
}

// Works on the text alone: "/opt/a/../hub" becomes "/opt/hub" without asking whether it exists,
// and symbolic links aren't followed. A relative path is completed with the current folder.
std::string NormalPathText(const fs::path& path, std::error_code& error) {
    const fs::path absolute = fs::absolute(path, error);
    return error ? "" : absolute.lexically_normal().string();
}

fs::path ShortcutsFilePath(const SteamInstall& install, const std::string& user) {
    return install.root / "userdata" / user / "config/shortcuts.vdf";
}

// The checksum runs over the two texts joined, and `exe` has to come with its quotes, as the entry
// stores it. The top bit is always set: a checksum of 0x12345678 gives the id 0x92345678.
uint32_t SteamShortcutId(const std::string& exe, const std::string& name) {
    const std::string text = exe + name;
    return crc32((const u8*)text.data(), text.size()) | 0x80000000;
}

// Compares normalised paths, so quotes and dots in an entry make no difference. The result points
// into `entries` and holds only until that vector grows. If the launcher's own path can't be made
// absolute, nothing matches.
VdfNode* FindLauncherShortcut(std::vector<VdfNode>& entries, const fs::path& launcher) {
    std::error_code error;
    const std::string wanted = NormalPathText(launcher, error);
    for (VdfNode& entry : entries) {
        const VdfNode* exe = entry.type == VdfMap ? FindVdf(entry.children, "exe") : nullptr;
        if (!exe || exe->type != VdfString) continue;
        const std::string path = StripQuotes(exe->text);
        if (!path.empty() && !wanted.empty() && NormalPathText(path, error) == wanted) return &entry;
    }
    return nullptr;
}

// The entries of a list that was read whole; null for a damaged one. A list without any gets room for them.
static std::vector<VdfNode>* ReadEntries(const std::string& bytes, std::vector<VdfNode>& tree) {
    size_t position = 0;
    // Bytes left over behind the outer list count as damage, because they aren't in the tree and
    // writing it back would lose them.
    if (!ReadVdf(bytes, position, tree) || position != bytes.size()) return nullptr;
    VdfNode* shortcuts = FindVdf(tree, "shortcuts");
    if (!shortcuts) {
        // A new node is a map by default, so giving it a key is enough to make it an empty list.
        shortcuts = &tree.emplace_back();
        shortcuts->key = "shortcuts";
    }
    return shortcuts->type == VdfMap ? &shortcuts->children : nullptr;
}

// True only if every account has the entry; one whose list is missing, unreadable or damaged makes
// the answer false.
bool SteamShortcutExists(const SteamInstall& install) {
    return std::all_of(install.users.begin(), install.users.end(), [&](const std::string& user) {
        std::string bytes;
        std::vector<VdfNode> tree;
        if (ReadSteamFile(ShortcutsFilePath(install, user), bytes) != SteamFile::Read) return false;
        std::vector<VdfNode>* entries = ReadEntries(bytes, tree);
        return entries && FindLauncherShortcut(*entries, LauncherFilePath());
    });
}

static VdfNode Text(const char* key, const std::string& text = "") {
    return {.type = VdfString, .key = key, .text = text};
}
static VdfNode Integer(const char* key, int32_t number) {
    return {.type = VdfInteger, .key = key, .number = number};
}

// One more than the highest key that is wholly a number from 0 up: "0", "1" and "7" give "8", and
// an empty list gives "0". Gaps aren't filled, and other keys are passed over. Counting in 64 bits
// keeps 2147483647 + 1 from overflowing.
static std::string NextKey(std::vector<VdfNode>& entries) {
    int64_t next = 0;
    for (const VdfNode& entry : entries) {
        int32_t number = 0;
        const char* end = entry.key.data() + entry.key.size();
        const auto read = std::from_chars(entry.key.data(), end, number);
        if (read.ec == std::errc() && read.ptr == end && number >= 0)
            next = std::max(next, (int64_t)number + 1);
    }
    while (FindVdf(entries, std::to_string(next))) next++; // beside keys beyond 32 bits
    return std::to_string(next);
}

static VdfNode& AddEntry(std::vector<VdfNode>& entries, const fs::path& launcher) {
    const std::string exe = Quoted(launcher), name = Hub().product_name;
    VdfNode entry;
    entry.key = NextKey(entries);
    // The id has its top bit set, so it turns negative in the signed field. The bits stay the
    // same, and UpdateUser casts them back.
    entry.children = {Integer("appid", (int32_t)SteamShortcutId(exe, name)),
                      Text("appname", name),
                      Text("exe", exe),
                      Text("StartDir", Quoted(launcher.parent_path())),
                      Text("icon"),
                      Text("ShortcutPath"),
                      Text("LaunchOptions"),
                      Integer("IsHidden", 0),
                      Integer("AllowDesktopConfig", 1),
                      Integer("AllowOverlay", 1),
                      Integer("OpenVR", 0),
                      Integer("Devkit", 0),
                      Text("DevkitGameID"),
                      Integer("DevkitOverrideAppID", 0),
                      Integer("LastPlayTime", 0),
                      Text("FlatpakAppID"),
                      Text("sortas"),
                      {.type = VdfMap, .key = "tags"}};
    // The reference points into the vector, so nothing more may be added to `entries` while it is
    // in use.
    return entries.emplace_back(std::move(entry));
}

// An entry that is there already keeps what the player made of it; only what Steam needs is completed.
static void CompleteEntry(VdfNode& entry, const fs::path& launcher) {
    VdfNode* id = FindVdf(entry.children, "appid");
    // An id of another type counts as missing and is overwritten in its place.
    if (!id || id->type != VdfInteger) {
        const VdfNode* name = FindVdf(entry.children, "appname");
        const bool named = name && !name->text.empty();
        // Has to be worked out before a node is added below: `name` points into the same vector,
        // which may move when it grows.
        const uint32_t fresh = SteamShortcutId(Quoted(launcher), named ? name->text : Hub().product_name);
        if (!id) id = &entry.children.emplace_back();
        *id = Integer("appid", (int32_t)fresh);
    }
    const VdfNode* folder = FindVdf(entry.children, "StartDir");
    // A folder that consists of nothing but a pair of quotes is treated as empty as well.
    if (!folder || StripQuotes(folder->text).empty())
        SetVdfString(entry.children, "StartDir", Quoted(launcher.parent_path()));
}

// Saves each picture under the id and its suffix, such as "2452636280_icon.png", and counts those
// that were saved. One that didn't arrive or can't be written is skipped and stops nothing; a grid
// folder that couldn't be created shows itself in the same way, as a lower count.
static int WriteArtwork(VdfNode& entry, uint32_t id, const fs::path& grid,
                        const std::vector<SteamArtwork>& artwork) {
    std::error_code ignored;
    fs::create_directories(grid, ignored);
    int written = 0;
    for (const SteamArtwork& picture : artwork) {
        const fs::path path = grid / (std::to_string(id) + picture.suffix);
        if (picture.png.empty() || !WriteSteamFile(path, picture.png)) continue;
        written++;
        // This changes the entry itself, so the artwork has to be written before the tree is
        // turned into bytes.
        if (picture.suffix == "_icon.png") SetVdfString(entry.children, "icon", path);
    }
    return written;
}

// Answers nothing when the list was saved, otherwise a sentence for the player.
static std::string UpdateUser(const fs::path& path, const fs::path& launcher,
                              const std::vector<SteamArtwork>& artwork, int32_t& pictures) {
    std::string bytes;
    const SteamFile found = ReadSteamFile(path, bytes);
    // A lone end byte is a valid empty list, so an account without the file takes the same path as
    // the others, and ReadEntries adds the "shortcuts" node.
    if (found == SteamFile::Missing) bytes = (char)VdfEnd;
    std::vector<VdfNode> tree;
    std::vector<VdfNode>* entries = found == SteamFile::Unreadable ? nullptr : ReadEntries(bytes, tree);
    if (!entries) return "Steam's list of non Steam games couldn't be read, so it was left as it is.";
    VdfNode* entry = FindLauncherShortcut(*entries, launcher);
    if (entry)
        CompleteEntry(*entry, launcher);
    else
        entry = &AddEntry(*entries, launcher);
    // Read from the entry instead of calculated, since an entry that was there already may carry a
    // different id, and pictures and controller setting must go by that one. Both branches above
    // leave an integer "appid" behind, so the result isn't null.
    const auto id = (uint32_t)FindVdf(entry->children, "appid")->number;
    const fs::path config = path.parent_path();
    pictures = std::min(pictures, WriteArtwork(*entry, id, config / "grid", artwork));
    // The copy is made only once the list was read whole, so a damaged list doesn't replace an
    // earlier backup.
    if (found == SteamFile::Read) BackUpSteamFile(path);
    bytes.clear();
    WriteVdf(tree, bytes);
    if (!WriteSteamFile(path, bytes)) return "Steam's list of non Steam games couldn't be saved.";
    // Comes after the list is saved and reports nothing back: a setting that can't be changed
    // doesn't turn the result into a failure.
    DisableSteamInput(config, id);
    return {};
}

SteamAddResult UpdateSteamShortcuts(const SteamInstall& install, const std::vector<SteamArtwork>& artwork) {
    const fs::path launcher = LauncherFilePath();
    if (launcher.empty()) return {false, 0, "The launcher's own file wasn't found."};
    // The upper bound from which the minimum over the accounts is taken: after 5 pictures for one
    // and 3 for the next, 3 is reported.
    int32_t pictures = 5;
    for (const std::string& user : install.users) {
        std::string failure = UpdateUser(ShortcutsFilePath(install, user), launcher, artwork, pictures);
        // The first failure ends the loop. Accounts handled before it keep their new lists, and
        // those behind it aren't touched.
        if (!failure.empty()) return {false, pictures, std::move(failure)};
    }
    return {true, pictures, {}};
}

} // namespace cvf::hub
