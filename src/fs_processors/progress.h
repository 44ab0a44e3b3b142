// Progress of one phase of work, reported to a caller's callback in steps of a thousandth.
//
// The callback runs on a thread of its own, in order; the work waits for it only at the end of a
// phase. Without a callback nothing is made and nothing is reported.
#pragma once

#include <cstdint>
#include <memory>

namespace resizer {

class StandaloneJobQueue;

class ProgressCallback {
 public:
  virtual ~ProgressCallback() = default;
  // `position` of `positions`; `amount` is the work done in all phases so far, mostly in bytes.
  virtual void Report(uint32_t position, uint32_t positions, uint64_t amount, uint64_t status) = 0;
};

class Progress {
 public:
  Progress();
  virtual ~Progress();  // adds what was done to the parent counter

  // Both may be null and outlive the progress. The positions of its phases run from `start` to
  // `end`.
  void SetReceiver(ProgressCallback* callback, uint64_t* parent_counter, uint32_t start = 0,
                   uint32_t end = 1000);

  // Begins a phase of `total` units, each worth `weight`. Nothing of it is done yet.
  void Start(uint64_t total, uint32_t weight);

  // `done` units of the phase so far. One comparison, unless a report is due. An error that the
  // callback threw is thrown by the next report.
  void Update(uint64_t done) {
    done_ = done;
    if (done > threshold_) Step();
  }

 protected:
  virtual uint64_t GetStatus() { return 0; }  // sent with every report

 private:
  using WideNumber = unsigned __int128;  // for products of two amounts

  void Step();
  void Push(uint32_t position);
  uint64_t LastOfPosition(uint32_t position) const;  // the most that may be done at it

  static constexpr uint64_t kNever = ~uint64_t{0};

  ProgressCallback* callback_ = nullptr;
  uint64_t* parent_counter_ = nullptr;
  uint32_t start_ = 0;
  uint32_t end_ = 1000;
  uint64_t base_amount_ = 0;
  std::unique_ptr<StandaloneJobQueue> reports_;
  uint64_t total_ = 0;
  uint32_t weight_ = 0;
  uint64_t done_ = 0;
  uint64_t threshold_ = kNever;  // the next report is due above it
};

}  // namespace resizer
