#include "Support/ReplaceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

namespace {

/// What links lead to, whether it exists or not.
std::string FollowLinks(std::filesystem::path path) {
    constexpr int most = 40;  // as the system does
    std::error_code error;
    for (int i = 0; i < most && std::filesystem::is_symlink(path, error); ++i)
        path = path.parent_path() / std::filesystem::read_symlink(path, error);
    return path.string();
}

/// Closes the file.
bool Write(int file, const std::string& content, bool forGood) {
    std::size_t done = 0;
    while (done < content.size()) {
        const ssize_t written = ::write(file, content.data() + done, content.size() - done);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) break;
        done += static_cast<std::size_t>(written);
    }
    const bool isKept = done == content.size() && (!forGood || ::fsync(file) == 0);
    return ::close(file) == 0 && isKept;
}

}  // namespace

bool ReplaceFile(const std::string& path, const std::string& content) {
    struct stat former {};
    const bool exists = ::stat(path.c_str(), &former) == 0;
    // An open pipe has no other name than /dev/stdout or the like.
    const std::string target = exists && !S_ISREG(former.st_mode) ? path : FollowLinks(path);
    const auto writeInPlace = [&] {
        const int file = ::open(target.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
        const bool isDone = file >= 0 && Write(file, content, false);
        if (file >= 0 && !isDone && !exists) ::unlink(target.c_str());
        return isDone;
    };
    // One that has several names would lose the others.
    if (!exists || !S_ISREG(former.st_mode) || former.st_nlink > 1) return writeInPlace();
    if (::access(target.c_str(), W_OK) != 0) return false;
    std::string beside = target + ".XXXXXX";
    const int file = ::mkstemp(beside.data());
    if (file < 0 && (errno == EACCES || errno == EPERM || errno == ENAMETOOLONG)) return writeInPlace();
    if (file < 0) return false;
    // Neither its owner nor his group may lose it.
    if (::fchown(file, former.st_uid, former.st_gid) != 0) {
        ::close(file);
        ::unlink(beside.c_str());
        return writeInPlace();
    }
    ::fchmod(file, former.st_mode & 07777);
    if (Write(file, content, true) && std::rename(beside.c_str(), target.c_str()) == 0) return true;
    ::unlink(beside.c_str());
    return false;
}
