// What the engine notes while all is well would hide what a failed test says.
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
