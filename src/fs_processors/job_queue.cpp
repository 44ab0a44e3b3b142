#include "fs_processors/job_queue.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

constexpr uint32_t kMostWorkers = 64;

}  // namespace

void JobQueue::Controller::Wait(uint32_t count) {
  if (count > limit_) {
    ThrowInternalError(Here(), "Internal error: queue wait count is too big");
  }
  std::unique_lock lock(mutex_);
  if (waiting_) ThrowInternalError(Here(), "Internal error: parallel queue wait is not supported");
  waiting_ = true;
  changed_.wait(lock, [&] { return error_ || pending_ + count <= limit_; });
  waiting_ = false;
  if (error_) throw error_;
}

void JobQueue::Controller::Add() {
  const std::lock_guard lock(mutex_);
  if (error_) throw error_;
  ++pending_;
}

void JobQueue::Controller::Release(uint32_t count) {
  const std::lock_guard lock(mutex_);
  pending_ -= count;
  changed_.notify_one();
}

void JobQueue::Controller::Fail(Common::Error error) {
  const std::lock_guard lock(mutex_);
  if (!error_) error_ = std::move(error);
  changed_.notify_one();
}

bool JobQueue::Controller::has_failed() {
  const std::lock_guard lock(mutex_);
  return static_cast<bool>(error_);
}

JobQueue::JobQueue(std::unique_ptr<Thread> worker, Controller& controller)
    : controller_(controller) {
  // Two at least, as one may wait for a drive.
  const uint32_t most = std::min(
      {controller.limit(), std::max(2u, std::thread::hardware_concurrency()), kMostWorkers});
  workers_.push_back(std::move(worker));
  while (workers_.size() < most) {
    std::unique_ptr<Thread> clone = workers_.front()->Clone();
    if (!clone) break;
    workers_.push_back(std::move(clone));
  }

  threads_.reserve(workers_.size());
  try {
    for (const auto& each : workers_) threads_.emplace_back([this, &each] { Run(*each); });
  } catch (...) {
    // The system is short of threads; those that it gave do the work.
    if (threads_.empty()) throw NotEnoughMemory(Here());
  }
}

void JobQueue::Push(std::unique_ptr<Job> job) {
  controller_.Add();
  try {
    Enqueue(std::move(job));
  } catch (...) {
    controller_.Release(1);
    throw;
  }
  changed_.notify_one();
}

void JobQueue::Enqueue(std::unique_ptr<Job> job) {
  const std::lock_guard lock(mutex_);
  if (shutdown_) ThrowInternalError(Here(), "Internal error: queue shutdown in progress");
  if (jobs_.size() >= controller_.limit()) {
    ThrowInternalError(Here(), "Internal error: queue overflowed");
  }
  jobs_.push_back(std::move(job));
}

std::unique_ptr<JobQueue::Job> JobQueue::TakeJob() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return shutdown_ || !jobs_.empty(); });
  if (shutdown_) return nullptr;
  std::unique_ptr<Job> job = std::move(jobs_.front());
  jobs_.pop_front();
  return job;
}

void JobQueue::Run(Thread& worker) {
  while (std::unique_ptr<Job> job = TakeJob()) {
    if (controller_.has_failed()) return;
    Common::Error error = CatchErrors([&] { worker.Process(*job); });
    job.reset();
    if (error) return controller_.Fail(std::move(error));
    controller_.Release(1);
  }
}

void JobQueue::Shutdown() {
  {
    const std::lock_guard lock(mutex_);
    shutdown_ = true;
  }
  changed_.notify_all();
  // Nobody else looks at the jobs from here on. Even an empty deque takes memory, so they go where
  // they are.
  controller_.Release(jobs_.size());
  jobs_.clear();
  for (std::thread& thread : threads_) thread.join();
  threads_.clear();
}

}  // namespace resizer
