#include "fs_processors/block_writer.h"

#include <condition_variable>
#include <mutex>

#include "fs_processors/job_queue.h"

namespace resizer {

namespace {

// More would only wait for each other: systems let one thread at a time write to a file.
constexpr uint32_t kWorkers = 2;
constexpr uint32_t kPiecesInFlight = 16;  // so that no worker waits for the next

}  // namespace

// Lets the pieces use a drive one after the other, unless it takes several calls at once.
class BlockWriter::Turns {
 public:
  explicit Turns(const Fdisk::SimpleDisk& drive) : at_once_(drive.TakesCallsAtOnce()) {}

  // Waits for the piece's turn. False when a piece before it failed.
  bool Await(uint64_t piece) {
    if (at_once_) return true;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ended_ || next_ == piece; });
    return !ended_;
  }

  void Pass() {
    if (at_once_) return;
    const std::lock_guard lock(mutex_);
    ++next_;
    changed_.notify_all();
  }

  void End() {
    const std::lock_guard lock(mutex_);
    ended_ = true;
    changed_.notify_all();
  }

 private:
  const bool at_once_;
  std::mutex mutex_;
  std::condition_variable changed_;
  uint64_t next_ = 0;
  bool ended_ = false;
};

struct BlockWriter::Piece : JobQueue::Job {
  uint64_t number = 0;
  Fill fill;
  std::vector<uint64_t> blocks;  // when empty, the sectors below
  uint64_t position = 0;
  uint64_t count = 0;

  void Write(FSProcessor& target, const uint8_t* buffer) const {
    if (!blocks.empty()) return target.WriteBlockList(blocks, buffer);
    target.WriteSectors(position, count, buffer);
    target.UpdateProgress();
  }
};

// Reads and writes with a buffer of its own, which stays in its processor's cache.
class BlockWriter::Worker : public JobQueue::Thread {
 public:
  explicit Worker(BlockWriter& writer) : writer_(writer) {}

  void Process(JobQueue::Job& job) override {
    try {
      Copy(static_cast<const Piece&>(job));
    } catch (...) {
      writer_.reading_->End();
      writer_.writing_->End();
      throw;
    }
  }

  std::unique_ptr<Thread> Clone() override {
    if (++clones_ == kWorkers) return nullptr;
    return std::make_unique<Worker>(writer_);
  }

 private:
  void Copy(const Piece& piece) {
    if (buffer_.size() == 0) buffer_ = AlignedBuffer(writer_.buffer_size_);
    if (!writer_.reading_->Await(piece.number)) return;
    piece.fill(buffer_);
    writer_.reading_->Pass();
    if (!writer_.writing_->Await(piece.number)) return;
    piece.Write(writer_.target_, buffer_.data());
    writer_.writing_->Pass();
  }

  BlockWriter& writer_;
  AlignedBuffer buffer_;
  uint32_t clones_ = 0;
};

uint64_t BlockWriter::PieceBytes(const FSProcessor& target, const Fdisk::SimpleDisk* source) {
  const Fdisk::SimpleDisk* drive = target.info().drive;
  const bool at_once = source != drive && source->TakesCallsAtOnce() && drive->TakesCallsAtOnce();
  return at_once ? 1 << 18 : 1 << 20;
}

BlockWriter::BlockWriter(FSProcessor& target, const Fdisk::SimpleDisk* source, size_t buffer_size)
    : target_(target), buffer_size_(buffer_size) {
  if (source == target.info().drive) {
    buffer_ = AlignedBuffer(buffer_size);
    return;
  }
  reading_ = std::make_unique<Turns>(*source);
  writing_ = std::make_unique<Turns>(*target.info().drive);
  queue_ = std::make_unique<StandaloneJobQueue>(std::make_unique<Worker>(*this), kPiecesInFlight);
}

BlockWriter::~BlockWriter() = default;

void BlockWriter::WriteBlocks(std::vector<uint64_t> blocks, Fill fill) {
  if (blocks.empty()) return;
  auto piece = std::make_unique<Piece>();
  piece->blocks = std::move(blocks);
  piece->fill = std::move(fill);
  Submit(std::move(piece));
}

void BlockWriter::WriteSectors(uint64_t position, uint64_t count, Fill fill) {
  auto piece = std::make_unique<Piece>();
  piece->position = position;
  piece->count = count;
  piece->fill = std::move(fill);
  Submit(std::move(piece));
}

void BlockWriter::Submit(std::unique_ptr<Piece> piece) {
  if (!queue_) {
    piece->fill(buffer_);
    return piece->Write(target_, buffer_.data());
  }
  piece->number = submitted_++;
  queue_->controller().Wait(1);
  queue_->Push(std::move(piece));
}

void BlockWriter::Finish() {
  if (queue_) queue_->controller().WaitAll();
}

}  // namespace resizer
