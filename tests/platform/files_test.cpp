/*
 * Tests the Windows-style file calls on real Linux files: opening and sharing, reading and
 * writing, positions, range locks, holes, extents and times. Most tests open files through the
 * fixture, which turns a name in the temporary folder into a Windows path, and look at the result
 * through plain Linux calls. Behaviour between processes is tried with fork. Resource limits and a
 * system call filter bring about failures that a normal system does not show, and tests that need
 * special abilities of the file system skip themselves without them.
 */
#include "platform/files.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/last_error.h"
#include "tests/platform/temporary_folder.h"

namespace platform {
namespace {

constexpr uint32_t kReadWrite = GENERIC_READ | GENERIC_WRITE;

class FilesTest : public TemporaryFolder {
 protected:
  // By default this shares the file fully and creates it when it is missing, so tests name just
  // the arguments that matter to them.
  FileHandle Open(const std::string& name, uint32_t access = kReadWrite,
                  uint32_t share = FILE_SHARE_ALL,
                  Disposition disposition = Disposition::kOpenAlways) {
    return CreateFileW(Windows(name), access, share, disposition, FILE_ATTRIBUTE_NORMAL);
  }
};

// The error of an opening, 0 when it succeeds.
uint32_t ErrorOf(const FileHandle& file) { return file ? 0 : GetLastError(); }
uint32_t ErrorOf(bool success) { return success ? 0 : GetLastError(); }

// The call writes the new position back into the parameter, so the answer is what the file reports
// and not just what was asked for.
uint64_t Seek(File& file, uint64_t position) {
  EXPECT_TRUE(SetFilePointerEx(file, static_cast<int64_t>(position), MoveMethod::kBegin, position));
  return position;
}

// Runs `body` in a second process and answers what it answers.
template <typename Body>
int InAnotherProcess(Body body) {
  // The child leaves with _exit, so it runs no destructors of the copied test. An exit status
  // carries 8 bits, so answers must stay below 256, as the sharing and lock errors do (32 and 33).
  // A child that a signal ends gives -1.
  const pid_t child = fork();
  if (child == 0) _exit(static_cast<int>(body()));
  int status = 0;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// As when a host starts a program: until that runs, the new process has copies of all descriptors.
TEST_F(FilesTest, AClosedFileIsFreeAlsoWhileAnotherProcessHasACopy) {
  FileHandle file = Open("x", kReadWrite, 0);
  ASSERT_TRUE(LockFileEx(*file, 5, 1, true, false));
  // The child sleeps with copies of the descriptors. Linux keeps locks that belong to an open file
  // until the last copy is closed, so closing alone would not free this one.
  const pid_t copy = fork();
  if (copy == 0) {
    pause();
    _exit(0);
  }
  // Has to come before the next opening: an assignment alone would open the file while the old
  // handle still keeps others out.
  file.reset();
  file = Open("x", kReadWrite, 0);
  EXPECT_EQ(ErrorOf(file), 0u);
  EXPECT_TRUE(file && LockFileEx(*file, 5, 1, true, false));
  // Since the fork there are only EXPECT checks, so a failed one does not leave the sleeping child
  // behind.
  kill(copy, SIGKILL);
  waitpid(copy, nullptr, 0);
}

TEST_F(FilesTest, DispositionsTreatExistingAndMissingFiles) {
  struct {
    Disposition disposition;
    uint32_t missing, existing;  // errors
    std::string left;            // of an existing file that holds "old"
  } const cases[] = {
      {Disposition::kCreateNew, 0, ERROR_ALREADY_EXISTS, "old"},
      {Disposition::kCreateAlways, 0, 0, ""},
      {Disposition::kOpenExisting, ERROR_FILE_NOT_FOUND, 0, "old"},
      {Disposition::kOpenAlways, 0, 0, "old"},
      {Disposition::kTruncateExisting, ERROR_FILE_NOT_FOUND, 0, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(static_cast<int>(c.disposition));
    // Some dispositions create this file, so it is removed before the next one is tried.
    std::filesystem::remove(Linux("missing"));
    Write("existing", "old");
    // The handle is a temporary that closes with the statement. It shares nothing and would
    // otherwise disturb later openings.
    EXPECT_EQ(ErrorOf(Open("missing", kReadWrite, 0, c.disposition)), c.missing);
    // The file exists afterwards exactly when the opening succeeded, so a refused one must not
    // create it.
    EXPECT_EQ(std::filesystem::exists(Linux("missing")), c.missing == 0);
    EXPECT_EQ(ErrorOf(Open("existing", kReadWrite, 0, c.disposition)), c.existing);
    EXPECT_EQ(Read("existing"), c.left);
    // A missing folder gives its own error with all five dispositions, also with those that create
    // files.
    EXPECT_EQ(ErrorOf(Open("no folder/x", kReadWrite, 0, c.disposition)), ERROR_PATH_NOT_FOUND);
  }
}

TEST_F(FilesTest, OpensOnlyWhatHoldsData) {
  Write("read-only", "old");
  ASSERT_EQ(chmod(Linux("read-only").c_str(), 0444), 0);
  ASSERT_EQ(mkfifo(Linux("pipe").c_str(), 0600), 0);
  // Opening a pipe for reading on Linux waits for a writer, so the refusal also has to come
  // without blocking.
  EXPECT_EQ(ErrorOf(Open("pipe", GENERIC_READ)), ERROR_ACCESS_DENIED);
  EXPECT_EQ(ErrorOf(Open(".", GENERIC_READ)), ERROR_ACCESS_DENIED);
  // This disposition empties files. The refusal has to come first, which the later look at the
  // content confirms.
  EXPECT_EQ(ErrorOf(Open("read-only", kReadWrite, 0, Disposition::kCreateAlways)),
            ERROR_ACCESS_DENIED);
  EXPECT_TRUE(Open("read-only", GENERIC_READ));
  EXPECT_EQ(Read("read-only"), "old");
  // As on Windows, the backup flag is what lets a folder be opened.
  EXPECT_TRUE(CreateFileW(Windows("."), GENERIC_READ, 0, Disposition::kOpenExisting,
                          FILE_FLAG_BACKUP_SEMANTICS));
  // Access to the attributes alone needs no data, so here even a pipe may be opened.
  EXPECT_TRUE(Open("pipe", FILE_READ_ATTRIBUTES, 0, Disposition::kOpenExisting));
}

TEST_F(FilesTest, SharingKeepsOthersOut) {
  Write("a", "old");
  {
    const FileHandle writer = Open("a", kReadWrite, 0);
    ASSERT_TRUE(writer);
    EXPECT_EQ(ErrorOf(Open("a", GENERIC_READ)), ERROR_SHARING_VIOLATION);
    // The opening would empty the file. It has to notice the other user before that, and the
    // content is still "old" at the end.
    EXPECT_EQ(ErrorOf(Open("a", kReadWrite, 0, Disposition::kCreateAlways)),
              ERROR_SHARING_VIOLATION);
    // Moving and deleting count as access too and need a holder that shares deletion.
    EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), Windows("b"))), ERROR_SHARING_VIOLATION);
    EXPECT_EQ(InAnotherProcess([&] { return ErrorOf(Open("a", GENERIC_READ)); }),
              static_cast<int>(ERROR_SHARING_VIOLATION));
    // A handle for attributes alone takes no part in sharing and opens beside one that shares
    // nothing.
    EXPECT_TRUE(Open("a", FILE_READ_ATTRIBUTES, 0, Disposition::kOpenExisting));
  }
  {
    const FileHandle reader = Open("a", GENERIC_READ, FILE_SHARE_READ);
    EXPECT_TRUE(Open("a", GENERIC_READ, FILE_SHARE_READ));
    // Sharing works in both directions: the reader would allow this access, but the new handle
    // does not allow the reader.
    EXPECT_EQ(ErrorOf(Open("a", GENERIC_READ, 0)), ERROR_SHARING_VIOLATION);
    EXPECT_EQ(ErrorOf(DeleteFileW(Windows("a"))), ERROR_SHARING_VIOLATION);
  }
  EXPECT_EQ(Read("a"), "old");
  EXPECT_TRUE(DeleteFileW(Windows("a")));
}

// Four threads create, delete and rename the same two names. While a thread holds "a" without
// sharing it, that name must lead to the file it holds.
TEST_F(FilesTest, FileInUseKeepsItsNameAmongRacingThreads) {
  const auto work = [&] {
    for (int i = 0; i < 500; ++i) {
      // Often fails because another thread has the file, and that is fine. Only a success is
      // examined.
      if (const FileHandle file = Open("a", kReadWrite, 0, Disposition::kCreateAlways)) {
        FileInformation opened{};
        struct stat named = {};
        EXPECT_TRUE(GetFileInformationByHandle(*file, opened));
        EXPECT_EQ(stat(Linux("a").c_str(), &named), 0);
        // Different numbers would mean that the file was renamed or deleted between being opened
        // and being marked as in use.
        EXPECT_EQ(named.st_ino, opened.file_id);
      }
      // The handle is closed by now. The results are ignored, since other threads may win any of
      // these steps.
      DeleteFileW(Windows("a"));
      MoveFileW(Windows("a"), Windows("b"));
      MoveFileW(Windows("b"), Windows("a"));
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(work);
  for (std::thread& thread : threads) thread.join();
}

TEST_F(FilesTest, ReadsPastTheBorderOfOneSystemCall) {
  // A sparse file, read into one small piece of memory that the buffer shows again and again.
  constexpr uint64_t kWindow = 64 << 20;
  // A single read on Linux moves at most 0x7ffff000 bytes, a little less than 2 GiB. This count is
  // larger, so the function has to continue after a short read.
  constexpr uint64_t kCount = (uint64_t{2} << 30) + (1 << 20) + 5;
  // Rounded up to whole windows: 2 GiB, 1 MiB and 5 bytes need 33 windows of 64 MiB.
  constexpr uint64_t kBuffer = (kCount + kWindow - 1) / kWindow * kWindow;
  const int memory = memfd_create("window", 0);
  ASSERT_EQ(ftruncate(memory, kWindow), 0);
  // Reserves the addresses first, so that the fixed mappings below replace just this range and
  // nothing else in the process.
  void* const buffer = mmap(nullptr, kBuffer, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(buffer, MAP_FAILED);
  for (uint64_t offset = 0; offset < kBuffer; offset += kWindow) {
    ASSERT_NE(mmap(static_cast<char*>(buffer) + offset, kWindow, PROT_READ | PROT_WRITE,
                   MAP_SHARED | MAP_FIXED | MAP_POPULATE, memory, 0),
              MAP_FAILED);
  }

  const int sparse = memfd_create("big", 0);
  // Writing the last three bytes gives the file its full size without storing the rest.
  ASSERT_EQ(pwrite(sparse, "end", 3, kCount - 3), 3);
  // A memory file has no name in a folder, so it is opened through its entry in /proc.
  const FileHandle file =
      CreateFileW(platform::PathFromLinux("/proc/self/fd/" + std::to_string(sparse)), GENERIC_READ,
                  FILE_SHARE_READ, Disposition::kOpenExisting, FILE_ATTRIBUTE_NORMAL);
  ASSERT_TRUE(file);
  uint64_t done = 0;
  EXPECT_TRUE(ReadFile(*file, buffer, kCount, done));
  EXPECT_EQ(done, kCount);
  // The windows overwrite one another during the read, but these bytes arrive last and are still
  // there.
  EXPECT_EQ(std::string(static_cast<char*>(buffer) + kCount - 3, 3), "end");

  Seek(*file, kCount - 2);
  // Two bytes are left. A short read at the end is a success, and only the count tells of it.
  EXPECT_TRUE(ReadFile(*file, buffer, 10, done));  // meets the end of the file
  EXPECT_EQ(done, 2u);
  close(sparse);
  munmap(buffer, kBuffer);
  close(memory);
}

TEST_F(FilesTest, FullDiskTellsWhatWasWritten) {
  // /dev/full refuses every write for lack of space.
  const FileHandle full = CreateFileW(u"C:\\dev\\full", GENERIC_WRITE, 0,
                                      Disposition::kOpenExisting, FILE_ATTRIBUTE_NORMAL);
  ASSERT_TRUE(full);
  // Not zero, so that a call that leaves the count alone is noticed.
  uint64_t done = 1;
  EXPECT_EQ(ErrorOf(WriteFile(*full, "text", 4, done)), ERROR_DISK_FULL);
  EXPECT_EQ(done, 0u);

  const FileHandle file = Open("limited");
  // Writing past the size limit raises a signal that would end the test program. When it is
  // ignored, the write returns an error instead.
  const auto old_handler = signal(SIGXFSZ, SIG_IGN);
  rlimit old_limit;
  getrlimit(RLIMIT_FSIZE, &old_limit);
  // Only the soft limit is lowered, because a process without privileges could not raise the hard
  // one again.
  const rlimit limit = {1000, old_limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  const std::string data(3000, 'x');
  // The result is kept and checked later: the limit holds for the whole process and has to be
  // lifted before a failed check writes its report.
  const uint32_t error = ErrorOf(WriteFile(*file, data.data(), data.size(), done));
  setrlimit(RLIMIT_FSIZE, &old_limit);
  signal(SIGXFSZ, old_handler);
  EXPECT_EQ(error, ERROR_DISK_FULL);
  // The first 1000 of the 3000 bytes fit. The caller has to learn of them although the call
  // failed.
  EXPECT_EQ(done, 1000u);
}

TEST_F(FilesTest, PositionsAndSizesStayInRange) {
  Write("a", "0123456789");
  const FileHandle file = Open("a");
  uint64_t position = 0;
  // Four before the end of ten bytes is 6, and two further is 8. From there -9 would lead before
  // the start, and the largest number would overflow.
  EXPECT_TRUE(SetFilePointerEx(*file, -4, MoveMethod::kEnd, position));
  EXPECT_EQ(position, 6u);
  EXPECT_TRUE(SetFilePointerEx(*file, 2, MoveMethod::kCurrent, position));
  EXPECT_EQ(position, 8u);
  EXPECT_EQ(ErrorOf(SetFilePointerEx(*file, -9, MoveMethod::kCurrent, position)),
            ERROR_INVALID_PARAMETER);
  EXPECT_EQ(ErrorOf(SetFilePointerEx(*file, INT64_MAX, MoveMethod::kCurrent, position)),
            ERROR_INVALID_PARAMETER);
  // Cuts the file at the current position, so eight characters show that it still stood at 8.
  EXPECT_TRUE(SetEndOfFile(*file));  // a refused move changes nothing
  EXPECT_EQ(Read("a"), "01234567");

  std::vector<FileRange> ranges;
  // Both ranges have an end that cannot be represented: 1 + INT64_MAX exceeds a signed offset, and
  // the second sum even wraps around to 1.
  for (const auto& [offset, length] : {std::pair<uint64_t, uint64_t>{1, INT64_MAX}, {~0ull, 2}}) {
    EXPECT_EQ(ErrorOf(SetZeroData(*file, offset, length)), ERROR_INVALID_PARAMETER);
    EXPECT_EQ(ErrorOf(QueryAllocatedRanges(*file, offset, length, ranges)),
              ERROR_INVALID_PARAMETER);
  }
  EXPECT_EQ(Read("a"), "01234567");
}

TEST_F(FilesTest, RangeLocksBelongToTheHandle) {
  const FileHandle holder = Open("a");
  const FileHandle other = Open("a");
  constexpr uint64_t kToTheEnd = ~uint64_t{0};
  // 100 plus this length does not fit into 64 bits. The lock has to reach to the end instead of
  // wrapping around or being refused.
  ASSERT_TRUE(LockFileEx(*holder, 100, kToTheEnd, true, false));
  // Ordinary fcntl locks belong to the process and vanish when it closes any descriptor of the
  // file, which this would trigger.
  Open("a").reset();  // another handle's end does not end the lock

  // Tries without waiting on a handle of its own. A lock that it gets ends with that handle, so
  // the attempts do not disturb each other.
  const auto try_lock = [&](uint64_t offset, uint64_t length, bool exclusive) {
    const FileHandle mine = Open("a");
    return ErrorOf(LockFileEx(*mine, offset, length, exclusive, false));
  };
  // Bytes 99 and 100: the second one is locked. The attempt from 0 with length 100 below ends at
  // byte 99 and is free.
  EXPECT_EQ(try_lock(99, 2, false), ERROR_LOCK_VIOLATION);
  // This offset is beyond what Linux can express as a file position, yet it lies within the lock
  // and has to collide with it.
  EXPECT_EQ(try_lock(kToTheEnd - 1, 1, false), ERROR_LOCK_VIOLATION);
  EXPECT_EQ(try_lock(0, 100, true), 0u);
  EXPECT_EQ(try_lock(100, 0, true), 0u);  // no byte at all
  EXPECT_EQ(InAnotherProcess([&] { return try_lock(200, 1, false); }),
            static_cast<int>(ERROR_LOCK_VIOLATION));

  ASSERT_TRUE(UnlockFileEx(*holder, 100, kToTheEnd));
  ASSERT_TRUE(LockFileEx(*holder, 0, 10, false, false));
  // Shared locks tolerate one another and keep out the exclusive one alone.
  EXPECT_EQ(try_lock(0, 10, false), 0u);
  EXPECT_EQ(try_lock(0, 10, true), ERROR_LOCK_VIOLATION);
}

// Kernels before 3.15 know no locks of this kind. A filter on the calls of one thread plays them.
TEST_F(FilesTest, RangeLocksThatTheKernelDoesNotKnowAreNotSupported) {
  // A filter cannot be removed and binds the thread that installs it, so it gets a thread that
  // ends with the test.
  std::thread([&] {
    // Loads the call's number and jumps to the last line, which allows it, unless it is fcntl. For
    // fcntl it loads the command: from F_OFD_GETLK upwards the answer is EINVAL, as from a kernel
    // that does not know the command; lower ones are allowed.
    sock_filter filter[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fcntl, 0, 3),
                            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[1])),
                            BPF_JUMP(BPF_JMP | BPF_JGE | BPF_K, F_OFD_GETLK, 0, 1),
                            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINVAL),
                            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program = {std::size(filter), filter};
    // Without privileges the kernel accepts a filter only after the first of these calls.
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0) {
      GTEST_SKIP() << "this system filters no calls";
    }
    // Opening has to work under the filter too. Only the range locks may report that they are
    // missing.
    const FileHandle file = Open("a");
    for (const bool waits : {false, true}) {
      EXPECT_EQ(ErrorOf(LockFileEx(*file, 0, 1, false, waits)), ERROR_INVALID_FUNCTION);
    }
    EXPECT_EQ(ErrorOf(UnlockFileEx(*file, 0, 1)), ERROR_INVALID_FUNCTION);
  }).join();
}

TEST_F(FilesTest, ZeroedRangesGiveTheirSpaceBack) {
  constexpr uint64_t kPart = 1 << 20;
  const FileHandle file = Open("a");
  const std::string data(3 * kPart, 'x');
  uint64_t done = 0;
  ASSERT_TRUE(WriteFile(*file, data.data(), data.size(), done));
  if (!SetZeroData(*file, kPart, kPart)) GTEST_SKIP() << "this file system has no holes";
  ASSERT_TRUE(SetZeroData(*file, 3 * kPart, kPart));  // behind the end: nothing grows

  // The length is compared as well, so the range zeroed behind the end must not have made the file
  // grow.
  EXPECT_EQ(Read("a"),
            std::string(kPart, 'x') + std::string(kPart, '\0') + std::string(kPart, 'x'));
  struct stat info;
  ASSERT_EQ(stat(Linux("a").c_str(), &info), 0);
  // st_blocks counts in units of 512 bytes. Two of the three parts remain, with 64 KiB to spare
  // for the file system's own needs.
  EXPECT_LT(info.st_blocks * 512, static_cast<int64_t>(2 * kPart + 64 * 1024));

  std::vector<FileRange> ranges;
  // The question starts inside the first part and reaches far behind the end. The answer is cut to
  // both: from 10 to 1 MiB, then from 2 MiB to 3 MiB.
  ASSERT_TRUE(QueryAllocatedRanges(*file, 10, 10 * kPart, ranges));
  ASSERT_EQ(ranges.size(), 2u);
  EXPECT_EQ(ranges[0].offset, 10u);
  EXPECT_EQ(ranges[0].length, kPart - 10);
  EXPECT_EQ(ranges[1].offset, 2 * kPart);
  EXPECT_EQ(ranges[1].length, kPart);
}

TEST_F(FilesTest, VolumeExtentsLeadToTheBytesOnTheDisk) {
  constexpr uint64_t kHole = 1 << 20;
  const FileHandle file = Open("a");
  std::string data(8192, '\0');
  // The values shift from one stretch of 251 bytes to the next, so a sector read from a wrong
  // place does not look like the right one.
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>(i * 7 + i / 251);
  uint64_t done = 0;
  Seek(*file, kHole);
  ASSERT_TRUE(WriteFile(*file, data.data(), data.size(), done));
  // A file system may choose the place on the disk only when it writes the data out, and the raw
  // read below needs the data there.
  ASSERT_TRUE(FlushFileBuffers(*file));

  VolumeExtent extent;
  if (!GetVolumeExtent(*file, 4096, extent)) GTEST_SKIP() << "not on a plain volume";
  // From 4096 the hole reaches up to the data at 1 MiB, so 1 MiB - 4096 bytes remain of it.
  EXPECT_FALSE(extent.has_space);
  EXPECT_EQ(extent.length, kHole - 4096);
  ASSERT_TRUE(GetVolumeExtent(*file, kHole + 512, extent));
  EXPECT_TRUE(extent.has_space);
  EXPECT_EQ(ErrorOf(GetVolumeExtent(*file, kHole + 8192, extent)), ERROR_HANDLE_EOF);

  // Asked again, so that the offset used below comes from a call that succeeded.
  ASSERT_TRUE(GetVolumeExtent(*file, kHole + 512, extent));
  struct stat info;
  ASSERT_EQ(stat(Linux("a").c_str(), &info), 0);
  // Makes a device file for the volume that holds the test file. That takes privileges; without
  // them the opening below fails and the test is skipped.
  mknod(Linux("volume").c_str(), S_IFBLK | 0600, info.st_dev);
  const int volume = open(Linux("volume").c_str(), O_RDONLY);
  if (volume < 0) GTEST_SKIP() << "the volume cannot be read";
  std::string raw(512, '\0');
  EXPECT_EQ(pread(volume, raw.data(), raw.size(), static_cast<off_t>(extent.volume_offset)), 512);
  close(volume);
  // The extent was asked for 512 bytes into the data, so the raw sector has to hold the data's
  // second 512 bytes.
  EXPECT_EQ(raw, data.substr(512, 512));
}

TEST_F(FilesTest, TimesAreSetOneByOne) {
  // Windows counts in steps of 100 ns from 1601. This is the start of 1980, or 315,532,800 seconds
  // in Unix time.
  constexpr int64_t k1980 = 119'600'064'000'000'000;
  Write("a", "");
  ASSERT_EQ(symlink("a", Linux("link").c_str()), 0);
  // The flag opens the link itself and not the file that it leads to.
  const FileHandle file = CreateFileW(Windows("link"), FILE_WRITE_ATTRIBUTES, 0,
                                      Disposition::kOpenExisting, FILE_FLAG_OPEN_REPARSE_POINT);
  ASSERT_TRUE(file);
  struct stat before, after;
  ASSERT_EQ(lstat(Linux("link").c_str(), &before), 0);
  // A zero leaves that time as it is, here the one of the last access. The 15 extra steps of 100
  // ns have to arrive as 1500 ns.
  ASSERT_TRUE(SetFileTime(*file, k1980, 0, k1980 + 15));
  ASSERT_EQ(lstat(Linux("link").c_str(), &after), 0);
  EXPECT_EQ(after.st_atim.tv_sec, before.st_atim.tv_sec);
  EXPECT_EQ(after.st_mtim.tv_sec, 315'532'800);
  EXPECT_EQ(after.st_mtim.tv_nsec, 1500);
  ASSERT_EQ(stat(Linux("link").c_str(), &after), 0);
  EXPECT_GT(after.st_mtim.tv_sec, 315'532'800);  // the link's target keeps its own
}

}  // namespace
}  // namespace platform
