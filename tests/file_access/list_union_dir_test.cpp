/*
 * Checks a union that presents an ordered list of folders as one. Reading and moving use the first
 * folder that has the file, creating uses the first folder of the list, and deleting reaches all
 * of them. Only a missing file or folder lets a search go on to the next member; other errors end
 * it. Most tests build the union over folders in memory, whose contents and failures they control,
 * and the last ones repeat the main rules on disk.
 */
#include "file_access/union/list_union_dir.h"

#include <gtest/gtest.h>

#include "file_access/join_path.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"
#include "tests/fixtures/memory_dir.h"
#include "tests/fixtures/temp_folder.h"

namespace {

using fixtures::Access;
using fixtures::MemoryDir;
using fixtures::Operation;
using fixtures::TempFolder;
using Bytes = std::vector<uint8_t>;

uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// Takes ownership of the file. A null pointer gives empty bytes, so a failed open and an empty
// file look alike and callers check the error separately. At most 100 bytes are read.
Bytes ReadAll(i_file* opened) {
  const std::unique_ptr<i_file> file(opened);
  if (!file) return {};
  Bytes bytes(100);
  uint64_t done = 0;
  file->read(bytes.data(), bytes.size(), done);
  bytes.resize(done);
  return bytes;
}

// The union takes over the raw pointers, so callers pass folders that nobody else deletes. Their
// order is the order of search.
std::unique_ptr<list_union_dir> MakeUnion(std::vector<rio_dir*> folders) {
  dir_list members;
  for (rio_dir* folder : folders) members.emplace_back(folder);
  return std::make_unique<list_union_dir>(std::make_shared<const dir_list>(std::move(members)));
}

const Bytes kInA = {'A'};
const Bytes kInB = {'B'};

// Two folders in memory and their union. Files of `a` hold kInA, those of `b` kInB.
struct TwoFolders {
  TwoFolders(std::vector<std::u16string> names_a, std::vector<std::u16string> names_b) {
    for (const auto& name : names_a) a.Put(name, kInA);
    for (const auto& name : names_b) b.Put(name, kInB);
  }

  // Both folders must stay before `both`, whose initializer opens them. The union owns the objects
  // that open_dir returns, while `a` and `b` remain here for looking at the files behind its back.
  MemoryDir a;
  MemoryDir b;
  std::unique_ptr<list_union_dir> both = MakeUnion({a.open_dir(u"."), b.open_dir(u".")});
};

// Runs through all four ways the file can be spread over two folders. Each changing operation gets
// new folders, because a deletion or move would spoil the next check.
TEST(ListUnionDir, TakesEachFileFromTheFirstFolderThatHasIt) {
  for (const bool in_a : {false, true}) {
    for (const bool in_b : {false, true}) {
      SCOPED_TRACE(testing::Message() << in_a << in_b);
      const std::vector<std::u16string> x = {u"x"};
      const auto names_a = in_a ? x : std::vector<std::u16string>();
      const auto names_b = in_b ? x : std::vector<std::u16string>();
      const Bytes expected = in_a ? kInA : in_b ? kInB : Bytes();
      const uint32_t outcome = in_a || in_b ? 0 : file_errors::kNotFound.code;

      TwoFolders opened(names_a, names_b);
      EXPECT_EQ(ReadAll(opened.both->open_file(u"x", true)), expected);
      EXPECT_EQ(TakeCode(*opened.both), outcome);
      EXPECT_EQ(ReadAll(opened.both->open_rw(u"x", true)), expected);
      const std::unique_ptr<i_dir::iterator> found(opened.both->find(u"x"));
      EXPECT_EQ(TakeCode(*opened.both), outcome);
      if (found) {
        // An entry must lead to the same copy as the name does, both through its identifier and
        // directly.
        const std::unique_ptr<file_identifier> identifier(found->identifier());
        EXPECT_EQ(ReadAll(opened.both->open_file(identifier.get(), true)), expected);
        EXPECT_EQ(ReadAll(opened.both->open_file(found.get(), true)), expected);
      }

      TwoFolders deleted(names_a, names_b);
      deleted.both->delete_file(u"x");
      EXPECT_EQ(TakeCode(*deleted.both), outcome);
      // Both copies have to go; if only the one in `a` were deleted, the one in `b` would appear
      // in its place.
      EXPECT_TRUE(deleted.a.Files().empty());
      EXPECT_TRUE(deleted.b.Files().empty());

      TwoFolders created(names_a, names_b);
      const std::unique_ptr<rio_file> file(created.both->create_file(u"x", false, nullptr));
      EXPECT_TRUE(file);
      EXPECT_EQ(TakeCode(*created.both), 0u);
      // The new file is empty and lies in `a`, even if `a` already had an "x" with contents or
      // only `b` had one. A copy in `b` stays.
      EXPECT_EQ(created.a.Files(), (MemoryDir::FileMap{{u"x", {}}}));
      EXPECT_EQ(created.b.Files().size(), in_b ? 1u : 0u);

      TwoFolders moved(names_a, names_b);
      moved.both->move(u"x", u"y");
      EXPECT_EQ(TakeCode(*moved.both), outcome);
      EXPECT_EQ(moved.a.Files().contains(u"y"), in_a);
      // With a copy in each folder only the one in `a` is renamed, so "y" appears in `b` only when
      // `a` had no "x".
      EXPECT_EQ(moved.b.Files().contains(u"y"), in_b && !in_a);
    }
  }
}

// If an error other than a missing file sent the search on, the caller would get the contents of
// `b` as if they were current.
TEST(ListUnionDir, NeverTakesAnOlderCopyForAFileThatFails) {
  TwoFolders folders({u"x"}, {u"x"});
  const auto before = folders.b.Files();
  folders.a.disk().fail = [](const Access&) {
    return Common::Error(Here(), file_errors::kAccessDenied);
  };
  // Taking the error here also clears it, so each call is judged by its own. move returns nothing,
  // which is why its check passes a null pointer.
  const auto expect_denied = [&](const void* result) {
    EXPECT_EQ(result, nullptr);
    EXPECT_EQ(TakeCode(*folders.both), file_errors::kAccessDenied.code);
    EXPECT_EQ(folders.b.Files(), before);
  };
  expect_denied(folders.both->open_file(u"x", true));
  expect_denied(folders.both->open_rw(u"x", true));
  expect_denied(folders.both->open_for_write(u"x", true));
  expect_denied(folders.both->begin());
  folders.both->move(u"x", u"y");
  expect_denied(nullptr);
}

TEST(ListUnionDir, ReportsAFileThatCouldNotBeDeletedEverywhere) {
  for (const bool a_refuses : {true, false}) {
    TwoFolders folders({u"x"}, {u"x"});
    (a_refuses ? folders.a : folders.b).disk().fail = [](const Access& access) {
      // Only the deletion itself fails; finding and opening still work. The error must come
      // through whichever of the two folders refuses.
      return access.operation == Operation::kDelete
                 ? Common::Error(Here(), file_errors::kAccessDenied)
                 : Common::Error();
    };
    folders.both->delete_file(u"x");
    EXPECT_EQ(TakeCode(*folders.both), file_errors::kAccessDenied.code);
  }
}

TEST(ListUnionDir, ListsItsFoldersOneAfterTheOther) {
  TwoFolders folders({u"a", u"b"}, {u"b", u"c"});
  // An empty folder comes first and a union is itself a member, so the listing has to pass over a
  // folder without entries and go through nested lists. release() hands the inner union over to
  // the outer one.
  auto all = MakeUnion({MemoryDir().open_dir(u"."), folders.both.release()});
  std::unique_ptr<i_dir::iterator> entry(all->begin());
  std::u16string names;
  std::vector<std::unique_ptr<file_identifier>> identifiers;
  for (; !entry->has_error(); entry->next()) {
    names += entry->name();
    identifiers.emplace_back(entry->identifier());
  }
  // Listing does not merge names: "b" exists in both folders and appears twice, in the order of
  // the members.
  EXPECT_EQ(names, u"abbc");
  // The end stays the end, also for a caller who has taken the error.
  EXPECT_EQ(TakeCode(*entry), file_errors::kEndOfFile.code);
  entry->next();
  EXPECT_EQ(TakeCode(*entry), file_errors::kEndOfFile.code);
  EXPECT_EQ(entry->identifier(), nullptr);

  // Each entry opens in its own folder, also through another union when its own is gone.
  entry.reset();
  all.reset();
  // This union knows nothing of the folders listed above, so an identifier can open its file only
  // by what it carries itself.
  const auto other = MakeUnion({new MemoryDir});
  std::string contents;
  for (const auto& identifier : identifiers) {
    contents += static_cast<char>(ReadAll(other->open_file(identifier.get(), true)).at(0));
  }
  // The two entries called "b" open different files, the first that of `a` and the second that of
  // `b`.
  EXPECT_EQ(contents, "AABB");
}

// Joining to an empty base adds the closing backslash. value() throws if the path is refused,
// which fails the test at once.
std::u16string FolderPath(const std::filesystem::path& path) {
  return JoinPath(u"", platform::PathFromLinux(path.native())).value();
}

TEST(ListUnionDir, WorksOverFoldersOnDisk) {
  const TempFolder mount;
  const TempFolder archive;
  archive.Write("x.zar", kInB);
  archive.Write("sub/y.zar", kInB);
  auto both = MakeUnion(
      {new winnt_dir(FolderPath(mount.path())), new winnt_dir(FolderPath(archive.path()))});

  // "." is the union again, and only what exists hides anything.
  both.reset(dynamic_cast<list_union_dir*>(both->open_dir(u".")));
  // Null here would mean that "." opened something other than a union, since the cast above would
  // fail.
  ASSERT_TRUE(both);
  EXPECT_EQ(ReadAll(both->open_file(u"sub\\y.zar", true)), kInB);
  const std::unique_ptr<rio_dir> sub(both->open_dir(u"sub"));
  ASSERT_TRUE(sub);
  EXPECT_EQ(ReadAll(sub->open_file(u"y.zar", true)), kInB);
  // A folder that no member has gives null rather than a union without members.
  EXPECT_EQ(both->open_dir(u"none"), nullptr);

  // A whole path means the file in all folders.
  EXPECT_TRUE(std::unique_ptr<rio_file>(both->create_file(u"x.zar", false, nullptr)));
  EXPECT_TRUE(std::filesystem::exists(mount.path() / "x.zar"));
  // The new file in `mount` hides this one but must not change it.
  EXPECT_EQ(archive.Read("x.zar"), kInB);
  both->delete_file(FolderPath(mount.path()) + u"x.zar");
  EXPECT_FALSE(both->has_error());
  // The path given lies in `mount`, yet the copy in `archive` has to go as well.
  EXPECT_FALSE(std::filesystem::exists(mount.path() / "x.zar"));
  EXPECT_FALSE(std::filesystem::exists(archive.path() / "x.zar"));
}

// Reading and listing pass over the missing first folder. Creating does not: it belongs to that
// folder alone, so it fails, and the file in `archive` keeps its contents.
TEST(ListUnionDir, DoesWithoutAFolderThatIsMissing) {
  const TempFolder archive;
  archive.Write("x", kInB);
  const auto both = MakeUnion({new winnt_dir(FolderPath(archive.path() / "none" / "none")),
                               new winnt_dir(FolderPath(archive.path()))});
  EXPECT_EQ(ReadAll(both->open_file(u"x", true)), kInB);
  const std::unique_ptr<i_dir::iterator> entry(both->begin());
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->name(), u"x");
  EXPECT_EQ(both->create_file(u"x", true, nullptr), nullptr);
  EXPECT_EQ(archive.Read("x"), kInB);
}

}  // namespace
