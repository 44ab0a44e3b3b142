/*
 * Turns amounts of finished work into positions between two bounds and passes them to a callback
 * on another thread. SetReceiver comes first, then Start for each phase; Update calls Step once
 * the amount exceeds a threshold, and Step queues a report and raises the threshold.
 */
#include "fs_processors/progress.h"

#include "fs_processors/job_queue.h"

namespace resizer {

namespace {

constexpr uint32_t kPositions = 1000;
constexpr uint32_t kReportsInFlight = 8;

struct Report : JobQueue::Job {
  Report(uint32_t position_, uint64_t amount_, uint64_t status_)
      : position(position_), amount(amount_), status(status_) {}

  uint32_t position;
  uint64_t amount;
  uint64_t status;
};

class Reporter : public JobQueue::Thread {
 public:
  explicit Reporter(ProgressCallback& callback) : callback_(callback) {}

  void Process(JobQueue::Job& job) override {
    const auto& report = static_cast<const Report&>(job);
    callback_.Report(report.position, kPositions, report.amount, report.status);
  }

 private:
  ProgressCallback& callback_;
};

}  // namespace

Progress::Progress() = default;

Progress::~Progress() {
  if (parent_counter_) *parent_counter_ += weight_ * done_;
}

void Progress::SetReceiver(ProgressCallback* callback, uint64_t* parent_counter, uint32_t start,
                           uint32_t end) {
  reports_.reset();
  callback_ = callback;
  parent_counter_ = parent_counter;
  start_ = start;
  end_ = end;
  done_ = 0;
  threshold_ = kNever;
}

void Progress::Start(uint64_t total, uint32_t weight) {
  done_ = 0;
  // Stays in force if there is no callback, no range or no work, so Step neither divides by zero
  // nor uses a missing queue.
  threshold_ = kNever;
  if (!callback_ || start_ >= end_ || total == 0) return;

  total_ = total;
  weight_ = weight;
  base_amount_ = parent_counter_ ? *parent_counter_ : 0;
  threshold_ = LastOfPosition(0);
  if (!reports_) {
    reports_ = std::make_unique<StandaloneJobQueue>(std::make_unique<Reporter>(*callback_),
                                                    kReportsInFlight);
  }
  // A range that begins later stays silent here, as its first position would repeat the end of the
  // range before.
  if (start_ == 0) Push(0);
}

void Progress::Step() {
  if (done_ >= total_) {
    threshold_ = kNever;
    Push(end_);
    // Waits until the queue is empty, so the callback has seen the final position before the work
    // goes on.
    reports_->controller().WaitAll();
    return;
  }
  const auto position = static_cast<uint32_t>(WideNumber{done_} * (end_ - start_) / total_);
  threshold_ = LastOfPosition(position);
  Push(start_ + position);
}

uint64_t Progress::LastOfPosition(uint32_t position) const {
  const uint32_t positions = end_ - start_;
  // Rounds up and takes one off. With 2500 units and 1000 positions, position 0 lasts up to 2
  // units, and the third one leads to position 1. For the last position the result is total_ - 1,
  // so finishing always triggers a report.
  return (WideNumber{total_} * (position + 1) + positions - 1) / positions - 1;
}

void Progress::Push(uint32_t position) {
  reports_->controller().Wait(1);
  reports_->Push(std::make_unique<Report>(position, base_amount_ + weight_ * done_, GetStatus()));
}

}  // namespace resizer
