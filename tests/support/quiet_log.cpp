// Test programs only log warnings and errors: other messages of the engine would hide those of failed tests.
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
