/*
 * Makes archives with the zip command and with Python, reads them back through a zip_file on a
 * memory file, and compares the result with the members that went in. MakeZip runs a shell command
 * in a temporary folder and hands over the archive's bytes, and ReadSound walks the listing and
 * keeps what reads without an error. The small Python archive is made once and shared by the tests
 * that shift, cut or alter copies of it. The tests need a shell with zip and python3.
 */
#include "file_access/zip/zip_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <random>

#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/temp_folder.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Members = std::map<std::u16string, Bytes>;

// The seed is fixed, so calls repeat the same sequence: RandomBytes(40) is the beginning of
// RandomBytes(100'000). Such bytes hardly shrink when they are compressed.
Bytes RandomBytes(size_t size) {
  std::mt19937 random(1);
  Bytes bytes(size);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  return bytes;
}

Bytes Text(size_t lines) {
  std::string text;
  for (size_t i = 0; i < lines; ++i) text += "line " + std::to_string(i * i) + "\n";
  return {text.begin(), text.end()};
}

// Runs `command` in a folder that holds `members`; it makes a.zip there.
Bytes MakeZip(const Members& members, const std::string& command) {
  const fixtures::TempFolder folder;
  for (const auto& [name, bytes] : members) {
    // The name is narrowed character by character, so member names here must be plain ASCII.
    folder.Write(std::filesystem::path("in") / std::string(name.begin(), name.end()), bytes);
  }
  // The command runs in "in" while the archive is made beside it, so `zip .` does not pack its own
  // output. The && keeps the command from running elsewhere when cd fails.
  const std::string line = "cd '" + (folder.path() / "in").string() + "' && " + command;
  EXPECT_EQ(std::system(line.c_str()), 0) << command;
  return folder.Read("a.zip");
}

// What a member gives when it is read in pieces, until it says that it has ended or failed.
Bytes ReadInPieces(i_file& member, size_t piece) {
  Bytes all;
  Bytes buffer(piece);
  // `done` begins at 1 only to enter the loop. A read that delivers nothing ends it without an
  // error, so callers must ask has_error() to tell a failure from the end.
  for (uint64_t done = 1; done > 0 && !member.has_error();) {
    member.read(buffer.data(), piece, done);
    all.insert(all.end(), buffer.begin(), buffer.begin() + static_cast<ptrdiff_t>(done));
  }
  return all;
}

// Every member that opens and reads without an error.
Members ReadSound(zip_file& folder) {
  Members sound;
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  // Reaching the end of the listing is an error of the iterator too, so this loop stops alike at
  // the end and at a damaged directory.
  for (; entry && !entry->has_error(); entry->next()) {
    const std::unique_ptr<i_file> member(folder.open_file(entry.get(), false));
    Bytes bytes = ReadInPieces(*member, 4096);
    if (!member->has_error()) sound[std::u16string(entry->name())] = std::move(bytes);
  }
  return sound;
}

uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// One archive, compressed by Python, that the tests below bend.
const Members& SmallMembers() {
  static const Members members = {{u"a.txt", Text(20)}, {u"b", RandomBytes(40)}, {u"c", {}}};
  return members;
}

const Bytes& SmallZip() {
  static const Bytes zip = MakeZip(SmallMembers(), "python3 -m zipfile -c ../a.zip a.txt b c");
  return zip;
}

TEST(ZipFile, ReadsWhatOtherProgramsWrite) {
  const Members members = {
      {u"text", Text(8000)},
      {u"random", RandomBytes(100'000)},
      {u"empty", {}},
      {u"sub/deep/zeros", Bytes(70'000)},
  };
  const char* const writers[] = {
      "zip -qrD ../a.zip .",
      "zip -qrD0 ../a.zip .",
      "zip -qrDfd - . | cat > ../a.zip",  // sizes follow the data
      R"(python3 -c "
import os, zipfile
with zipfile.ZipFile('../a.zip', 'w') as z:
    for i, (folder, _, names) in enumerate(os.walk('.')):
        for name in names:
            z.write(os.path.join(folder, name), compress_type=8 * (i % 2))
    z.comment = b'a comment'
")",
  };
  // The option -D and the Python script leave out entries for folders, so the listing holds just
  // the files and can equal the map.
  for (const char* writer : writers) {
    SCOPED_TRACE(writer);
    fixtures::MemoryFile input(MakeZip(members, writer));
    zip_file folder(input);
    ASSERT_FALSE(folder.has_error());
    EXPECT_TRUE(ReadSound(folder) == members);

    // Members are read in turns, in pieces that fit nothing.
    std::map<std::u16string, std::unique_ptr<si_file>> open;
    // The members stay open together on one input stream, so each has to keep its own position
    // while the others move the stream.
    for (const auto& [name, bytes] : members) open[name].reset(folder.open_file(name, false));
    Members read;
    // The pieces are 1, 98, 195 and so on up to 5918 bytes, 183489 in sum. That is more than the
    // longest member has, so each is also read past its end, which must not count as an error.
    for (size_t piece = 1; piece < 6000; piece += 97) {
      for (auto& [name, member] : open) {
        Bytes buffer(piece);
        uint64_t done = 0;
        member->read(buffer.data(), piece, done);
        Bytes& all = read[name];
        all.insert(all.end(), buffer.begin(), buffer.begin() + static_cast<ptrdiff_t>(done));
      }
    }
    EXPECT_TRUE(read == members);
    for (auto& [name, member] : open) {
      EXPECT_FALSE(member->has_error());
      EXPECT_EQ(member->size(), members.at(name).size());
    }
  }
}

TEST(ZipFile, LiesAnywhereInItsStream) {
  const size_t before = 12345;
  // The end record of an archive without a comment has 22 bytes. With 65513 bytes behind it, it
  // begins 65535 bytes before the end of the stream, and that is the furthest place where it is
  // still found.
  for (size_t behind : {0, 1, 1000, 65513, 65514}) {
    SCOPED_TRACE(behind);
    // 0x50 is the letter P, with which zip signatures begin, so a search meets a false start at
    // each of these bytes.
    Bytes stream(before, 0x50);
    stream.insert(stream.end(), SmallZip().begin(), SmallZip().end());
    stream.resize(stream.size() + behind);
    fixtures::MemoryFile input(std::move(stream));
    zip_file folder(input);
    if (behind == 65514) {
      EXPECT_EQ(TakeCode(folder), file_errors::kFileCorrupted.code);
      // The error was taken above, but the folder does not become usable by that: opening fails
      // again and sets a new one.
      EXPECT_EQ(folder.open_file(u"b", false), nullptr);
      EXPECT_TRUE(folder.has_error());
    } else {
      EXPECT_EQ(folder.archive_offset(), before);
      EXPECT_EQ(ReadSound(folder), SmallMembers());
    }
  }
}

TEST(ZipFile, FindsMembersByNameAndRefusesStrangers) {
  const Members members = {{u"sub/Name.MSG", Text(3)}};
  fixtures::MemoryFile input(MakeZip(members, "zip -qrD ../a.zip ."));
  zip_file folder(input);
  // Letter case does not matter, and a backslash separates folders as a slash does.
  for (const char16_t* name : {u"sub/Name.MSG", u"SUB\\name.msg"}) {
    const std::unique_ptr<i_file> member(folder.open_file(name, false));
    ASSERT_TRUE(member);
    EXPECT_EQ(ReadInPieces(*member, 1000), Text(3));
  }
  for (const char16_t* name : {u"", u"sub", u"Name.MSG", u"sub/Name.MSG2", u"sub/Name.MS"}) {
    EXPECT_EQ(folder.open_file(name, false), nullptr);
    EXPECT_EQ(TakeCode(folder), file_errors::kEndOfFile.code);
  }

  // An identifier works in copies of its folder and keeps working when the folder is gone, but no
  // other folder takes it.
  std::unique_ptr<zip_file> copy(folder.open_dir(u"."));
  const std::unique_ptr<i_dir::iterator> entry(copy->begin());
  const std::unique_ptr<file_identifier> identifier(entry->identifier());
  copy.reset();
  EXPECT_TRUE(std::unique_ptr<i_file>(folder.open_file(identifier.get(), false)));
  fixtures::MemoryFile other_input(SmallZip());
  zip_file other(other_input);
  EXPECT_EQ(other.open_file(identifier.get(), false), nullptr);
  EXPECT_EQ(TakeCode(other), file_errors::kOpenFailed.code);
  // The other archive does have a member b, so this is refused for the kind of identifier and not
  // for a missing name.
  const the_identifier named(u"b");
  EXPECT_EQ(other.open_file(&named, false), nullptr);
}

// Whatever is wrong with an archive, a member that reads without an error has its true bytes.
void ExpectRefusedOrRight(Bytes damaged) {
  // Only contents are compared, since damage may change a name without touching the data behind
  // it.
  static const std::vector<Bytes> kTrue = [] {
    std::vector<Bytes> contents;
    for (const auto& [name, bytes] : SmallMembers()) contents.push_back(bytes);
    return contents;
  }();
  fixtures::MemoryFile input(std::move(damaged));
  zip_file folder(input);
  for (const auto& [name, bytes] : ReadSound(folder)) {
    EXPECT_NE(std::ranges::find(kTrue, bytes), kTrue.end());
  }
  EXPECT_FALSE(input.has_error());
}

TEST(ZipFile, NeverGivesDamagedDataAsSound) {
  const Bytes streamed = MakeZip(SmallMembers(), "zip -qrDfd - . | cat > ../a.zip");
  for (const Bytes& zip : {SmallZip(), streamed}) {
    for (size_t i = 0; i < zip.size(); ++i) {
      SCOPED_TRACE(i);
      // These are the archive's beginnings of each length, from the empty one to one byte less
      // than the whole.
      ExpectRefusedOrRight({zip.begin(), zip.begin() + static_cast<ptrdiff_t>(i)});
      for (uint8_t change : {0x01, 0x08, 0x80, 0xff}) {
        Bytes damaged = zip;
        damaged[i] ^= change;
        ExpectRefusedOrRight(std::move(damaged));
      }
    }
  }
}

TEST(ZipFile, ReportsDamageInTheReadThatDeliversTheLastByte) {
  // Option -0 stores the members as they are, so the 40 bytes of b can be found in the archive and
  // changed there.
  Bytes damaged = MakeZip(SmallMembers(), "zip -qrD0 ../a.zip .");
  const Bytes& content = SmallMembers().at(u"b");
  *std::ranges::search(damaged, content).begin() ^= 1;
  fixtures::MemoryFile input(std::move(damaged));
  zip_file folder(input);
  const std::unique_ptr<i_file> member(folder.open_file(u"b", false));
  Bytes read(content.size());
  // This asks for exactly the member's size, as a caller who knows it would. No further read
  // follows that could bring the bad news, so the checksum must be compared when the last byte is
  // delivered.
  ReadExact(*member, read.data(), read.size());
  EXPECT_EQ(TakeCode(*member), file_errors::kFileCorrupted.code);
}

TEST(ZipFile, TakesReadErrorsOffTheSharedStream) {
  fixtures::MemoryFile input(SmallZip());
  zip_file folder(input);
  const std::unique_ptr<i_file> member(folder.open_file(u"b", false));
  input.disk().fail = [](const fixtures::Access& access) {
    return access.operation == fixtures::Operation::kRead
               ? Common::Error(Here(), file_errors::kDriveNotReady)
               : Common::Error();
  };
  EXPECT_TRUE(ReadInPieces(*member, 10).empty());
  const Common::Error error = member->take_error();
  // The member reports a failed read and carries the drive's own error inside as the cause.
  EXPECT_EQ(error.Code(), file_errors::kReadFailed.code);
  EXPECT_EQ(error.Suberror().Code(), file_errors::kDriveNotReady.code);

  // Had the error stayed on the shared stream, the other members could not be read now either.
  input.disk().fail = nullptr;
  EXPECT_EQ(ReadSound(folder), SmallMembers());
}

}  // namespace
