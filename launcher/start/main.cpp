#include "built_game.h"
#include "start/launcher.h"

int main(int count, char** words) {
    return cvf::hub::RunLauncher(cvf::hub::PindleDashmire(built_discs, built_game, built_lacking), count,
                                 words);
}
