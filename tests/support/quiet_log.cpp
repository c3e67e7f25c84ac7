// Test programs only log warnings and errors: the engine's other messages would hide the messages of failed tests.
#include "support/log_capture.h"

#include <gtest/gtest.h>

namespace
{
class QuietLog : public testing::Environment
{
    void SetUp() override { logWarningsOnly(); }
};
const testing::Environment *const gQuietLog = testing::AddGlobalTestEnvironment(new QuietLog);
} // namespace
