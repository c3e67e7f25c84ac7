// Gives each test program its own folder for testing::TempDir(), because many of these programs run at the same time.
// The folder is deleted when the program ends.
#include <cstdlib>
#include <filesystem>
#include <string>
#include <unistd.h>

// Constructed before all other global objects, because some of them contain paths in this folder.
[[gnu::init_priority(101)]] static const struct TemporaryFolder
{
    TemporaryFolder()
    {
        std::filesystem::create_directory(path);
        setenv("TEST_TMPDIR", (path + "/").c_str(), 1);
    }
    ~TemporaryFolder()
    {
        if (getpid() == testProcess) // not in a child that a test has forked
            std::filesystem::remove_all(path);
    }

    const pid_t testProcess = getpid();
    const std::string path = std::filesystem::temp_directory_path() / ("zirk_tests_" + std::to_string(testProcess));
} gTemporaryFolder;
