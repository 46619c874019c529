#include "base/set_aside.h"

#include "base/host_services.h"

bool set_file_aside(const std::filesystem::path& path, const char* title, const std::string& lost,
                    const std::string& remedy) {
    const std::filesystem::path aside = path.string() + ".bad";
    std::error_code error;
    std::filesystem::rename(path, aside, error); // replaces an older one
    const std::string place = error ? "The broken file was left at:\n" + path.string()
                                    : "The broken file was preserved as:\n" + aside.string();
    show_message(title, (lost + "\n\n" + place + "\n\n" + remedy).c_str());
    return !error;
}
