/*
 * Checks that Progress turns amounts of work into positions from 0 to 1000, each reported once and
 * in order, and adds the work to a total of its parent.
 */
#include "fs_processors/progress.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace resizer {
namespace {

struct Report {
  uint32_t position;
  uint64_t amount;
};

class Recorder : public ProgressCallback {
 public:
  void Report(uint32_t position, uint32_t positions, uint64_t amount, uint64_t) override {
    EXPECT_EQ(positions, 1000u);
    reports.push_back({position, amount});
  }
  // The name is qualified because inside the class Report means the method.
  std::vector<resizer::Report> reports;
};

TEST(Progress, ReportsEachThousandthOnceAndInOrder) {
  for (const uint64_t total :
       {uint64_t{1}, uint64_t{7}, uint64_t{1000}, uint64_t{123457}, ~uint64_t{0}}) {
    SCOPED_TRACE(total);
    Recorder recorder;
    uint64_t parent = 10;
    {
      Progress progress;
      progress.SetReceiver(&recorder, &parent);
      progress.Start(total, 1);
      const uint64_t step = total / 5000 + 1;
      // The bound is a multiple of step, so done meets it exactly and cannot wrap even for the
      // largest total.
      for (uint64_t done = 0; done < total - total % step; done += step) progress.Update(done);
      progress.Update(total);
      // The end of a phase waits for its reports.
      ASSERT_FALSE(recorder.reports.empty());
      EXPECT_EQ(recorder.reports.back().position, 1000u);
      EXPECT_EQ(recorder.reports.back().amount, total + 10);
    }
    EXPECT_EQ(parent, total + 10);
    EXPECT_EQ(recorder.reports.front().position, 0u);
    for (size_t i = 1; i < recorder.reports.size(); ++i) {
      ASSERT_GT(recorder.reports[i].position, recorder.reports[i - 1].position);
    }
    // Small totals report each unit, 7 giving 8 reports with the one at 0.
    EXPECT_EQ(recorder.reports.size(), std::min<uint64_t>(total, 1000) + 1);
  }
}

}  // namespace
}  // namespace resizer
