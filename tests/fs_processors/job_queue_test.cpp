/*
 * Runs small functions as jobs to check the limit on jobs, their order, the way errors get back to
 * the producer, and the end of a queue. A producer calls Wait for room, then Push, and finally
 * WaitAll, which returns when the jobs are done or throws the error of one that failed. The jobs
 * refer to variables of the test, so these are declared before the queue and outlive its threads.
 */
#include "fs_processors/job_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <stdexcept>
#include <thread>
#include <vector>

#include "fs_processors/errors.h"
#include "tests/fixtures/code_of.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
struct Task : JobQueue::Job {
  explicit Task(std::function<void()> run_) : run(std::move(run_)) {}
  std::function<void()> run;
};

class Runner : public JobQueue::Thread {
 public:
  explicit Runner(bool clones) : clones_(clones) {}
  // The cast holds because each job pushed in these tests is a Task.
  void Process(JobQueue::Job& job) override { static_cast<Task&>(job).run(); }
  // A null pointer keeps the queue to the one thread it has. A clone can be cloned in turn.
  std::unique_ptr<JobQueue::Thread> Clone() override {
    return clones_ ? std::make_unique<Runner>(true) : nullptr;
  }

 private:
  const bool clones_;
};

void Push(StandaloneJobQueue& queue, std::function<void()> run) {
  queue.Push(std::make_unique<Task>(std::move(run)));
}

TEST(JobQueue, RunsEveryJobWithinItsLimit) {
  std::atomic<int> running = 0;
  std::atomic<int> most = 0;
  std::atomic<int> done = 0;
  StandaloneJobQueue queue(std::make_unique<Runner>(true), 4);
  for (int i = 0; i < 2000; ++i) {
    // Waits for room for one job. Without it the loop would soon outrun the workers, and Push
    // refuses a job when there is no room.
    queue.controller().Wait(1);
    Push(queue, [&] {
      const int now = ++running;
      // Raises `most` to `now` unless it is higher already. A failed exchange loads the present
      // value into `seen`, so the loop ends as soon as another thread has stored as much.
      for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
      }
      ++done;
      --running;
    });
  }
  queue.controller().WaitAll();
  EXPECT_EQ(done, 2000);
  EXPECT_LE(most, 4);
}

TEST(JobQueue, WorkerWithoutClonesKeepsTheOrder) {
  std::vector<int> order;  // no lock: one thread only
  StandaloneJobQueue queue(std::make_unique<Runner>(false), 8);
  for (int i = 0; i < 500; ++i) {
    queue.controller().Wait(1);
    // Takes `i` by value, as the loop has usually moved on when the job runs.
    Push(queue, [&order, i] { order.push_back(i); });
  }
  queue.controller().WaitAll();
  ASSERT_EQ(order.size(), 500u);
  EXPECT_TRUE(std::ranges::is_sorted(order));
}

// There is no later job that could bring the error to light.
TEST(JobQueue, ReportsAFailureOfTheLastJob) {
  for (const bool clones : {false, true}) {
    StandaloneJobQueue queue(std::make_unique<Runner>(clones), 4);
    Push(queue, [] { throw WriteError(Here()); });
    EXPECT_EQ(CodeOf([&] { queue.controller().WaitAll(); }), 0x70004u);
    // The error stays: after WaitAll has reported it, Push and Wait throw the same one.
    EXPECT_EQ(CodeOf([&] { Push(queue, [] {}); }), 0x70004u);
    EXPECT_EQ(CodeOf([&] { queue.controller().Wait(1); }), 0x70004u);
  }
}

TEST(JobQueue, FailureWakesAWaitingProducer) {
  StandaloneJobQueue queue(std::make_unique<Runner>(false), 1);
  std::atomic<bool> waiting = false;
  // Holds the only place until the producer is about to wait. Whether the job fails just before or
  // during that wait, Wait must throw instead of waiting for room.
  Push(queue, [&] {
    while (!waiting) std::this_thread::yield();
    throw std::bad_alloc();
  });
  waiting = true;
  EXPECT_EQ(CodeOf([&] { queue.controller().Wait(1); }), 0x70002u);
}

TEST(JobQueue, ForeignExceptionsBecomeErrors) {
  StandaloneJobQueue queue(std::make_unique<Runner>(false), 1);
  Push(queue, [] { throw std::runtime_error("from a callback"); });
  EXPECT_EQ(CodeOf([&] { queue.controller().WaitAll(); }), 0x70001u);
}

TEST(JobQueue, DropsWhatWasNotBegunWhenItEnds) {
  std::atomic<bool> begun = false;
  std::atomic<bool> ending = false;
  std::atomic<int> later = 0;
  {
    StandaloneJobQueue queue(std::make_unique<Runner>(false), 4);
    Push(queue, [&] {
      begun = true;
      while (!ending) std::this_thread::yield();
      // Long enough for the end below to have emptied the queue.
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    });
    while (!begun) std::this_thread::yield();
    // The only worker is busy with the first job, so these three can do no more than queue, and
    // they fill the limit of 4.
    for (int i = 0; i < 3; ++i) Push(queue, [&] { ++later; });
    ending = true;
  }
  EXPECT_EQ(later, 0);
}

TEST(JobQueue, RefusesMisuse) {
  std::atomic<bool> go = false;
  StandaloneJobQueue queue(std::make_unique<Runner>(false), 2);
  // Room for three can never come about with a limit of 2, so this is refused at once instead of
  // waiting forever.
  EXPECT_EQ(CodeOf([&] { queue.controller().Wait(3); }), 0x70001u);
  const auto wait_for_go = [&] {
    while (!go) std::this_thread::yield();
  };
  // One may be running, two may be queued; a fourth finds no room at the latest.
  uint32_t refused = 0;
  // CodeOf gives 0 for a push that went through, and the loop stops at the first refusal.
  for (int i = 0; i < 4 && refused == 0; ++i) refused = CodeOf([&] { Push(queue, wait_for_go); });
  EXPECT_EQ(refused, 0x70001u);
  // Must come before WaitAll, as the accepted jobs spin until it is set.
  go = true;
  queue.controller().WaitAll();  // the refused job is not counted
}

// Two stages share one controller, as a restore's decompression and writing do.
TEST(JobQueue, StagesShareAController) {
  JobQueue::Controller controller(4);
  std::atomic<int> written = 0;
  // The second stage is declared first because jobs of the first push into it, and it thus ends
  // after the first. The controller outlives both.
  JobQueue second(std::make_unique<Runner>(false), controller);
  JobQueue first(std::make_unique<Runner>(true), controller);
  for (int i = 0; i < 1000; ++i) {
    controller.Wait(1);
    // The inner job is pushed while the outer one still runs, so there is no moment between the
    // stages at which WaitAll could find nothing to do.
    first.Push(
        std::make_unique<Task>([&] { second.Push(std::make_unique<Task>([&] { ++written; })); }));
  }
  controller.WaitAll();
  EXPECT_EQ(written, 1000);
}

}  // namespace
}  // namespace resizer
