/*
 * Reads the library's own sources as text and checks rules that a compiler does not enforce: which
 * folder may include which, who reads the environment or prints, and whether the collecting header
 * is complete. FloorOf turns a path into a rank, and the two include tests compare the rank of a
 * file with that of each header it names. Everything works line by line with regular expressions,
 * so text in comments can match too.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <regex>
#include <string>
#include <vector>

// The library is built in floors. A file may include only headers of its own floor or of floors below it. Everybody may
// hand public objects to the host, whose headers stand beside the building.

namespace {

namespace fs = std::filesystem;

// The position in this list is the rank, so moving a name changes what is allowed. A new folder
// must be added here, or its headers fail the test as lying on no floor.
const std::vector<std::string> floorsFromTheGroundUp = {
    "Support", "Frame",     "Numerics",  "Shapes",  "GeometryOps", "FunctionGraph", "Model",
    "Joint",   "Equations", "Collision", "Solvers", "Driver",      "Deformables",   "Facades"};

// Public headers all share one folder, so they are ranked through the map; other paths are ranked
// by their first folder. "Shapes/Curves/VEQDynCurve.h" gives 3, and a path of a foreign library
// such as "gtest/gtest.h" gives -1, which is below every floor and so may be included anywhere.
int FloorOf(const fs::path& header, const std::map<std::string, int>& publicHeaders) {
    if (header.parent_path().filename() == "TYVDynamics") {
        const auto found = publicHeaders.find(header.stem());
        return found == publicHeaders.end() ? 0 : found->second;  // without a source file it stands on the ground
    }
    const auto floor = std::find(floorsFromTheGroundUp.begin(), floorsFromTheGroundUp.end(), *header.begin());
    return floor == floorsFromTheGroundUp.end() ? -1 : static_cast<int>(floor - floorsFromTheGroundUp.begin());
}

TEST(Floors, HeadersIncludeOnlyTheirOwnFloorAndThoseBelow) {
    const fs::path root = SOURCE_FOLDER;
    // A public header belongs to the floor where its source file is.
    std::map<std::string, int> publicHeaders;
    std::vector<fs::path> headers;
    for (const auto& entry : fs::recursive_directory_iterator(root / "src")) {
        const fs::path file = fs::relative(entry.path(), root / "src");
        // The map has to be complete before any header is ranked, which is why the includes are
        // examined in a second loop.
        if (file.extension() == ".cpp") publicHeaders[file.stem()] = FloorOf(file, {});
        if (file.extension() == ".h") headers.push_back(entry.path());
    }
    for (const auto& entry : fs::recursive_directory_iterator(root / "include")) {
        if (entry.path().extension() == ".h") headers.push_back(entry.path());
    }
    // A wrong root folder would leave the loop below with little or nothing to check, and the test
    // would pass without meaning.
    ASSERT_GT(headers.size(), 10u);

    // Demands a slash in the name, so standard headers such as <vector> are passed over.
    const std::regex include(R"re(^\s*#\s*include\s+["<]([^">]+/[^">]+\.h)[">])re");
    for (const fs::path& header : headers) {
        const bool isPublic = header.parent_path().filename() == "TYVDynamics";
        if (isPublic && header.filename() == "TYVDynamics.h") continue;  // includes them all
        const int floor = FloorOf(isPublic ? header : fs::relative(header, root / "src"), publicHeaders);
        ASSERT_GE(floor, 0) << header << " lies on no floor";
        std::ifstream text(header);
        for (std::string line; std::getline(text, line);) {
            std::smatch match;
            if (!std::regex_search(line, match, include)) continue;
            const fs::path included = match[1].str();
            const int other = FloorOf(included, publicHeaders);
            // Headers from outside the library have the rank -1 and are exempt here.
            if (isPublic && other >= 0) {
                EXPECT_EQ(included.parent_path().filename(), "TYVDynamics")
                    << header << " is for hosts, who do not have " << included;
            }
            EXPECT_LE(other, floor) << header << " includes " << included << " of a higher floor";
        }
    }
}

TEST(Environment, IsReadByTheNamesOfTheTable) {
    const std::regex unlisted(R"re((getenv|VEQTYVGetEnv[IF]?)\(")re");
    for (const auto& entry : fs::recursive_directory_iterator(fs::path(SOURCE_FOLDER) / "src")) {
        std::ifstream text(entry.path());
        for (std::string line; std::getline(text, line);)
            EXPECT_FALSE(std::regex_search(line, unlisted)) << entry.path() << ": " << line;
    }
}

TEST(Floors, FilesIncludeOnlyTheirOwnFloorAndThoseBelow) {
    const fs::path source = fs::path(SOURCE_FOLDER) / "src";
    // The delimiter re is needed because the pattern itself contains a closing parenthesis
    // followed by a quote.
    const std::regex include(R"re(^\s*#\s*include\s+"([^"]+)")re");
    for (const auto& entry : fs::recursive_directory_iterator(source)) {
        if (entry.path().extension() != ".cpp") continue;
        const int floor = FloorOf(fs::relative(entry.path(), source), {});
        std::ifstream text(entry.path());
        for (std::string line; std::getline(text, line);) {
            std::smatch match;
            const bool isInclude = std::regex_search(line, match, include);
            // Includes of public headers get rank 0 here, as the map is empty. Other lines count
            // as 0 too, so a source file in an unlisted folder, with rank -1, fails at its first
            // line.
            EXPECT_LE(isInclude ? FloorOf(match[1].str(), {}) : 0, floor) << entry.path() << ": " << line;
        }
    }
}

TEST(StandardOutput, IsWrittenToByOneFunction) {
    // The name must follow std:: directly, so std::fprintf does not match.
    const std::regex other(R"re(std::(printf|puts|putchar)\()re");
    for (const auto& entry : fs::recursive_directory_iterator(fs::path(SOURCE_FOLDER) / "src")) {
        std::ifstream text(entry.path());
        for (std::string line; std::getline(text, line);)
            EXPECT_FALSE(std::regex_search(line, other)) << entry.path() << ": " << line;
    }
}

TEST(PublicHeaders, AreAllIncludedInOne) {
    const fs::path folder = fs::path(SOURCE_FOLDER) / "include/TYVDynamics";
    std::ifstream file(folder / "TYVDynamics.h");
    const std::string all(std::istreambuf_iterator<char>(file), {});
    for (const auto& entry : fs::directory_iterator(folder)) {
        const std::string name = entry.path().filename();
        // The collecting header cannot be expected to include itself.
        EXPECT_TRUE(name == "TYVDynamics.h" || all.find("<TYVDynamics/" + name + ">") != std::string::npos) << name;
    }
}

}  // namespace
