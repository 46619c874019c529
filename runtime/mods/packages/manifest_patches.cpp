// The manifest's guarded writes. What an option may write is checked here for every value that the option can
// take, so that a plan never meets a value that doesn't fit.
#include "mods/packages/hex_bytes.h"
#include "mods/packages/manifest_reader.h"

#include <algorithm>
#include <map>

using VantrelV4::ModPackage;

// Turns the manifest's patch entries into ModPatch values and throws at the first rule that one
// breaks. read_patch fills a single patch step by step, and later steps lean on earlier ones:
// option look-ups need its feature, and the three forms of new bytes need its place and its
// expected bytes. Those expected bytes act as the guard: whatever a patch writes has to stay
// inside them. For bytes that come from an option, the ends of the option's range are tested
// against the encoding.
struct EncodingRule {
    const char* name;
    i64 width;
    i64 largest;
};

// By ModValueEncoding.
static constexpr EncodingRule ENCODINGS[] = {
    {"u8", 1, 0xFF}, {"u16le", 2, 0xFFFF}, {"u32le", 4, 0xFFFFFFFF}, {"mips_lui_ori_u32", 8, 0xFFFFFFFF}};

// The enum's value is the row number and isn't checked, so a new encoding needs its row at the
// matching position.
static const EncodingRule& rule_of(ModValueEncoding encoding) { return ENCODINGS[(i32)encoding]; }

static ModValueEncoding encoding_named(const std::string& name, const char* message) {
    // By reference, because the answer is the distance of the matching row from the table's start:
    // "u32le" is found at row 2 and becomes the enumerator with value 2. A copy of the row would
    // have an unrelated address.
    for (const EncodingRule& rule : ENCODINGS)
        if (name == rule.name) return (ModValueEncoding)(&rule - ENCODINGS);
    throw std::runtime_error(message);
}

// Answers null both for an unknown option and for one of another type, so that callers need one
// test and one message. The patch's feature must be set before.
static const ModOption* find_integer_option(const ModPackage& package, const ModPatch& patch,
                                            const std::string& id) {
    const ModOption* option = find_feature_option(package.options, patch.feature, id);
    return option && option->type == ModOptionType::integer ? option : nullptr;
}

// Adding a constant keeps the order of values, so testing min and max covers everything between
// them. For u8, a range of 0 to 200 with addend 50 ends at 250 and fits; with addend 60 it ends at
// 260 and is refused. A negative min is fine if the addend lifts it to zero or more.
static bool fits_encoding(const ModOption& option, i64 addend, ModValueEncoding encoding) {
    i64 least, most;
    // The builtins answer true on overflow. They come first, so that the comparisons behind them
    // only see exact sums.
    return !__builtin_add_overflow(option.min, addend, &least) &&
           !__builtin_add_overflow(option.max, addend, &most) && least >= 0 &&
           most <= rule_of(encoding).largest;
}

// Compares the room left behind the offset instead of adding offset and width, which could
// overflow for a huge offset. With 8 expected bytes and a width of 2, offset 6 fits and offset 7
// doesn't. Callers have already refused negative offsets.
static bool fits_guard(const ModPatch& patch, i64 offset, i64 width) {
    i64 size = (i64)patch.expected.size();
    return offset <= size && size - offset >= width;
}

// "lui r, high" and "ori r, r, low" with a register other than zero.
static bool is_linked_pair(const u8* code) {
    u32 words[2] = {};
    // Builds two little-endian words: byte 5 goes into words[1], shifted by 8. All 8 bytes must be
    // there, so callers check the size first.
    for (u32 i = 0; i < 8; i++) words[i / 4] |= (u32)code[i] << i % 4 * 8;
    u32 target = words[0] >> 16 & 31;
    // The low halves, which hold the immediates, are not compared. For register 4 the upper halves
    // have to be 0x3C04 and 0x3484; a second instruction that reads or writes another register
    // fails.
    return target && words[0] >> 21 == 0x0F << 5 && words[1] >> 16 == (0x0D << 10 | target << 5 | target);
}

static void read_place(const toml::value& entry, ModPatch& patch) {
    std::string target = read_text(entry, "target");
    require(target == "main_exe" || target == "disc_raw" || target == "disc" || target == "disc_user",
            "patch target must be main_exe, disc_raw, or disc_user");
    bool in_memory = target == "main_exe";
    // Plain "disc" falls through to the last case and so means the same as "disc_raw".
    patch.target = in_memory               ? ModPatchTarget::main_exe
                   : target == "disc_user" ? ModPatchTarget::disc_user
                                           : ModPatchTarget::disc_raw;
    patch.address = read_integer(entry, in_memory ? "address" : "offset");
    // Later steps take the address modulo 4 or modulo the sector size and cast it to unsigned,
    // which needs a value of zero or more. The upper limit waits for check_place.
    require(patch.address >= 0, in_memory ? "patch address is negative" : "patch offset is negative");
}

static void read_whole_replacement(const toml::value& entry, const ModPackage&, ModPatch& patch) {
    // read_patch has already refused empty expected bytes, so equal length also rules out an empty
    // replacement.
    require(parse_hex_bytes(read_text(entry, "replace"), patch.replace) &&
                patch.replace.size() == patch.expected.size(),
            "patch expected/replace must be equal-length non-empty hex");
}

static void read_replace_from(const toml::value& entry, const ModPackage& package, ModPatch& patch) {
    require(package.format_version >= 2, "replace_from requires format_version 2");
    const toml::value& table = toml::find(entry, "replace_from");
    // Several of these fields are optional, so a misspelt name would otherwise go unnoticed and
    // leave the default in force.
    require_known_fields(table, "replace_from",
                         {"option", "encoding", "offset", "addend", "omit_when_default"});
    ModReplaceFrom& from = patch.replace_from;
    from.option = read_text(table, "option");
    std::string encoding = read_text(table, "encoding");
    from.offset = read_lenient(table, "offset", (i64)0);
    require(from.offset >= 0, "replace_from offset must not be negative");
    from.addend = read_lenient(table, "addend", (i64)0);
    from.omit_when_default = read_lenient(table, "omit_when_default", false);
    from.encoding = encoding_named(encoding, "replace_from encoding is unsupported");
    bool typed = from.encoding == ModValueEncoding::mips_lui_ori_u32;
    require(package.format_version >= 3 || (!typed && !from.omit_when_default),
            "typed MIPS encodings and omit_when_default require format_version 3");
    const ModOption* option = find_integer_option(package, patch, from.option);
    require(option, "replace_from must reference a same-feature integer option");
    require(fits_guard(patch, from.offset, rule_of(from.encoding).width),
            "replace_from value exceeds expected byte range");
    require(fits_encoding(*option, from.addend, from.encoding),
            "replace_from option range/addend does not fit encoding");
    if (!typed) return;
    // A guard of exactly 8 bytes with offset zero means that the pair fills the whole patch. This
    // also makes sure that is_linked_pair below has its 8 bytes to read.
    require(
        patch.target == ModPatchTarget::main_exe && patch.expected.size() == 8 && !from.offset &&
            !from.addend && patch.address % 4 == 0,
        "typed MIPS LUI/ORI encoding requires one aligned complete main_exe instruction pair at offset zero without an addend");
    require(is_linked_pair(patch.expected.data()),
            "typed MIPS encoding guard is not a linked LUI/ORI register pair");
}

// Answers the field's width.
static i64 read_option_field(const toml::value& entry, const ModPackage& package, const ModPatch& patch,
                             ModPatchField& field) {
    // read_field comes here if just one of option, encoding and addend is present, so a lone
    // addend ends at this test.
    require(find_key(entry, "option") && find_key(entry, "encoding"),
            "sparse dynamic field requires option and encoding");
    field.option = read_text(entry, "option");
    field.encoding =
        encoding_named(read_text(entry, "encoding"), "sparse dynamic field encoding is unsupported");
    field.addend = read_lenient(entry, "addend", (i64)0);
    const ModOption* option = find_integer_option(package, patch, field.option);
    require(option, "sparse dynamic field must reference a same-feature integer option");
    require(fits_encoding(*option, field.addend, field.encoding),
            "sparse dynamic field option range/addend does not fit encoding");
    // The guard's size is tested here although read_field tests it again, because is_linked_pair
    // reads 8 bytes before that later test is reached. Alignment counts for the sum: an address
    // that ends in 2 with offset 2 is accepted.
    if (field.encoding == ModValueEncoding::mips_lui_ori_u32)
        require(
            !field.addend && patch.target == ModPatchTarget::main_exe &&
                ((u64)patch.address + (u64)field.offset) % 4 == 0 && fits_guard(patch, field.offset, 8) &&
                is_linked_pair(patch.expected.data() + field.offset),
            "sparse typed MIPS field requires an aligned linked main_exe LUI/ORI guard without an addend");
    return rule_of(field.encoding).width;
}

using Ranges = std::map<i64, i64>; // first byte -> byte behind the last; none overlap

static void claim(Ranges& taken, i64 begin, i64 width) {
    // Since the stored ranges don't overlap, only the two neighbours matter. With 0 to 4 and 8 to
    // 10 taken, a claim of 4 bytes at 4 fits exactly between them, while 4 bytes at 6 would run
    // into the range at 8. A range that starts at the same byte counts as the previous one, and
    // its end refuses the claim.
    auto next = taken.upper_bound(begin);
    bool free = (next == taken.end() || next->first >= begin + width) &&
                (next == taken.begin() || std::prev(next)->second <= begin);
    require(free, "sparse patch fields overlap");
    taken[begin] = begin + width;
}

static void read_field(const toml::value& entry, const ModPackage& package, ModPatch& patch, Ranges& taken) {
    require_known_fields(entry, "sparse patch field", {"offset", "replace", "option", "encoding", "addend"});
    ModPatchField field;
    if (find_key(entry, "offset")) field.offset = read_integer(entry, "offset");
    require(field.offset >= 0, "sparse patch field offset must not be negative");
    bool literal = find_key(entry, "replace");
    bool from_option = find_key(entry, "option") || find_key(entry, "encoding") || find_key(entry, "addend");
    // Unequal flags mean exactly one form: both together fail, and so does a field with neither.
    require(literal != from_option,
            "sparse patch field requires exactly one of literal replace or option encoding");
    i64 width;
    if (literal) {
        require(parse_hex_bytes(read_text(entry, "replace"), field.replace) && !field.replace.empty(),
                "sparse patch literal field must be non-empty hex");
        width = (i64)field.replace.size();
    } else {
        width = read_option_field(entry, package, patch, field);
    }
    // Has to come before the claims, as it keeps their sum of offset and width within the guard's
    // size.
    require(fits_guard(patch, field.offset, width), "sparse patch field exceeds expected guard");
    // At offset 8 this takes bytes 8, 9, 12 and 13, so another field may still write 10 and 11. A
    // literal field never sets its encoding, so this test relies on the default being a different
    // one.
    if (field.encoding == ModValueEncoding::mips_lui_ori_u32) {
        claim(taken, field.offset, 2); // the immediates only
        claim(taken, field.offset + 4, 2);
    } else {
        claim(taken, field.offset, width);
    }
    patch.fields.push_back(std::move(field));
}

static void read_fields(const toml::value& entry, const ModPackage& package, ModPatch& patch) {
    require(package.format_version >= 4, "sparse patch fields require format_version 4");
    const toml::array& fields = toml::find(entry, "fields").as_array();
    require(!fields.empty(), "sparse patch fields must not be empty");
    // Lives for one patch: fields of the same patch may not overlap, while overlaps between
    // patches are not looked at here.
    Ranges taken;
    for (const toml::value& field : fields) read_field(field, package, patch, taken);
}

static void read_new_bytes(const toml::value& entry, const ModPackage& package, ModPatch& patch) {
    static const std::pair<const char*, void (*)(const toml::value&, const ModPackage&, ModPatch&)> forms[] =
        {{"replace", read_whole_replacement}, {"replace_from", read_replace_from}, {"fields", read_fields}};
    auto present = [&](const auto& form) { return find_key(entry, form.first) != nullptr; };
    // Exactly one match also guarantees that the search below finds a form to call.
    require(std::count_if(std::begin(forms), std::end(forms), present) == 1,
            "patch requires exactly one of replace, replace_from, or fields");
    std::find_if(std::begin(forms), std::end(forms), present)->second(entry, package, patch);
}

static void check_place(const ModPatch& patch) {
    i64 size = (i64)patch.expected.size();
    if (patch.target == ModPatchTarget::main_exe) {
        // The first test keeps the subtraction from going negative. A patch may end right at the
        // top of the address space: at 0xFFFFFFFE two bytes pass and three don't.
        require(patch.address <= 0xFFFFFFFF && size <= 0x100000000 - patch.address,
                "main_exe patch exceeds 32-bit guest address space");
        return;
    }
    i64 sector = sector_bytes(patch.target);
    // In a raw sector of 2352 bytes, two bytes at 2350 still fit and three don't. A patch longer
    // than a sector can't pass at any offset.
    require(patch.address % sector + size <= sector, "disc patch may not cross a sector boundary");
    require(patch.address / sector <= LAST_SECTOR, "disc patch LBA exceeds runtime index range");
}

static void read_when_integer(const toml::value& entry, const ModPackage& package, ModPatch& patch) {
    static constexpr const char* names[] = {"eq", "ne", "lt", "le", "gt", "ge"}; // by ModCompareOp
    const toml::value* table = find_key(entry, "when_integer");
    if (!table) return;
    require(package.format_version >= 4, "when_integer requires format_version 4");
    require_known_fields(*table, "when_integer", {"op", "value", "option"});
    patch.has_when_integer = true;
    ModWhenInteger& when = patch.when_integer;
    when.option = read_text(*table, "option");
    auto op = std::find(std::begin(names), std::end(names), read_text(*table, "op"));
    require(op != std::end(names), "when_integer op must be eq, ne, lt, le, gt, or ge");
    // The position in the list of names is the enum's value, so both must keep the same order.
    when.op = (ModCompareOp)(op - names);
    when.value = read_integer(*table, "value");
    const ModOption* option = find_integer_option(package, patch, when.option);
    require(option, "when_integer must reference a same-feature integer option");
    require(when.value >= option->min && when.value <= option->max,
            "when_integer value is outside option bounds");
    // An option only takes values on its steps, so equality with a value between two steps would
    // never change. With min 0 and step 5, "eq" 7 is refused, but "lt" 7 still divides the values
    // and is accepted.
    bool equality = when.op == ModCompareOp::eq || when.op == ModCompareOp::ne;
    require(!equality || is_on_step(when.value, option->min, option->step),
            "when_integer equality value is not selectable");
}

static ModPatch read_patch(const toml::value& entry, const ModPackage& package) {
    ModPatch patch;
    patch.feature = read_owner(entry, package, "patch");
    read_place(entry, patch);
    require(parse_hex_bytes(read_text(entry, "expected"), patch.expected) && !patch.expected.empty(),
            "patch expected must be non-empty hex");
    read_new_bytes(entry, package, patch);
    check_place(patch);
    // Without an order of its own, an entry gets its position in the manifest: the third patch
    // gets 2, since read_patches appends each patch only after it was read.
    patch.order = read_lenient(entry, "order", (i64)package.patches.size());
    patch.conditions = read_entry_conditions(entry, package.options, patch.feature, "patch");
    // This pair holds only the first condition; the full set is in conditions.
    if (!patch.conditions.empty()) std::tie(patch.when_option, patch.when_value) = *patch.conditions.begin();
    read_when_integer(entry, package, patch);
    return patch;
}

void read_patches(const toml::value& manifest, ModPackage& package) {
    for (const toml::value& entry : find_entries(manifest, "patch"))
        package.patches.push_back(read_patch(entry, package));
}
