/*
 * Checks file objects that work on a platform handle: how system errors and times are translated,
 * then reads, writes, seeks, locks, control requests and writes in whole sectors. The files lie
 * mostly in a temporary folder, and what the object did is compared with what the host sees in the
 * file. The object does not throw on failure but keeps the error, and while it does, further
 * writes do nothing. Tests therefore take an expected error before they go on with the same
 * object.
 */
#include "file_access/windows/win32_file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "file_access/windows/win32_errors.h"
#include "file_access/windows/win32_nocache_file.h"
#include "kernel/errors/status.h"
#include "kernel/times.h"
#include "platform/last_error.h"
#include "platform/paths.h"
#include "tests/fixtures/temp_folder.h"

namespace {

using Bytes = std::vector<uint8_t>;
using platform::Disposition;

uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// Shares all access, so that a test can open one file several times and the range locks alone
// decide who gets in the way.
platform::FileHandle Open(const std::filesystem::path& path, uint32_t access,
                          Disposition disposition = Disposition::kOpenExisting) {
  return platform::CreateFileW(platform::PathFromLinux(path.native()), access,
                               platform::FILE_SHARE_ALL, disposition,
                               platform::FILE_ATTRIBUTE_NORMAL);
}

constexpr uint32_t kReadWrite = platform::GENERIC_READ | platform::GENERIC_WRITE;

TEST(Win32Errors, NameTheCallItsPathAndItsCause) {
  platform::SetLastError(platform::ERROR_SHARING_VIOLATION);
  const Common::Error known =
      Win32ErrorToErrorV(Here(), "CreateFileW", u"C:\\x", file_errors::kOpenFailed);
  // The cause found in the last error wins over the passed kOpenFailed, which is the fallback for
  // causes without a code of their own.
  EXPECT_EQ(known.Code(), file_errors::kLockFailed.code);
  EXPECT_EQ(known.NarrowField("function"), "CreateFileW");
  EXPECT_EQ(known.WideField("path"), u"C:\\x");
  EXPECT_EQ(HostResult(known), platform::ERROR_SHARING_VIOLATION);

  // A failed call that left no reason is no success.
  platform::SetLastError(0);
  const Common::Error unknown = Win32ErrorToError(Here(), "ReadFile", file_errors::kReadFailed);
  EXPECT_EQ(unknown.Code(), file_errors::kReadFailed.code);
  EXPECT_EQ(HostResult(unknown), platform::ERROR_GEN_FAILURE);
}

TEST(FileTimes, ConvertBothWays) {
  // File times count units of 100 ns from 1601, so one millisecond adds 10,000 to
  // 116,444,736,000,000,000. Zero is the exception: it stays zero both ways.
  const struct {
    int64_t milliseconds;
    int64_t file_time;
  } times[] = {{0, 0},
               {1, 116'444'736'000'010'000},
               {-1, 116'444'735'999'990'000},
               {1'700'000'000'000, 133'444'736'000'000'000}};
  for (const auto& time : times) {
    EXPECT_EQ(UnixMsToFileTime(time.milliseconds), time.file_time);
    EXPECT_EQ(FileTimeToUnixMs(time.file_time), time.milliseconds);
  }
  // Disks hold any number.
  EXPECT_GE(UnixMsToFileTime(INT64_MAX), UnixMsToFileTime(1));
  // Times too early for the format end at 0 and do not wrap round to a late date.
  EXPECT_EQ(UnixMsToFileTime(INT64_MIN), 0);
}

TEST(Win32File, ReadsWritesAndSeeks) {
  const fixtures::TempFolder folder;
  win32_file file(Open(folder.path() / "x", kReadWrite, Disposition::kCreateAlways));
  WriteExact(file, "0123456789", 10);
  // Ten bytes are written, so four back is position 6, and the read of 8 below gets the 4 that are
  // left without an error.
  EXPECT_EQ(file.seek_cur(-4), 6u);
  EXPECT_EQ(file.size(), 10u);
  char buffer[8] = {};
  uint64_t done = 0;
  file.read(buffer, sizeof(buffer), done);  // from where size() left the position
  EXPECT_EQ(std::string(buffer, done), "6789");
  file.set_size(3);
  // Cutting the file also moves the position from 10 to the new end, which is why the ReadExact
  // below finds nothing.
  EXPECT_EQ(file.seek_cur(0), 3u);
  ASSERT_FALSE(file.has_error());
  EXPECT_EQ(folder.Read("x"), (Bytes{'0', '1', '2'}));

  ReadExact(file, buffer, 1);
  EXPECT_EQ(TakeCode(file), file_errors::kEndOfFile.code);

  // A position whose low half is all ones is no failure, whatever failed before.
  platform::SetLastError(platform::ERROR_ACCESS_DENIED);
  EXPECT_EQ(file.seek_set(0x1ffffffff), 0x1ffffffffu);
  EXPECT_FALSE(file.has_error());
  // As a signed offset this size is -1, so the seek to the new end fails and the file keeps its 3
  // bytes.
  file.set_size(~uint64_t{0});
  EXPECT_EQ(TakeCode(file), file_errors::kSeekFailed.code);
  EXPECT_EQ(file.size(), 3u);

  // A failed file does nothing more, except that it moves.
  file.set_error(Common::Error(Here(), file_errors::kReadFailed));
  // done still holds 4 from the read above, so the 0 shows that a refused write sets it too.
  file.write("x", 1, done);
  EXPECT_EQ(done, 0u);
  EXPECT_EQ(file.seek_set(1), 1u);
  EXPECT_EQ(TakeCode(file), file_errors::kReadFailed.code);
  EXPECT_EQ(file.size(), 3u);

  win32_file read_only(Open(folder.path() / "x", platform::GENERIC_READ));
  win32_file write_only(Open(folder.path() / "x", platform::GENERIC_WRITE));
  write_only.read(buffer, 1, done);
  const Common::Error error = write_only.take_error();
  EXPECT_TRUE(error);
  EXPECT_EQ(error.NarrowField("function"), "ReadFile");
  WriteExact(read_only, buffer, 1);
  EXPECT_TRUE(read_only.has_error());
}

TEST(Win32File, AFullDiskEndsAWriteShort) {
  uint64_t done = 1;
  // Linux answers each write to this device with "no space left". A plain write reports that as a
  // short count without an error; WriteExact, which needs all bytes, turns it into kDiskFull.
  win32_file full(Open("/dev/full", platform::GENERIC_WRITE));
  full.write("0123456789", 10, done);
  EXPECT_EQ(done, 0u);
  EXPECT_FALSE(full.has_error());
  WriteExact(full, "0123456789", 10);
  EXPECT_EQ(TakeCode(full), file_errors::kDiskFull.code);

  const fixtures::TempFolder folder;
  win32_file file(Open(folder.path() / "x", kReadWrite, Disposition::kCreateAlways));
  rlimit old_limit;
  getrlimit(RLIMIT_FSIZE, &old_limit);
  // Writing past the limit raises SIGXFSZ, which would end the test process if it were not
  // ignored.
  const auto old_handler = signal(SIGXFSZ, SIG_IGN);
  const rlimit limit{5000, old_limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  file.write(Bytes(8192, 7).data(), 8192, done);
  // The limit holds for the whole process, so it is put back before anything else can write a
  // file.
  setrlimit(RLIMIT_FSIZE, &old_limit);
  signal(SIGXFSZ, old_handler);
  EXPECT_FALSE(file.has_error());
  EXPECT_EQ(done, 5000u);
  EXPECT_EQ(folder.Read("x"), Bytes(5000, 7));
}

TEST(Win32File, LocksRangesAgainstOtherOpenings) {
  const fixtures::TempFolder folder;
  win32_file one(Open(folder.path() / "x", kReadWrite, Disposition::kCreateAlways));
  win32_file two(Open(folder.path() / "x", kReadWrite));
  one.lock_shared(0, 10, false);
  two.lock_shared(0, 10, false);
  EXPECT_FALSE(one.has_error() || two.has_error());
  // Byte 5 lies in the range that the other opening still shares. Once that is unlocked the same
  // call succeeds, although this opening keeps its own shared lock on 0 to 10.
  one.lock_exclusive(5, 1, false);
  EXPECT_EQ(TakeCode(one), file_errors::kLockFailed.code);
  two.unlock(0, 10);
  one.lock_exclusive(5, 1, false);
  EXPECT_FALSE(one.has_error() || two.has_error());
}

TEST(Win32File, AnswersRequests) {
  constexpr uint64_t kPart = 1 << 20;
  const fixtures::TempFolder folder;
  const auto path = folder.Write("x", Bytes(3 * kPart, 1));
  win32_file file(Open(path, kReadWrite));

  SetFileTimesRequest times;
  times.modified = 1'000'000'007'000;
  file.control(times);
  struct stat info;
  stat(path.c_str(), &info);
  EXPECT_EQ(info.st_mtime, 1'000'000'007);

  IoPriorityRequest unknown;
  file.control(unknown);
  EXPECT_EQ(TakeCode(file), file_errors::kNotSupported.code);

  // Makes the middle one of three parts a hole, which leaves two ranges with data: the first part
  // and the last.
  DiscardRangeRequest discard;
  discard.offset = kPart;
  discard.length = kPart;
  file.control(discard);
  if (file.has_error()) GTEST_SKIP() << "this file system has no holes";
  EXPECT_EQ(folder.Read("x")[kPart], 0);
  AllocatedRangesRequest ranges;
  ranges.length = 3 * kPart;
  file.control(ranges);
  ASSERT_EQ(ranges.ranges.size(), 2u);
  EXPECT_EQ(ranges.ranges[1].offset, 2 * kPart);
  EXPECT_EQ(ranges.ranges[1].length, kPart);

  VolumeSectorRequest sector;
  // One sector into the hole. Of its 1,048,576 / 512 = 2048 sectors, 2047 are left, and they are
  // found but have no place on the volume.
  file.seek_set(kPart + 512);
  file.control(sector);
  if (file.has_error()) GTEST_SKIP() << "this file system does not tell places";
  EXPECT_TRUE(sector.found);
  EXPECT_EQ(sector.sector, VolumeSectorRequest::kNoSector);
  EXPECT_EQ(sector.count, kPart / 512 - 1);
  // Position 1 is no multiple of 512; the request answers it with kEndOfFile although data follow.
  file.seek_set(1);
  file.control(sector);
  EXPECT_EQ(TakeCode(file), file_errors::kEndOfFile.code);
}

TEST(Win32NocacheFile, WritesWholeSectors) {
  const fixtures::TempFolder folder;
  win32_nocache_file file(Open(folder.path() / "x", kReadWrite, Disposition::kCreateAlways), 512);
  const Bytes bytes(2000, 5);
  uint32_t done = 1;
  file.write_uncached(bytes.data(), 511, done);
  EXPECT_EQ(done, 0u);
  file.write_uncached(bytes.data(), 2000, done);
  // 2000 bytes hold three whole sectors, 1536 bytes. The other 464 are left to the caller without
  // an error, as are the 511 above.
  EXPECT_EQ(done, 1536u);
  EXPECT_FALSE(file.has_error());
  EXPECT_EQ(folder.Read("x"), Bytes(1536, 5));
}

}  // namespace
