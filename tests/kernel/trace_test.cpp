/*
 * Checks when a trace level counts as enabled, and captures standard error to compare one whole
 * line with what was asked for.
 */
#include "kernel/diagnostics/trace.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Kernel::UserMode::Diagnostics::TraceRedirector;

TEST(Trace, IsOffUntilALevelAndAnOutputAreEnabled) {
  TraceRedirector trace;
  EXPECT_FALSE(trace.IsEnabled(0));
  trace.Enable(~0u, 0);
  EXPECT_FALSE(trace.IsEnabled(3));
  // Bit n stands for level n. This call replaces the earlier mask, so level 2 is off again.
  trace.Enable(1 << 3, TraceRedirector::kStandardError);
  EXPECT_TRUE(trace.IsEnabled(3));
  EXPECT_FALSE(trace.IsEnabled(2));
}

TEST(Trace, WritesTheWholeLineWithItsPlace) {
  TraceRedirector trace;
  trace.Enable(1, TraceRedirector::kStandardError);
  // The percent sign shows that the message is not used as a format, and the length that it is not
  // cut.
  const std::string message = "volume: 100%s " + std::string(3000, 'x') + "\n";

  testing::internal::CaptureStderr();
  trace.Write({"Error:", "win\\api/handle", "Kernel::Api::Close", 31}, message);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[] Error:handle(31):Close: " + message);
}

}  // namespace
