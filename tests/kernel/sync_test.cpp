/*
 * Exercises the critical section and the semaphore with real threads, and checks the codes of the
 * errors that a semaphore throws at its limit. The threaded tests finish only if no wake-up is
 * lost; otherwise a join or a wait hangs.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "kernel/errors/status.h"
#include "kernel/sync/critical_section.h"
#include "kernel/sync/semaphore.h"

namespace {

constinit CriticalSection section;

TEST(CriticalSection, ExcludesOthersUntilItsOwnerHasLeftAsOftenAsItEntered) {
  int value = 0;
  section.Enter();
  section.Enter();
  std::thread other([&] {
    CriticalSectionGuard guard(section);
    EXPECT_EQ(value, 2);
  });
  value = 1;
  section.Leave();
  // One Leave is still owed here. The yield gives the other thread a chance to enter too early,
  // and it would then see 1 instead of 2.
  std::this_thread::yield();
  value = 2;
  section.Leave();
  other.join();
}

// The error that `action` throws: its code and its status.
template <typename Action>
std::pair<uint32_t, uint32_t> Failure(Action action) {
  try {
    action();
  } catch (const Common::Error& error) {
    return {error.Code(), HostResult(error)};
  }
  // An action that throws nothing gives the pair 0, 0, which matches none of the expected errors.
  return {};
}

TEST(Semaphore, HandsOutWhatWasReleased) {
  Semaphore work(1);
  Semaphore done(0);
  std::vector<std::thread> workers;
  for (int i = 0; i < 4; ++i) {
    workers.emplace_back([&] {
      for (int j = 0; j < 100; ++j) {
        work.Wait();
        done.Release();
      }
    });
  }
  // The workers wait 4 * 100 = 400 times, and the permits add up to the same: 1 from the start, 0
  // and 199 here, and 200 single ones.
  work.ReleaseN(0);
  work.ReleaseN(199);
  for (int i = 0; i < 200; ++i) work.Release();
  for (int i = 0; i < 400; ++i) done.Wait();
  for (std::thread& worker : workers) worker.join();
}

TEST(Semaphore, RefusesToGoOverItsMaximum) {
  EXPECT_EQ(Failure([] { Semaphore(Semaphore::kMaximumCount + 1); }), std::pair(20u, 87u));

  Semaphore semaphore(Semaphore::kMaximumCount - 1);
  EXPECT_EQ(Failure([&] { semaphore.ReleaseN(2); }), std::pair(21u, 298u));
  semaphore.Release();  // the failed call added nothing
  EXPECT_EQ(Failure([&] { semaphore.Release(); }), std::pair(21u, 298u));
}

}  // namespace
