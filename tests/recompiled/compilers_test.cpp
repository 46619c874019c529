// Generated C is for every C compiler that a player may have.
#include <cstdlib>
#include <gtest/gtest.h>
#include <string>

TEST(GeneratedCode, CompilesWithEveryCompilerThatIsHere) {
    for (const std::string compiler : {"gcc -Wall -Wextra -Werror", "clang -Wall -Wextra -Werror", "tcc"}) {
        const std::string name = compiler.substr(0, compiler.find(' '));
        if (system(("command -v " + name + " >/dev/null").c_str()) != 0) continue;
        for (const char* const file : {FORMS_FOLDER "/forms_module_3.c", LAYOUT_B_FOLDER "/layout_b_1.c"}) {
            const std::string command = compiler + " -std=gnu11 -I" SOURCE_FOLDER "/runtime -c " + file +
                                        " -o " OUT_FOLDER "/generated.o";
            EXPECT_EQ(system(command.c_str()), 0) << command;
        }
    }
}
