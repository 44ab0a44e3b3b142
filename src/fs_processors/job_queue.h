// Jobs on a few worker threads, with a limit on how many are in flight.
//
//   StandaloneJobQueue queue(std::make_unique<MyWorker>(), 8);
//   queue.controller().Wait(1);       // room for one more
//   queue.Push(std::move(job));
//   ...
//   queue.controller().WaitAll();     // everything done, or the first error thrown
//
// The first error of any worker ends the work: it is thrown by every later Push and Wait. A pass is
// complete only after WaitAll returned.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "kernel/errors/error.h"

namespace resizer {

class JobQueue {
 public:
  class Job {
   public:
    virtual ~Job() = default;
  };

  class Thread {
   public:
    virtual ~Thread() = default;
    virtual void Process(Job& job) = 0;  // may throw: that ends the work
    // Another worker of the same kind; null limits the queue to one.
    virtual std::unique_ptr<Thread> Clone() { return nullptr; }
  };

  // Counts jobs in flight. Several queues may share one; any thread may push, one may wait.
  class Controller {
   public:
    explicit Controller(uint32_t limit) : limit_(limit) {}

    void Wait(uint32_t count);  // until `count` more jobs fit
    void WaitAll() { Wait(limit_); }
    uint32_t limit() const { return limit_; }

   private:
    friend class JobQueue;
    void Add();  // throws the stored error instead
    void Release(uint32_t count);
    void Fail(Common::Error error);
    bool has_failed();

    const uint32_t limit_;
    std::mutex mutex_;
    std::condition_variable changed_;
    uint32_t pending_ = 0;
    bool waiting_ = false;
    Common::Error error_;
  };

  // `controller` outlives the queue.
  JobQueue(std::unique_ptr<Thread> worker, Controller& controller);
  JobQueue(const JobQueue&) = delete;
  JobQueue& operator=(const JobQueue&) = delete;
  ~JobQueue() { Shutdown(); }

  // The caller has waited for room.
  void Push(std::unique_ptr<Job> job);

  // Drops the jobs that no worker has begun, and joins the workers.
  void Shutdown();

 private:
  void Enqueue(std::unique_ptr<Job> job);
  std::unique_ptr<Job> TakeJob();  // waits for one; null after Shutdown
  void Run(Thread& worker);

  Controller& controller_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::unique_ptr<Job>> jobs_;
  bool shutdown_ = false;
  std::vector<std::unique_ptr<Thread>> workers_;
  std::vector<std::thread> threads_;
};

// A queue that owns its controller.
class StandaloneJobQueue {
 public:
  StandaloneJobQueue(std::unique_ptr<JobQueue::Thread> worker, uint32_t limit)
      : controller_(limit), queue_(std::move(worker), controller_) {}

  JobQueue::Controller& controller() { return controller_; }
  void Push(std::unique_ptr<JobQueue::Job> job) { queue_.Push(std::move(job)); }

 private:
  JobQueue::Controller controller_;
  JobQueue queue_;
};

}  // namespace resizer
