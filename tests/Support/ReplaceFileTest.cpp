#include "Support/ReplaceFile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <string>
#include <vector>

namespace {

/// Who shares a file with his team does so after each save.
TEST(ReplaceFile, LeavesAFileToItsGroup) {
    const std::string path = std::filesystem::temp_directory_path() / ("team" + std::to_string(::getpid()));
    ASSERT_TRUE(ReplaceFile(path, "old"));
    std::vector<gid_t> groups(100);
    groups.resize(static_cast<std::size_t>(std::max(0, ::getgroups(100, groups.data()))));
    groups.push_back(::getegid() + 1);  // for who may give files away
    for (const gid_t group : groups) {
        if (::chown(path.c_str(), static_cast<uid_t>(-1), group) != 0) continue;
        ::chmod(path.c_str(), 0664);
        EXPECT_TRUE(ReplaceFile(path, "new"));
        struct stat status {};
        ::stat(path.c_str(), &status);
        EXPECT_EQ(status.st_gid, group);
        EXPECT_EQ(status.st_mode & 0777, 0664u);
    }
    std::filesystem::remove(path);
}

}  // namespace
