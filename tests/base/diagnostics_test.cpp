// Whatever the parts put into the diagnostics file, it stays one JSON object.
#include "base/diagnostics.h"

#include "support/json.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

// The text is parsed as a file and then checked by one expression, so a missing comma or quote
// fails the test just as a wrong value does.
TEST(DiagnosticsFile, HoldsEveryKindOfValue) {
    Diagnostics out;
    const char* const none = nullptr;
    const u8 bytes[] = {0, 255};
    out.object(nullptr, [&] {
        // The text needs escapes for quote, line break and backslash. JSON has no infinity, so it
        // must come out as null, as the null string does.
        out.add("number", -1, "large", ~0ull, "truth", true, "address", Hex{0x80010000}, "text",
                "a \"b\"\n\\", "none", none, "bytes", bytes, "share", 0.25, "endless", INFINITY, "empty",
                std::vector<u32>{});
        // At most the newest 256 entries are listed, even if the ring holds 300: 1000 - 256 = 744
        // is the first.
        out.ring("ring", 1000, 300, [&](u64 n) { out.add("n", n); });
        out.ring("short", 2, 300, [&](u64 n) { out.add("n", n); });
        // The callback is offered 1 << 20 bytes and prints that number; one that returns 0 leaves
        // null behind.
        out.json("made", [](char* buffer, int size) { return snprintf(buffer, size, "[%d]", size); });
        out.json("missing", [](char*, int) { return 0; });
        out.members("members", [](char* buffer, int size) { return snprintf(buffer, size, "\"a\":1"); });
        out.list("list", [&] {
            out.add(nullptr, 1);
            out.object(nullptr, [] {});
        });
    });
    const TempFolder folder;
    EXPECT_TRUE(json_file_holds(
        folder.write("d.json", out.text),
        "d['number'] == -1 and d['large'] == 2**64 - 1 and d['truth'] is True and d['address'] == '0x80010000' and d['text'] == 'a ' + chr(34) + 'b' + chr(34) + chr(10) + chr(92) and d['none'] is None and d['bytes'] == [0, 255] and d['share'] == 0.25 and d['endless'] is None and d['empty'] == [] and d['ring']['total'] == 1000 and [r['n'] for r in d['ring']['newest']] == list(range(744, 1000)) and len(d['short']['newest']) == 2 and d['made'] == [1 << 20] and d['missing'] is None and d['members'] == {'a': 1} and d['list'] == [1, {}]"))
        << out.text;
}
