// restarting REPORT SOURCE: a program that, at its first start, installs its new version from SOURCE over
// itself and starts anew. Each start adds its version, the last byte of its file, to REPORT.
#include "updates/install_files.h"
#include "updates/restart.h"

#include "support/files.h"

int main(int count, char** words) {
    cvf::RememberLauncher(count, words);
    if (count != 3) return 2;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string before = read_file(words[1]);
    write_file(words[1], before + read_file(program).back());
    if (!before.empty()) return 0;
    const auto result = cvf::InstallFiles(words[2], program.parent_path(), {program.filename().string()}, {});
    return result.status == cvf::InstallFilesStatus::Ok && cvf::RestartSelf() ? 0 : 1;
}
