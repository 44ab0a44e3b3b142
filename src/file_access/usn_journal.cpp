#include "file_access/usn_journal.h"

#include <algorithm>
#include <utility>

#include "file_access/windows/win32_errors.h"
#include "kernel/bytes.h"

namespace {

constexpr uint32_t FSCTL_ENUM_USN_DATA = 0x900B3;
constexpr uint32_t FSCTL_READ_USN_JOURNAL = 0x900BB;
constexpr uint32_t FSCTL_QUERY_USN_JOURNAL = 0x900F4;

constexpr size_t kBatchSize = 8 + 32768;  // a number that says where to go on, and records
constexpr size_t kLookupSize = 4096;

platform::VolumeControl Opened(platform::VolumeControl volume) {
  if (volume) return volume;
  throw Win32ErrorToError(Here(), "CreateFileW", file_errors::kOpenFailed);
}

// The volume's answer, which begins with a number of 8 bytes.
std::vector<uint8_t> Ask(const platform::VolumeControl& volume, uint32_t code, const char* function,
                         std::span<const uint8_t> input, size_t largest_answer) {
  std::vector<uint8_t> answer(largest_answer);
  uint32_t size = 0;
  if (!volume(code, input, answer, size)) {
    throw Win32ErrorToError(Here(), function, file_errors::kReadFailed);
  }
  if (size < 8 || size > answer.size()) throw Common::Error(Here(), file_errors::kFileCorrupted);
  answer.resize(size);
  return answer;
}

// The record at the start of `bytes`, and its length.
std::pair<UsnRecord, uint32_t> ParseRecord(std::span<const uint8_t> bytes) {
  ByteReader length_reader(bytes);
  const auto length = length_reader.Read<uint32_t>();
  ByteReader reader(bytes.first(std::min<size_t>(length, bytes.size())));
  UsnRecord record;
  reader.Skip(8);  // length and version
  record.file = reader.Read<uint64_t>();
  record.parent = reader.Read<uint64_t>();
  record.usn = reader.Read<int64_t>();
  record.time = reader.Read<int64_t>();
  record.reason = reader.Read<uint32_t>();
  record.source = reader.Read<uint32_t>();
  record.security_id = reader.Read<uint32_t>();
  record.attributes = reader.Read<uint32_t>();
  const auto name_size = reader.Read<uint16_t>();
  reader.Seek(reader.Read<uint16_t>());
  const std::span<const uint8_t> name = reader.ReadBytes(name_size);
  if (!reader.ok() || length > bytes.size()) {
    throw Common::Error(Here(), file_errors::kFileCorrupted);
  }
  for (size_t i = 0; i + 1 < name.size(); i += 2) {
    record.name += static_cast<char16_t>(LoadLe<uint16_t>(&name[i]));
  }
  return {std::move(record), length};
}

}  // namespace

// --- The journal ---------------------------------------------------------------------------------

UsnJournal::UsnJournal(platform::VolumeControl volume) : volume_(Opened(std::move(volume))) {
  constexpr size_t kDataSize = 56;
  const std::vector<uint8_t> answer = Ask(
      volume_, FSCTL_QUERY_USN_JOURNAL, "DeviceIoControl(FSCTL_QUERY_USN_JOURNAL)", {}, kDataSize);
  ByteReader reader(answer);
  data_.id = reader.Read<uint64_t>();
  data_.first = reader.Read<int64_t>();
  data_.next = reader.Read<int64_t>();
  data_.lowest_valid = reader.Read<int64_t>();
  data_.max = reader.Read<int64_t>();
  data_.maximum_size = reader.Read<uint64_t>();
  data_.allocation_delta = reader.Read<uint64_t>();
  if (!reader.ok()) throw Common::Error(Here(), file_errors::kFileCorrupted);
}

UsnJournalReader UsnJournal::CreateReader(int64_t start) const {
  const int64_t oldest = std::max(data_.first, data_.lowest_valid);
  if (start == 0) start = oldest;
  if (start < oldest) throw Common::Error(Here(), file_errors::kJournalDataMissing);
  return {volume_, data_.id, start};
}

UsnJournalReader::UsnJournalReader(platform::VolumeControl volume, uint64_t journal_id,
                                   int64_t start)
    : volume_(std::move(volume)), journal_id_(journal_id), start_(start) {}

std::optional<UsnRecord> UsnJournalReader::next() {
  if (position_ == batch_.size()) Fetch();
  if (position_ == batch_.size()) return {};
  // What follows a damaged record cannot be found.
  const size_t at = std::exchange(position_, batch_.size());
  auto [record, length] = ParseRecord(std::span(batch_).subspan(at));
  position_ = at + length;
  return std::move(record);
}

void UsnJournalReader::Fetch() {
  uint8_t request[40] = {};  // no waiting, and records also of files that are still open
  StoreLe(request, start_);
  StoreLe(request + 8, ~uint32_t{0});  // every reason
  StoreLe(request + 32, journal_id_);
  batch_ = Ask(volume_, FSCTL_READ_USN_JOURNAL, "DeviceIoControl(FSCTL_READ_USN_JOURNAL)", request,
               kBatchSize);
  position_ = 8;
  const int64_t asked = std::exchange(start_, LoadLe<int64_t>(batch_.data()));
  const bool has_records = batch_.size() > position_;
  const int64_t found =
      has_records ? ParseRecord(std::span(batch_).subspan(position_)).first.usn : start_;
  if (found != asked) throw Common::Error(Here(), file_errors::kJournalEntryNotFound);
}

// --- Single files --------------------------------------------------------------------------------

FileRecordInfoReader::FileRecordInfoReader(platform::VolumeControl volume)
    : volume_(Opened(std::move(volume))) {}

FileRecordInfoReader::Info FileRecordInfoReader::Lookup(uint64_t file) const {
  uint8_t request[24] = {};
  StoreLe(request, file);
  StoreLe(request + 16, INT64_MAX);  // up to the newest change
  const std::vector<uint8_t> answer = Ask(
      volume_, FSCTL_ENUM_USN_DATA, "DeviceIoControl(FSCTL_ENUM_USN_DATA)", request, kLookupSize);
  if (answer.size() > 8) {
    UsnRecord record = ParseRecord(std::span(answer).subspan(8)).first;
    if (record.file == file) return {record.parent, std::move(record.name)};
  }
  throw Common::Error(Here(), file_errors::kJournalEntryNotFound);
}
