// A host is killed between any two writes to a volume. Who mounts the volume next, and goes on with
// it through any name, finds every older file and folder whole, and no name that leads elsewhere.
// The same when an access to the device had failed before.
//
// To try another volume, or other steps, add a line to one of the tables. ZAR_TEST_SEEDS adds as
// many pairs of stories to each volume; all of them are as many as the stories, squared.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <span>

#include "fs_drivers/open_driver.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/memory_disk.h"
#include "tests/fixtures/seeds.h"
#include "tests/fixtures/volume_steps.h"

namespace {

using fixtures::Bytes;
using fixtures::MemoryDisk;
using fixtures::VolumeState;
using fixtures::VolumeSteps;
using Kind = VolumeState::Node::Kind;

// --- The tables ---------------------------------------------------------------------------------

struct FileSystem {
  std::string name;
  uint64_t size;
  std::string make;
  std::string check;        // a volume that nobody killed anything on
  bool adds_zeros = false;  // what is added to a file may be a hole at first
};

#define HFSPLUS "python3 -B '" ZAR_TESTS "/fixtures/hfsplus.py' "
#define NTFS(cluster) \
  "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " #cluster " $img", "ntfsresize -i -f $img"
const FileSystem kFileSystems[] = {
    {"Fat12", 200 << 10, "mkfs.fat -F12 -s1 -r32 $img", "fsck.fat -n $img"},
    {"Fat16", 2400 << 10, "mkfs.fat -F16 -s1 -r32 $img", "fsck.fat -n $img"},
    {"Fat32", 34 << 20, "mkfs.fat -F32 -s1 $img", "fsck.fat -n $img"},
    {"Ext2", 512 << 10, "mke2fs -q -F -t ext2 -b 1024 -N 64 $img", "e2fsck -fn $img"},
    {"Ext3", 3 << 20, "mke2fs -q -F -t ext3 -b 1024 -N 64 -J size=1 $img", "e2fsck -fn $img"},
    {"Ext4", 512 << 10, "mke2fs -q -F -t ext4 -b 1024 -N 64 -O ^metadata_csum,^has_journal $img",
     "e2fsck -fn $img", /*adds_zeros=*/true},
    {"Ntfs512", 2 << 20, NTFS(512)},
    {"Ntfs1024", 2 << 20, NTFS(1024)},
    {"Ntfs4096", 3 << 20, NTFS(4096)},
    {"Ntfs65536", 20 << 20, NTFS(65536)},
    {"HfsPlus", 1 << 20, HFSPLUS "format $img --block 512 --node 1024 --clump 4096",
     HFSPLUS "check $img"},
    {"HfsPlusJournal", 2 << 20,
     HFSPLUS "format $img --block 512 --node 1024 --clump 4096 --journal 524288",
     HFSPLUS "check $img"},
    // So small that most changes are stored at once, without room for many copies.
    {"HfsPlusSmall", 320 << 10, HFSPLUS "format $img --block 512 --node 1024 --clump 4096",
     HFSPLUS "check $img"},
    // The journal's ring comes to its end with every few changes, and is too short for some.
    {"HfsPlusShortJournal", 512 << 10,
     HFSPLUS "format $img --block 512 --node 1024 --clump 4096 --journal 20480",
     HFSPLUS "check $img"},
};

// Volumes on which other systems have lived. A copy of what is there lies in the folder "files".
#define NTFS_FILES "python3 -B '" ZAR_TESTS "/fixtures/ntfs_files.py' "
#define USED_NTFS(cluster, records)                                                            \
  "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " #cluster " $img && mkdir files && " NTFS_FILES \
  "live $img " #cluster " " #records " && " NTFS_FILES "extract $img files",                   \
      "ntfsresize -i -f $img"
#define USED(kind) " && sh '" ZAR_TESTS "/fixtures/live.sh' " #kind " $img"
const FileSystem kUsedVolumes[] = {
    {"UsedFat12", 200 << 10, "mkfs.fat -F12 -s1 -r32 $img" USED(fat), "fsck.fat -n $img"},
    {"UsedFat16", 2400 << 10, "mkfs.fat -F16 -s1 -r32 $img" USED(fat), "fsck.fat -n $img"},
    {"UsedExt2", 512 << 10, "mke2fs -q -F -t ext2 -b 1024 -N 128 $img" USED(ext),
     "e2fsck -fn $img"},
    {"UsedExt3", 2200 << 10, "mke2fs -q -F -t ext3 -b 1024 -N 400 -J size=1 $img" USED(ext),
     "e2fsck -fn $img"},
    {"UsedExt4", 512 << 10,
     "mke2fs -q -F -t ext4 -b 1024 -N 128 -O ^metadata_csum,^has_journal $img" USED(ext),
     "e2fsck -fn $img", /*adds_zeros=*/true},
    {"UsedHfsPlus", 320 << 10,
     "mkdir -p files/F files/G && seq 9999 | head -c 3000 >files/one && "
     "seq 9999 | tail -c 9000 >files/F/two && seq 99999 | head -c 130000 >files/rest && "
     "for i in 1 2 3 4; do seq $i 99999 | head -c 20000 >files/F/$i; done && " HFSPLUS
     "format $img --block 512 --node 4096 --clump 16384 --files files --gaps",
     HFSPLUS "check $img"},
    // The MFT's record is nearly full; its name has left it; so has the rest of its run list.
    {"UsedNtfs512", 2 << 20, USED_NTFS(512, 520)},
    {"UsedNtfs512Name", 2 << 20, USED_NTFS(512, 530)},
    {"UsedNtfs512Rest", 2 << 20, USED_NTFS(512, 545)},
    {"UsedNtfs1024", 3 << 20, USED_NTFS(1024, 890)},
    {"UsedNtfs1024Rest", 3 << 20, USED_NTFS(1024, 915)},
    {"UsedNtfs4096", 6 << 20, USED_NTFS(4096, 1600)},
};

// Others who list volumes, in other ways than the library. The file "folders" tells debugfs what to
// list.
struct Reader {
  std::string file_systems;  // those whose names hold this
  std::string list;
};
const Reader kReaders[] = {
    {"Fat", "mdir -a -b -/ -i $img ::"},
    {"Ext", "debugfs -f folders $img"},
    {"Ntfs", "ntfsls -f -R $img"},
};

// What is on a volume before a story begins.
struct Start {
  std::string name;
  std::string steps;
  std::string file_system = "";  // those whose names begin so
};
const std::string kLongName(87, 'n');
const Start kStarts[] = {
    {"Roomy",
     "create one 3000; folder F; create F/two 20000; create F/empty 0; folder F/inner; "
     "create F/inner/three 700; folder G"},
    {"Crowded",  // names fill whole clusters, free space lies in small pieces
     "create one 3000; folder F; create F/two 9000; folder G; crowd F/a-longer-name- 20 600; "
     "crowd G/b 14 600; thin F/a-longer-name- 20"},
    {"FullRoot", "create one 3000; folder F; create F/two 9000; folder G; crowd R 28 0", "Fat"},
    {"AlmostFullRoot", "create one 3000; folder F; create F/two 9000; folder G; crowd R 25 0",
     "Fat"},
    {"Wide",  // the root's entries lie in three places, of which each has room for one short name
     "folder F; folder F/inner; crowd " + kLongName + "a 9 0; crowd s 5 0; crowd " + kLongName +
         "b 10 0; crowd t 2 0; create F/two 9000; create one 3000; folder G; thin s 1; thin t 1",
     "Ext"},
    {"Scattered",  // nothing is free but single pieces
     "create one 3000; folder F; create F/two 9000; folder G; crowd G/b 60 1100; "
     "create rest 3000000; thin G/b 60",
     "Ntfs512"},
    {"ManyNames",  // files take several records
     "create one 3000; folder F; create F/two 9000; folder G; link one F/" + kLongName +
         "1; link one F/" + kLongName + "2; link one F/" + kLongName + "3; link one " + kLongName +
         "4; link F/two F/" + kLongName + "5; link F/two F/" + kLongName + "6; link F/two F/" +
         kLongName + "7; link F/two " + kLongName + "8",
     "Ntfs"},
    {"Splintered",  // free space lies in single blocks, the smallest that there are
     "create one 1500; folder F; create F/two 3000; folder G; crowd F/a 30 500; create all 999999; "
     "thin F/a 30",
     "HfsPlusS"},
};

const std::string kStories[] = {
    "create new 5000",
    "create one 2000",
    "append one 300",
    "append F/two 9000",
    "delete F/two; append one 50; cut one 9000",
    "cut F/two 100",
    "delete one",
    "delete F/two",
    "folder M; folder M/N; create M/N/new 100; flush; move M/N N; remove M",
    "move one uno",
    "move one F/one",
    "move F/two two",
    "move G F/G",
    "move F G/F",
    "move G F/G; remove F/G",
    "move one uno; create one 900",
    "move one uno; create one 900; create new 900",
    "move one another; create one 900; create new-and-long 900",
    "move G H; remove H",
    "folder M; create M/new 100",
    "folder M; link one M/N; delete one",
    "link one F/N; delete one",
    "remove G",
    "restore F/two one",
    "restore one new",
    "point L F/two",
    "hide one",
    "move one uno; create one 0; hide G",
    "crowd F/" + kLongName + " 4 0; append F/two 9000",
    "crowd F/not-so-long-name- 12 0; flush; thin F/not-so-long-name- 12; "
    "crowd F/not-so-long-name- 12 0; flush; thin F/not-so-long-name- 12",
    "create new 20480; flush; append new 300; create new 900",
    "cut one 100; flush; folder M; flush; create M/new 900; flush; delete F/two",
};

// The MFT grows, and so does a folder's index. Too long to let each access fail, too.
const std::string kNtfsStories[] = {
    "crowd F/" + kLongName + " 60 0",
};

// --- What is found ------------------------------------------------------------------------------

// What the volume may hold from one moment on, until the next.
struct Moment {
  size_t writes;  // that the device had taken
  std::vector<VolumeState> states;
  bool stored = false;  // all of it is on the device
};

struct Found {
  std::string path;
  Kind kind;
  Bytes bytes;
  std::set<int> nodes;  // that it may be

  bool IsOneOf(const std::set<int>& others) const {
    return std::ranges::any_of(nodes, [&](int node) { return others.contains(node); });
  }
};

std::string Code(file_object& object) {
  std::ostringstream text;
  text << "error " << std::hex << object.take_error().Code();
  return text.str();
}

std::optional<Bytes> Read(rio_dir& root, const std::string& path) {
  const std::unique_ptr<ri_file> file(root.open_file(Utf8ToWide(path), true));
  if (!file) {
    ADD_FAILURE() << path << " cannot be opened: " << Code(root);
    return {};
  }
  Bytes bytes(file->size());
  uint64_t done = 0;
  if (!bytes.empty()) file->read(bytes.data(), bytes.size(), done);
  EXPECT_EQ(done, bytes.size()) << path << " cannot be read: " << Code(*file);
  return bytes;
}

// All that is listed, a folder before what is in it. `states` tell what may be there.
void Explore(rio_dir& root, const std::vector<const VolumeState*>& states, const std::string& path,
             const std::set<int>& folders, std::vector<Found>& all) {
  ASSERT_LT(std::ranges::count(path, '/'), 10) << "endless path";
  const std::unique_ptr<rio_dir> folder(root.open_dir(path.empty() ? u"." : Utf8ToWide(path)));
  ASSERT_TRUE(folder) << path << ": " << Code(root);
  std::set<std::string> names;
  std::vector<Found> entries;
  const std::unique_ptr<i_dir::iterator> entry(folder->begin());
  ASSERT_TRUE(entry) << path << ": " << Code(*folder);
  for (; !entry->has_error(); entry->next()) {
    const std::string name = WideToUtf8(entry->name());
    if (name[0] == '.' || name[0] == '$' || name == "lost+found") continue;
    EXPECT_TRUE(names.insert(name).second) << path << ": " << name << " is listed twice";
    Found found{path.empty() ? name : path + "/" + name, Kind::kFile, {}, {}};
    const object_kind kind = entry->kind();
    if (kind == object_kind::file_symlink || kind == object_kind::folder_symlink ||
        kind == object_kind::name_surrogate_folder) {
      found.kind = Kind::kLink;
      EXPECT_FALSE(entry->link_target().empty()) << found.path;
    } else if (IsFolderKind(kind)) {
      found.kind = Kind::kFolder;
    }
    for (const VolumeState* state : states) {
      for (const int parent : folders) {
        const auto node = state->nodes.find(parent);
        if (node == state->nodes.end()) continue;
        const auto known = node->second.entries.find(name);
        if (known != node->second.entries.end() &&
            state->nodes.at(known->second).kind == found.kind) {
          found.nodes.insert(known->second);
        }
      }
    }
    EXPECT_FALSE(found.nodes.empty()) << "nobody called anything " << found.path;
    entries.push_back(std::move(found));
  }
  EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code) << "listing of " << path;
  for (Found& found : entries) {
    if (found.kind == Kind::kFile) found.bytes = Read(root, found.path).value_or(Bytes());
    all.push_back(found);
    if (found.kind == Kind::kFolder) Explore(root, states, found.path, found.nodes, all);
  }
}

// Contents that were being changed may have any length between the old and the new one, and any of
// their bytes at each place. What is being cut off may be zeros.
bool MayHold(const std::vector<const VolumeState*>& states, int node, const Bytes& bytes,
             bool adds_zeros) {
  std::map<int, std::vector<const Bytes*>> versions;
  for (const VolumeState* state : states) {
    const auto found = state->nodes.find(node);
    if (found != state->nodes.end()) {
      versions[found->second.version].push_back(found->second.bytes.get());
    }
  }
  const auto first = states[0]->nodes.find(node);
  static const Bytes kNone;
  for (auto& [version, contents] : versions) {
    if (first == states[0]->nodes.end() || first->second.version != version) {
      contents.insert(contents.begin(), &kNone);
    }
    if (std::ranges::any_of(contents, [&](auto* content) { return *content == bytes; }))
      return true;
    const auto [least, most] = std::ranges::minmax(contents, {}, &Bytes::size);
    if (bytes.size() < least->size() || bytes.size() > most->size()) continue;
    const auto has_byte = [&](size_t i) {
      bool is_cut = false, was_there = false;
      for (const Bytes* content : contents) {
        if (i < content->size() && (*content)[i] == bytes[i]) return true;
        is_cut |= was_there && i >= content->size();
        was_there |= i < content->size();
      }
      return (is_cut || (adds_zeros && i >= least->size())) && bytes[i] == 0;
    };
    size_t same = 0;
    while (same < bytes.size() && has_byte(same)) ++same;
    if (same == bytes.size()) return true;
  }
  return false;
}

// The paths in what one of the other readers answered.
std::set<std::string> ParseListing(const std::string& listing) {
  std::set<std::string> paths;
  std::string folder;
  std::istringstream lines(listing);
  const std::string command = "debugfs: ls -p /";
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with("::/")) {  // mdir: each with its path, folders with a slash behind it
      paths.insert(line.substr(3, line.size() - 3 - line.ends_with('/')));
    } else if (line.starts_with(command)) {
      folder = line.substr(command.size());
    } else if (line.starts_with('/') && line.ends_with(':')) {  // ntfsls: a folder, then its names
      folder = line.substr(1, line.size() - 2);
    } else if (line.starts_with('/')) {  // debugfs: /inode/mode/user/group/name/size/
      std::istringstream fields(line);
      for (int i = 0; i < 6; ++i) std::getline(fields, line, '/');
      paths.insert(folder.empty() ? line : folder + "/" + line);
    } else {
      paths.insert(folder.empty() ? line : folder + "/" + line);
    }
  }
  return paths;
}

// --- The test -----------------------------------------------------------------------------------

struct Volume {
  const FileSystem& system;
  const Start& start;
};
std::ostream& operator<<(std::ostream& out, const Volume& volume) {
  return out << volume.system.name << volume.start.name;
}

std::vector<Volume> UsedVolumes() {
  static const Start kAsItIs;
  std::vector<Volume> volumes;
  for (const FileSystem& system : kUsedVolumes) volumes.push_back({system, kAsItIs});
  return volumes;
}

std::vector<Volume> Volumes() {
  std::vector<Volume> volumes = UsedVolumes();
  for (const FileSystem& system : kFileSystems) {
    for (const Start& start : kStarts) {
      if (system.name.starts_with(start.file_system)) volumes.push_back({system, start});
    }
  }
  return volumes;
}

std::vector<std::string> Split(const std::string& story) {
  std::vector<std::string> steps;
  std::istringstream rest(story);
  for (std::string step; std::getline(rest >> std::ws, step, ';');) steps.push_back(step);
  return steps;
}

class KilledHost : public testing::TestWithParam<Volume> {
 protected:
  void SetUp() override {
    ASSERT_TRUE(image.Run(GetParam().system.make)) << image.output();
    Load();
    auto root = Mount();
    ASSERT_TRUE(root);
    VolumeSteps steps(*root, start);
    const auto files = std::filesystem::path(image.path()).replace_filename("files");
    if (std::filesystem::exists(files)) steps.TakeOver(files);
    for (const std::string& step : Split(GetParam().start.steps)) steps.Do(step);
    ASSERT_GT(start.Find("F/two"), 0) << image.output();
    root = nullptr;
    disk->Forget();
  }

  void Load() {
    std::ifstream file(image.path(), std::ios::binary);
    Bytes bytes(GetParam().system.size);
    file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    disk = std::make_unique<MemoryDisk>(std::move(bytes));
  }
  void Store() {
    std::ofstream(image.path(), std::ios::binary)
        .write(reinterpret_cast<const char*>(disk->bytes().data()),
               static_cast<std::streamsize>(disk->bytes().size()));
  }
  // What the system's own checker says of the volume; empty when it is content.
  std::string Judge() {
    Store();
    return image.Run(GetParam().system.check) ? "" : image.output();
  }

  // Others list every older file, too.
  void AskOthers(const std::vector<const VolumeState*>& states, const std::vector<Found>& all) {
    const auto reader = std::ranges::find_if(kReaders, [](const Reader& each) {
      return GetParam().system.name.find(each.file_systems) != std::string::npos;
    });
    if (reader == std::end(kReaders)) return;
    std::ofstream folders(std::filesystem::path(image.path()).replace_filename("folders"));
    folders << "ls -p /\n";
    for (const Found& found : all) {
      if (found.kind == Kind::kFolder) folders << "ls -p /" << found.path << "\n";
    }
    folders.close();
    Store();
    if (!image.Run(reader->list)) {
      // They may take a volume only after its next change.
      disk->TakeBack([&] {
        std::map<std::string, Bytes> made;
        auto root = Mount();
        CreateNew(*root, made);
        Remount(std::move(root));
        Store();
      });
      EXPECT_TRUE(image.Run(reader->list)) << image.output();
    }
    const std::set<std::string> listed = ParseListing(image.output());
    for (const Found& found : all) {
      const bool is_older =
          std::ranges::all_of(states, [&](auto* state) { return state->Find(found.path) > 0; });
      EXPECT_TRUE(!is_older || listed.contains(found.path))
          << found.path << " is not among what others list:\n"
          << image.output();
    }
  }

  std::unique_ptr<rio_dir> Mount() {
    return TryMountFileSystem(*disk, 0, Fdisk::SectorCount(*disk));
  }

  struct Failure {
    Fdisk::IoOperation operation;
    size_t later;  // accesses that succeed before
  };

  // Lives the story on the start volume. Answers whether the failure was met.
  bool Live(const std::string& story, std::optional<Failure> failure = {}) {
    disk->GoTo(0);
    disk->Forget();
    VolumeState state = start;
    moments = {{0, {state}, true}};
    auto root = Mount();
    const size_t before = failure ? disk->Count(failure->operation) : 0;
    if (failure) disk->Fail(failure->operation, failure->later);
    VolumeSteps steps(*root, state);
    for (const std::string& step : Split(story + "; flush; flush")) {
      const bool succeeded = steps.Do(step);
      moments.push_back({disk->writes(), {steps.intended(), state}, step == "flush" && succeeded});
    }
    EXPECT_TRUE(moments.back().stored) << "the last flush failed";
    root = nullptr;
    disk->Heal();
    moments.push_back({disk->writes(), {state}, true});
    return failure && disk->Count(failure->operation) > before + failure->later;
  }

  // What the volume may hold after so many writes.
  std::vector<const VolumeState*> StatesAt(size_t writes) const {
    size_t first = 0;
    for (size_t i = 0; i < moments.size(); ++i) {
      if (moments[i].stored && moments[i].writes <= writes) first = i;
    }
    std::vector<const VolumeState*> states = {&moments[first].states.back()};
    for (size_t i = first + 1; i < moments.size() && moments[i - 1].writes < writes; ++i) {
      for (const VolumeState& state : moments[i].states) states.push_back(&state);
    }
    return states;
  }

  // Everything older is there, and nothing that should not be.
  std::vector<Found> Check(const std::vector<const VolumeState*>& states) {
    std::vector<Found> all;
    const auto root = Mount();
    EXPECT_TRUE(root) << "cannot be mounted";
    if (!root) return all;
    Explore(*root, states, "", {0}, all);
    std::set<int> seen, folders;
    const bool adds_zeros = GetParam().system.adds_zeros;
    for (const Found& found : all) {
      // Who empties one of two would empty both.
      EXPECT_TRUE(found.kind != Kind::kFolder || found.nodes.size() != 1 ||
                  folders.insert(*found.nodes.begin()).second)
          << found.path << " is another folder, too";
      bool is_whole = found.kind != Kind::kFile;
      for (const int node : found.nodes) {
        if (!is_whole && !MayHold(states, node, found.bytes, adds_zeros)) continue;
        is_whole = true;
        seen.insert(node);
      }
      EXPECT_TRUE(is_whole) << found.path << " holds something else, " << found.bytes.size()
                            << " bytes";
    }
    for (const auto& [node, older] : states[0]->nodes) {
      const bool stays = std::ranges::all_of(
          states, [&, number = node](auto* state) { return state->nodes.contains(number); });
      EXPECT_TRUE(!stays || node == 0 || seen.contains(node))
          << PathOf(*states[0], node) << " is lost";
    }
    return all;
  }
  static std::string PathOf(const VolumeState& state, int node) {
    for (const auto& [number, folder] : state.nodes) {
      for (const auto& [name, entry] : folder.entries) {
        if (entry == node) return number == 0 ? name : PathOf(state, number) + "/" + name;
      }
    }
    return "?";
  }

  // --- Going on ---

  // New files take what is free, if anything is.
  void CreateNew(rio_dir& root, std::map<std::string, Bytes>& made) {
    const std::string name = "new" + std::to_string(made.size());
    const std::unique_ptr<rio_file> file(root.create_file(Utf8ToWide(name), true, nullptr));
    root.take_error();
    if (!file) return;
    const Bytes bytes = fixtures::ContentsOf(100'000 + static_cast<uint32_t>(made.size()), 600);
    uint64_t done = 0;
    file->write(bytes.data(), bytes.size(), done);
    file->take_error();
    made[name] = Bytes(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(done));
  }
  std::unique_ptr<rio_dir> Remount(std::unique_ptr<rio_dir> root) {
    DismountRequest flush;
    root->control(flush);
    EXPECT_FALSE(root->has_error()) << "flushing: " << Code(*root);
    root = nullptr;
    root = Mount();
    EXPECT_TRUE(root) << "cannot be mounted again";
    return root;
  }
  void ExpectHeld(rio_dir& root, const std::string& path, const Bytes& expected) {
    const auto bytes = Read(root, path);
    EXPECT_TRUE(bytes && *bytes == expected) << path << " is not what it was";
  }

  // Every second file becomes shorter and gets other bytes; nothing else changes.
  void ChangeFiles(const std::vector<Found>& all, size_t parity) {
    std::map<std::string, Bytes> made, changed;
    std::set<int> nodes;
    auto root = Mount();
    for (size_t i = 0; i < all.size(); ++i) {
      const Found& found = all[i];
      if (found.kind != Kind::kFile || i % 2 != parity || found.IsOneOf(nodes)) continue;
      const std::unique_ptr<rio_file> file(root->open_rw(Utf8ToWide(found.path), true));
      ASSERT_TRUE(file) << found.path << " cannot be changed: " << Code(*root);
      nodes.insert(found.nodes.begin(), found.nodes.end());
      Bytes& bytes = changed[found.path] = found.bytes;
      bytes.resize(bytes.size() / 3);
      file->set_size(bytes.size());
      EXPECT_FALSE(file->has_error()) << found.path << " cannot be cut: " << Code(*file);
      CreateNew(*root, made);
      const Bytes more = fixtures::ContentsOf(200'000 + static_cast<uint32_t>(i), 700);
      uint64_t done = 0;
      file->seek_set(bytes.size());
      file->write(more.data(), more.size(), done);
      file->take_error();
      bytes.insert(bytes.end(), more.begin(), more.begin() + static_cast<ptrdiff_t>(done));
    }
    root = Remount(std::move(root));
    if (!root) return;
    for (const auto& [name, bytes] : made) ExpectHeld(*root, name, bytes);
    for (const auto& [path, bytes] : changed) ExpectHeld(*root, path, bytes);
    for (const Found& found : all) {
      if (found.kind == Kind::kFile && !found.IsOneOf(nodes)) {
        ExpectHeld(*root, found.path, found.bytes);
      }
    }
  }

  // Every second file goes, then the others and the folders; new files come instead.
  void DeleteAll(const std::vector<Found>& all, size_t parity) {
    std::map<std::string, Bytes> made;
    std::set<int> gone;
    auto root = Mount();
    const auto remove = [&](const Found& found) {
      const std::u16string path = Utf8ToWide(found.path);
      if (found.kind != Kind::kFolder) root->delete_file(path);
      // Links may be folders, too.
      if (found.kind == Kind::kFolder || (found.kind == Kind::kLink && root->take_error())) {
        root->remove_dir(path);
      }
      // A second name may be gone, or lie in a folder that is.
      const bool may_be_gone = std::ranges::any_of(all, [&](const Found& other) {
        return found.path.starts_with(other.path) && other.IsOneOf(gone);
      });
      EXPECT_TRUE(!root->has_error() || may_be_gone)
          << found.path << " cannot be deleted: " << Code(*root);
      root->take_error();
      gone.insert(found.nodes.begin(), found.nodes.end());
      CreateNew(*root, made);
    };
    for (size_t i = 0; i < all.size(); ++i) {
      if (all[i].kind != Kind::kFolder && i % 2 == parity) remove(all[i]);
    }
    root = Remount(std::move(root));
    if (!root) return;
    for (const auto& [name, bytes] : made) ExpectHeld(*root, name, bytes);
    for (const Found& found : all) {
      if (found.kind == Kind::kFile && !found.IsOneOf(gone)) {
        ExpectHeld(*root, found.path, found.bytes);
      }
    }
    for (size_t i = 0; i < all.size(); ++i) {
      if (all[i].kind != Kind::kFolder && i % 2 != parity) remove(all[i]);
    }
    for (size_t i = all.size(); i-- > 0;) {
      if (all[i].kind == Kind::kFolder) remove(all[i]);
    }
    root = Remount(std::move(root));
    if (!root) return;
    for (const auto& [name, bytes] : made) ExpectHeld(*root, name, bytes);
  }

  // In one of four ways after the other; with seeds that somebody asked for, in all of them.
  void GoOn(const std::vector<Found>& all) {
    const size_t life = lives++;
    const size_t first = fixtures::AreSeedsWanted() ? 0 : life % 4;
    const size_t end = fixtures::AreSeedsWanted() ? 4 : first + 1;
    for (size_t way = first; way < end; ++way) {
      const size_t parity = way / 2;
      SCOPED_TRACE(parity ? "going on with odd files" : "going on with even files");
      disk->TakeBack([&] { way % 2 == 0 ? ChangeFiles(all, parity) : DeleteAll(all, parity); });
    }
  }

  // The stories of the table, then pairs of them, in an order that mixes them.
  static std::vector<std::string> Stories(int pairs_by_default) {
    std::vector<std::string> stories(std::begin(kStories), std::end(kStories));
    const size_t count = stories.size(), all = count * count;
    size_t step = all * 5 / 8;
    while (std::gcd(step, all) != 1) ++step;
    for (const size_t seed : fixtures::Seeds(pairs_by_default)) {
      if (seed > all) break;
      const size_t pair = seed * step % all;
      stories.push_back(kStories[pair / count] + "; " + kStories[pair % count]);
    }
    return stories;
  }

  fixtures::DiskImage image{GetParam().system.size};
  std::unique_ptr<MemoryDisk> disk;
  VolumeState start;
  std::vector<Moment> moments;
  size_t lives = 0;  // that went on
};

INSTANTIATE_TEST_SUITE_P(Volumes, KilledHost, testing::ValuesIn(Volumes()),
                         testing::PrintToStringParamName());

TEST_P(KilledHost, LosesNothing) {
  std::vector<std::string> stories = Stories(10);
  if (GetParam().system.name.find("Ntfs") != std::string::npos) {
    stories.insert(stories.end(), std::begin(kNtfsStories), std::end(kNtfsStories));
  }
  for (const std::string& story : stories) {
    SCOPED_TRACE(story);
    Live(story);
    EXPECT_EQ(Judge(), "");
    for (size_t cut = 0; cut <= disk->writes() && !HasFailure(); ++cut) {
      SCOPED_TRACE(testing::Message() << "killed after " << cut << " of " << disk->writes());
      disk->GoTo(cut);
      std::vector<Found> all;
      disk->TakeBack([&] { all = Check(StatesAt(cut)); });
      if (lives % 9 == 0) AskOthers(StatesAt(cut), all);  // each is a process of its own
      if (!HasFailure()) GoOn(all);
    }
    if (HasFailure()) return;
  }
}

TEST_P(KilledHost, LosesNothingAfterAFailure) {
  // Used volumes hold so much that only some accesses fail there, others with each story.
  const bool is_used = GetParam().system.name.starts_with("Used");
  const size_t step = is_used && !fixtures::AreSeedsWanted() ? 23 : 1;
  size_t tried = 0;
  for (const std::string& story : Stories(0)) {
    for (const auto operation : {Fdisk::IoOperation::kWrite, Fdisk::IoOperation::kRead}) {
      const char* const what = operation == Fdisk::IoOperation::kRead ? "read " : "write ";
      for (size_t failing = tried++ % step; Live(story, Failure{operation, failing});
           failing += step) {
        SCOPED_TRACE(testing::Message() << story << "; failing " << what << failing);
        for (size_t cut = 0; cut <= disk->writes() && !HasFailure(); ++cut) {
          SCOPED_TRACE(testing::Message() << "killed after " << cut << " of " << disk->writes());
          disk->GoTo(cut);
          disk->TakeBack([&] { Check(StatesAt(cut)); });
        }
        if (HasFailure()) return;
      }
    }
  }
}

// Nobody killed anything here.
class UsedVolume : public KilledHost {};

INSTANTIATE_TEST_SUITE_P(Volumes, UsedVolume, testing::ValuesIn(UsedVolumes()),
                         testing::PrintToStringParamName());

TEST_P(UsedVolume, TakesFilesUntilItIsFull) {
  auto root = Mount();
  VolumeState state = start;
  VolumeSteps steps(*root, state);
  int files = 0;
  while (steps.Do("create F/" + kLongName + std::to_string(files) + " 2000")) ++files;
  EXPECT_LT(root->free_space().free, GetParam().system.size / 16) << "after " << files << " files";
  EXPECT_TRUE(steps.Do("delete F/" + kLongName + "0"));  // the checkers want some room
  EXPECT_TRUE(steps.Do("flush"));
  root = nullptr;
  EXPECT_EQ(Judge(), "");
  AskOthers({&state}, Check({&state}));
}

}  // namespace
