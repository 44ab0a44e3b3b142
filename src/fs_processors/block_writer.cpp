#include "fs_processors/block_writer.h"

namespace resizer {

namespace {

constexpr uint32_t kBuffers = 4;

}  // namespace

struct BlockWriter::Write : JobQueue::Job {
  const uint8_t* buffer = nullptr;
  std::vector<uint64_t> blocks;  // when empty, the sectors below
  uint64_t position = 0;
  uint64_t count = 0;

  void Perform(FSProcessor& target) const {
    if (!blocks.empty()) return target.WriteBlockList(blocks, buffer);
    target.WriteSectors(position, count, buffer);
    target.progress().Update(target.written_sectors());
  }
};

// Only one, so that writes are done in their order and the oldest buffer is free first.
class BlockWriter::Worker : public JobQueue::Thread {
 public:
  explicit Worker(FSProcessor& target) : target_(target) {}
  void Process(JobQueue::Job& job) override { static_cast<const Write&>(job).Perform(target_); }

 private:
  FSProcessor& target_;
};

BlockWriter::BlockWriter(FSProcessor& target, const Fdisk::SimpleDisk* source, size_t buffer_size)
    : target_(target) {
  const bool at_once = source == target.info().drive;
  for (uint32_t i = 0; i < (at_once ? 1 : kBuffers); ++i) buffers_.emplace_back(buffer_size);
  if (!at_once) {
    queue_ = std::make_unique<StandaloneJobQueue>(std::make_unique<Worker>(target), kBuffers);
  }
}

std::span<uint8_t> BlockWriter::NextBuffer() {
  if (queue_) queue_->controller().Wait(1);
  return buffers_[current_];
}

void BlockWriter::WriteBlocks(std::vector<uint64_t> blocks) {
  if (blocks.empty()) return;
  Write write;
  write.blocks = std::move(blocks);
  Submit(std::move(write));
}

void BlockWriter::WriteSectors(uint64_t position, uint64_t count) {
  Write write;
  write.position = position;
  write.count = count;
  Submit(std::move(write));
}

void BlockWriter::Submit(Write write) {
  write.buffer = buffers_[current_].data();
  if (!queue_) return write.Perform(target_);
  queue_->Push(std::make_unique<Write>(std::move(write)));
  current_ = (current_ + 1) % buffers_.size();
}

void BlockWriter::Finish() {
  if (queue_) queue_->controller().WaitAll();
}

}  // namespace resizer
