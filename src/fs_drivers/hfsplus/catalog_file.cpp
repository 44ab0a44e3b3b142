/*
 * Keeps the files, folders and links of a volume as records of one B-tree. An entry's record is
 * found by its parent and name, while a thread under the entry's own ID leads back to that place,
 * so a lookup by ID takes two steps. A CatalogEntry is a copy: edits reach the tree only through
 * Store, Insert or Move, and a copy read earlier does not see later changes. Creating and deleting
 * also adjust the parent folder's counts in the tree and the volume's totals in the header, which
 * supplies new IDs as well.
 */
#include "fs_drivers/hfsplus/catalog_file.h"

#include <algorithm>
#include <span>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/metadata.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/times.h"

namespace hfsplus {

using namespace catalog_record;

namespace {

constexpr uint32_t kNobody = 99;  // owner and group of what this driver makes

uint32_t Now() { return DateFromMilliseconds(CurrentTimeMilliseconds()); }

// Runs while the constructor still prepares the tree, so it reads the byte through a TreeFile of
// its own. BTree keeps only a reference to the order, so the result must outlive the tree.
const KeyOrder& OrderOf(const VolumeHeader& header, SpecialFile& file) {
  if (!IsHfsx(header)) return catalog_key::kFolded;
  const uint8_t type = TreeFile(file).Get(btree_header::kKeyCompareType);
  // Another value is damage: a search in the wrong order would miss records that exist.
  RequireSound(type == btree_header::kFoldedNames || type == btree_header::kExactNames, Here());
  return type == btree_header::kExactNames ? catalog_key::kExact : catalog_key::kFolded;
}

uint32_t ParentOf(KeyView key) { return catalog_key::kParent.Get(&key[0]); }

// Find treats such names as a plain miss; here a record is about to be written, so they are an
// error.
void RequirePossibleName(std::u16string_view name) {
  if (name.empty() || name.size() > kLongestName) Fail(Here(), file_errors::kNotSupported);
}

// Counts never leave their range, whatever a damaged volume began with.
uint32_t Changed(uint32_t count, int change) {
  // As unsigned, -1 is 2^32 - 1 and the sum wraps: 5 becomes 4, while 0 stays 0 instead of
  // becoming the largest count.
  return change < 0 && count == 0 ? 0 : count + static_cast<uint32_t>(change);
}

// Builds the record that leads from an ID back to parent and name. It must be built again whenever
// either of them changes, as Move does.
std::vector<uint8_t> MakeThread(const CatalogEntry& entry) {
  const Key key = catalog_key::Make(entry.parent, entry.name);
  // The name stands there as it does in the key.
  const auto name = std::span(key).subspan(catalog_key::kNameLength.offset);
  std::vector<uint8_t> thread(thread_record::kNameLength.offset + name.size());
  std::ranges::copy(name, &thread[thread_record::kNameLength.offset]);
  const auto type = entry.IsFolder() ? RecordType::kFolderThread : RecordType::kFileThread;
  kType.Set(&thread[0], static_cast<uint16_t>(type));
  thread_record::kParent.Set(&thread[0], entry.parent);
  return thread;
}

}  // namespace

CatalogFile::CatalogFile(HFSPlusMetadata& metadata, SpecialFile& file)
    : metadata_(metadata), tree_(file, OrderOf(metadata.header, file)) {}

// Accepts file and folder records only, and copies the data, so the entry stays usable when the
// tree changes.
CatalogEntry CatalogFile::ReadEntry(const BTree::Cursor& record) const {
  const BTree::Data data = record.data();
  const bool has_type = data.size() >= kFolderSize;
  // A record too short to hold a folder is given a thread's type without being read, so the check
  // below refuses it along with real threads.
  const RecordType type = has_type ? TypeOf(&data[0]) : RecordType::kFolderThread;
  RequireSound(
      type == RecordType::kFolder || (type == RecordType::kFile && data.size() >= kFileSize),
      Here());
  return {ParentOf(record.key()), catalog_key::Name(record.key()).Text(),
          std::vector<uint8_t>(data.begin(), data.end())};
}

std::optional<CatalogEntry> CatalogFile::Find(uint32_t parent, std::u16string_view name) {
  if (name.empty() || name.size() > kLongestName) return std::nullopt;
  const Key key = catalog_key::Make(parent, name);
  const BTree::Cursor record = tree_.Seek(key);
  // Seek stops at the first record not before the key, which may be a different one, so a hit
  // needs the comparison.
  if (!record.AtEnd() && tree_.AreEqual(record.key(), key)) return ReadEntry(record);
  // A device may have died while the nodes above the leaves were behind.
  if (!metadata_.was_left_in_change()) return std::nullopt;
  return Search([&](const BTree::Cursor& any) { return tree_.AreEqual(any.key(), key); });
}

// In all leaves, one after the other.
template <typename Accept>
std::optional<CatalogEntry> CatalogFile::Search(Accept accept) {
  // `accept` also sees threads, which ReadEntry refuses. It must pick only files or folders, or
  // return false throughout to make this a plain walk.
  for (auto record = tree_.Seek(catalog_key::Make(0, u"")); !record.AtEnd(); record.Next()) {
    if (accept(record)) return ReadEntry(record);
  }
  return std::nullopt;
}

CatalogEntry CatalogFile::Get(uint32_t parent, std::u16string_view name) {
  std::optional<CatalogEntry> entry = Find(parent, name);
  if (!entry) Fail(Here(), file_errors::kNotFound);
  return *std::move(entry);
}

// Follows the thread to a parent and name and looks these up. When that fails in some way, it
// reads through the leaves, so an unknown ID costs a walk of the whole catalog.
CatalogEntry CatalogFile::GetById(uint32_t id) {
  std::optional<CatalogEntry> entry;
  const auto thread = tree_.Find(catalog_key::Make(id, u""));
  if (thread && thread->size() >= thread_record::kName) {
    const uint8_t* const record = thread->data();
    const size_t length = thread_record::kNameLength.Get(record);
    // The length counts units of two bytes: a name of 5 needs 10 bytes after kName. A longer claim
    // than the record can hold is not followed.
    if (TypeOf(record) >= RecordType::kFolderThread &&
        thread_record::kName + 2 * length <= thread->size()) {
      entry = Find(thread_record::kParent.Get(record),
                   StoredUnits(record + thread_record::kName, length).Text());
    }
  }
  // The thread may name a place that another entry has taken, so the ID decides: if the thread of
  // 30 leads to entry 31, the search below runs.
  if (entry && entry->id() == id) return *std::move(entry);
  // A device may have died while the entry got another name. Not every repair notices that its
  // thread has the wrong one.
  entry = Search([&](const BTree::Cursor& any) {
    const BTree::Data data = any.data();
    return data.size() >= kFolderSize && TypeOf(&data[0]) < RecordType::kFolderThread &&
           kId.Get(&data[0]) == id;
  });
  if (!entry) Fail(Here(), file_errors::kNotFound);
  return *std::move(entry);
}

// A link's kSpecial holds the number from which its target's name in the private folder is made.
// Other entries come back as they are.
CatalogEntry CatalogFile::Resolve(CatalogEntry entry) {
  if (!entry.IsHardLink()) return entry;
  const auto target = Find(GetPrivateDataFolderID(), IndirectNodeName(kSpecial.Get(entry.data())));
  // The target may not be a link itself, so resolving takes one step and cannot run in a circle.
  RequireSound(target && !target->IsFolder() && !target->IsHardLink(), Here());
  return *target;
}

// Damage yields the link itself, so that one broken link need not stop the caller; other errors
// still pass through.
CatalogEntry CatalogFile::ResolveWherePossible(const CatalogEntry& entry) {
  try {
    return Resolve(entry);
  } catch (const Common::Error& error) {
    if (!IsDamage(error)) throw;
    return entry;
  }
}

// Returns 0 when there is no such folder, which CreateHardLink takes as the sign to make one.
uint32_t CatalogFile::GetPrivateDataFolderID() {
  const auto folder = Find(kRootFolderId, kPrivateFolderName);
  if (!folder) return 0;
  RequireSound(folder->IsFolder(), Here());
  return folder->id();
}

// Starts before the first child. The count begins at 0, so Next can compare the total with the
// folder's own count at the end.
CatalogFile::Children::Children(CatalogFile& catalog, uint32_t folder)
    : catalog_(&catalog), count_(0) {
  entry_.parent = folder;
}

// Goes on after `at`. The children before it were not seen, so count_ stays empty and the total is
// not checked.
CatalogFile::Children::Children(CatalogFile& catalog, CatalogEntry at)
    : catalog_(&catalog), entry_(std::move(at)) {}

bool CatalogFile::Children::Next() {
  BTree& tree = catalog_->tree_;
  // A cursor does not see changes of the tree, so it is used only while the generation is the
  // same; otherwise the place is sought again by key.
  if (cursor_ && generation_ == tree.generation()) {
    cursor_->Next();
  } else {
    // Children may have come or gone before this place, so the number seen so far no longer proves
    // anything.
    if (cursor_) count_.reset();
    // The present entry may have gone meanwhile. The folder's thread has an empty name.
    const Key present = catalog_key::Make(entry_.parent, entry_.name);
    cursor_ = tree.Seek(present);
    generation_ = tree.generation();
    // Step on only if the present entry is still there. With a, b, c and b removed, Seek already
    // stands on c, and another step would lose it.
    if (!cursor_->AtEnd() && tree.AreEqual(cursor_->key(), present)) cursor_->Next();
  }
  if (cursor_->AtEnd() || ParentOf(cursor_->key()) != entry_.parent) {
    // A volume that was left in the middle of changes is read as far as it goes.
    const bool is_complete = !count_ || catalog_->metadata_.was_left_in_change() ||
                             !cursor_->MayHaveMissed() ||
                             *count_ == kValence.Get(catalog_->GetById(entry_.parent).data());
    // The folder's count is consulted only if damage may have hidden records: 4 children seen
    // where it says 5 is an error, not a quiet end.
    RequireSound(is_complete, Here());
    return false;
  }
  entry_ = catalog_->ReadEntry(*cursor_);
  if (count_) ++*count_;
  return true;
}

// Passes the extents in the record of both forks of each file. The pointer leads into the record's
// data, so a visitor should copy what it wants to keep.
void CatalogFile::VisitGroups(const std::function<void(const uint8_t* group)>& visit) {
  Search([&](const BTree::Cursor& record) {
    // The size is checked before the type is read; returning false keeps the search going to the
    // end.
    if (record.data().size() < kFileSize || !IsFile(&record.data()[0])) return false;
    for (const size_t place : {kDataFork, kResourceFork}) {
      visit(&record.data()[place + fork::kExtents]);
    }
    return false;
  });
}

// The record must already exist under this parent and name, or Replace throws. A new place needs
// Move.
void CatalogFile::Store(const CatalogEntry& entry) {
  tree_.Replace(catalog_key::Make(entry.parent, entry.name), entry.record);
}

void CatalogFile::TouchFolder(uint32_t folder) {
  CatalogEntry entry = GetById(folder);
  if (!entry.IsFolder()) Fail(Here(), file_errors::kOpenFailed);
  kAccessDate.Set(entry.data(), Now());
  const bool has_count = (kFlags.Get(entry.data()) & kHasSubfolderCount) != 0;
  // This changes only the copy, so the one Store below writes date and count together.
  if (IsHfsx(metadata_.header) && !has_count) CountSubfolders(entry);
  Store(entry);
}

// The root of a new volume may lack the count.
void CatalogFile::CountSubfolders(CatalogEntry& folder) {
  uint32_t count = 0;
  for (Children child(*this, CatalogEntry{folder.id(), u"", {}}); child.Next();) {
    if (child.entry().IsFolder()) ++count;
  }
  kSubfolderCount.Set(folder.data(), count);
  // ChangeValence keeps the count up to date only where this flag is set, so the two must be
  // stored together.
  kFlags.Set(folder.data(), kFlags.Get(folder.data()) | kHasSubfolderCount);
}

// Takes an ID but puts nothing in the tree; the caller finishes the entry and passes it to Insert.
CatalogEntry CatalogFile::Create(RecordType type, uint32_t parent, std::u16string_view name) {
  const CatalogEntry folder = GetById(parent);
  if (!folder.IsFolder()) Fail(Here(), file_errors::kCreateFailed);
  RequirePossibleName(name);

  const bool is_folder = type == RecordType::kFolder;
  CatalogEntry entry{parent, std::u16string(name), {}};
  entry.record.resize(is_folder ? kFolderSize : kFileSize);
  uint8_t* const record = entry.data();
  kType.Set(record, static_cast<uint16_t>(type));
  // The resized record is zeroed, so the subfolder count this flag declares valid starts at 0.
  const uint16_t folder_flags = IsHfsx(metadata_.header) ? kHasSubfolderCount : 0;
  kFlags.Set(record, is_folder ? folder_flags : kHasThread);
  kId.Set(record, AllocateCatalogNodeID());
  const uint32_t now = Now();
  for (const auto& date : {kCreateDate, kContentModifyDate, kAttributeModifyDate, kAccessDate}) {
    date.Set(record, now);
  }
  kOwner.Set(record, kNobody);
  kGroup.Set(record, kNobody);
  kMode.Set(record, is_folder ? kFolderMode | 0755 : kFileMode | 0644);
  if (!is_folder) kFileCreator.Set(record, kHardLinkCreator);
  kTextEncoding.Set(record, kTextEncoding.Get(folder.data()));
  return entry;
}

// A taken name makes the first insertion throw before the thread is added or the parent counted.
// The volume's totals are left to ChangeFileCount.
void CatalogFile::Insert(const CatalogEntry& entry) {
  tree_.Insert(catalog_key::Make(entry.parent, entry.name), entry.record);
  tree_.Insert(catalog_key::Make(entry.id(), u""), MakeThread(entry));
  ChangeValence(entry, 1);
}

void CatalogFile::Remove(const CatalogEntry& entry) {
  tree_.Remove(catalog_key::Make(entry.parent, entry.name));
  const Key thread = catalog_key::Make(entry.id(), u"");
  if (tree_.Find(thread)) tree_.Remove(thread);  // files of other systems may have none
  ChangeValence(entry, -1);
}

// Reads the parent afresh and stores it, so a caller's older copy of that folder must not be
// stored afterwards.
void CatalogFile::ChangeValence(const CatalogEntry& entry, int change) {
  CatalogEntry folder = GetById(entry.parent);
  if (!folder.IsFolder()) Fail(Here(), file_errors::kCreateFailed);
  uint8_t* const record = folder.data();
  kValence.Set(record, Changed(kValence.Get(record), change));
  if (entry.IsFolder() && (kFlags.Get(record) & kHasSubfolderCount)) {
    kSubfolderCount.Set(record, Changed(kSubfolderCount.Get(record), change));
  }
  kContentModifyDate.Set(record, Now());
  kAttributeModifyDate.Set(record, Now());
  Store(folder);
}

// Separate from ChangeValence because a move changes folders' counts but not the volume's totals.
void CatalogFile::ChangeFileCount(const CatalogEntry& entry, int change) {
  const auto& count = entry.IsFolder() ? volume_header::kFolderCount : volume_header::kFileCount;
  count.Set(&metadata_.header[0], Changed(count.Get(&metadata_.header[0]), change));
}

CatalogEntry CatalogFile::CreateFile(uint32_t parent, std::u16string_view name) {
  CatalogEntry entry = Create(RecordType::kFile, parent, name);
  Insert(entry);
  ChangeFileCount(entry, 1);
  return entry;
}

CatalogEntry CatalogFile::CreateFolder(uint32_t parent, std::u16string_view name) {
  CatalogEntry entry = Create(RecordType::kFolder, parent, name);
  Insert(entry);
  ChangeFileCount(entry, 1);
  return entry;
}

CatalogEntry CatalogFile::CreateSymbolicLink(uint32_t parent, std::u16string_view name) {
  CatalogEntry entry = CreateFile(parent, name);
  kMode.Set(entry.data(), kSymbolicLinkMode | 0644);
  kFileType.Set(entry.data(), kSymbolicLinkType);
  kFileCreator.Set(entry.data(), kSymbolicLinkCreator);
  Store(entry);
  return entry;
}

// For a file's first link, the content moves to the private folder and two links take its place,
// one under the old name and one under the new. In the content kSpecial counts the links; in a
// link it is the reference to the content.
void CatalogFile::CreateHardLink(uint32_t parent, std::u16string_view name,
                                 const CatalogEntry& target) {
  CatalogEntry content = target;
  const auto make_link = [&](uint32_t folder, std::u16string_view link_name, uint32_t reference) {
    CatalogEntry link = Create(RecordType::kFile, folder, link_name);
    const uint32_t volume_date = kCreateDate.Get(GetById(kRootFolderId).data());
    for (const auto& date : {kCreateDate, kContentModifyDate, kAttributeModifyDate, kAccessDate}) {
      date.Set(link.data(), volume_date);
    }
    kOwner.Set(link.data(), 0);
    kGroup.Set(link.data(), 0);
    kMode.Set(link.data(), kFileMode);
    kSpecial.Set(link.data(), reference);
    kFileType.Set(link.data(), kHardLinkType);
    kFinderFlags.Set(link.data(), kHasBeenInited);
    // Must precede Insert, as it sets the link's own chain fields. It may also change the
    // content's first link.
    Chain(link, content);
    Insert(link);
    ChangeFileCount(link, 1);
  };

  if (target.IsHardLink()) {
    content = Resolve(target);
    const uint32_t links = kSpecial.Get(content.data());
    // The upper bound keeps the addition below from wrapping to 0.
    RequireSound(links > 0 && links < ~uint32_t{0}, Here());
    kSpecial.Set(content.data(), links + 1);
    kAttributeModifyDate.Set(content.data(), Now());
    make_link(parent, name, kSpecial.Get(target.data()));
    // Stored last, since Chain may have put the new link at the head in this copy.
    return Store(content);
  }
  uint32_t private_folder = GetPrivateDataFolderID();
  if (private_folder == 0) {
    private_folder = CreateFolder(kRootFolderId, kPrivateFolderName).id();
  }
  // The old name and the new one are both links from now on.
  kSpecial.Set(content.data(), 2);
  kAttributeModifyDate.Set(content.data(), Now());
  // Must come before the links are made, because it frees the old name that the first of them
  // takes.
  Move(content, private_folder, IndirectNodeName(target.id()));
  make_link(target.parent, target.name, target.id());
  make_link(parent, name, target.id());
}

// Puts the link at the head. With 40 first and 50 new, 50 gets 40 as next, 40 gets 50 as previous,
// and the content names 50 first. Only the neighbour is stored here; link and content are left to
// the caller.
void CatalogFile::Chain(CatalogEntry& link, CatalogEntry& content) {
  if (!(kFlags.Get(content.data()) & kHasLinkChain)) return;
  const uint32_t next = kFirstLink.Get(content.data());
  kFlags.Set(link.data(), kFlags.Get(link.data()) | kHasLinkChain);
  kNextLink.Set(link.data(), next);
  SetNeighbour(next, kPreviousLink, link.id());
  kFirstLink.Set(content.data(), link.id());
}

// From 50, 40, 30, removing 40 joins 50 and 30. Removing 50, whose previous is 0, makes 40 the
// first in the content, which the caller must store.
void CatalogFile::Unchain(const CatalogEntry& link, CatalogEntry& content) {
  if (!(kFlags.Get(link.data()) & kHasLinkChain)) return;
  const uint32_t previous = kPreviousLink.Get(link.data()), next = kNextLink.Get(link.data());
  SetNeighbour(next, kPreviousLink, previous);
  if (previous != 0) {
    SetNeighbour(previous, kNextLink, next);
  } else {
    kFirstLink.Set(content.data(), next);
  }
}

void CatalogFile::SetNeighbour(uint32_t link, Field<uint32_t> side, uint32_t neighbour) {
  // 0 marks either end of the chain, where there is no neighbour to change.
  if (link == 0) return;
  CatalogEntry entry = GetById(link);
  RequireSound(entry.IsHardLink(), Here());
  side.Set(entry.data(), neighbour);
  Store(entry);
}

void CatalogFile::Move(CatalogEntry entry, uint32_t parent, std::u16string_view name) {
  RequirePossibleName(name);
  const CatalogEntry old = entry;
  entry.parent = parent;
  entry.name = name;
  // Within one folder the two calls cancel out, from 5 to 4 and back, but still renew its dates.
  ChangeValence(old, -1);
  ChangeValence(entry, 1);
  // The new record goes in first and the old one leaves last, as RemoveReplaced demands; the
  // thread is turned to the new place in between.
  tree_.InsertReplacing(catalog_key::Make(parent, name), entry.record);
  const Key thread = catalog_key::Make(entry.id(), u"");
  if (tree_.Find(thread)) tree_.Replace(thread, MakeThread(entry));
  tree_.RemoveReplaced(catalog_key::Make(old.parent, old.name));
}

void CatalogFile::Delete(const CatalogEntry& entry) {
  // The link's record is still in the tree here. For the last link this calls Delete again for the
  // content, which Resolve has shown to be no link, so it goes no deeper.
  if (entry.IsHardLink()) DropLink(entry);
  Remove(entry);
  ChangeFileCount(entry, -1);
  FreeContents(entry);
}

void CatalogFile::DropLink(const CatalogEntry& link) {
  CatalogEntry content = Resolve(link);
  const uint32_t links = kSpecial.Get(content.data());
  RequireSound(links > 0, Here());
  // No other link needs the content, so it goes as a whole and no chain is mended. With 3 links,
  // the count would drop to 2 instead.
  if (links == 1) return Delete(content);
  kSpecial.Set(content.data(), links - 1);
  // Must precede the Store, because removing the first link changes the content's copy.
  Unchain(link, content);
  kAttributeModifyDate.Set(content.data(), Now());
  Store(content);
}

void CatalogFile::FreeContents(const CatalogEntry& entry) {
  using extents_key::ForkType;
  if (AttributesFile* attributes = metadata_.attributes()) {
    attributes->RemoveAllAttributes(entry.id());
  }
  if (entry.IsFolder()) return;
  for (const auto& [place, type] :
       {std::pair(kDataFork, ForkType::kData), std::pair(kResourceFork, ForkType::kResource)}) {
    // Read before anything is released: both the overflow file and the allocation need the full
    // list of what the fork held.
    const ExtentsDescriptorArray extents =
        metadata_.ReadFork(entry.data() + place, entry.id(), type);
    metadata_.extents_overflow().Store(entry.id(), type, extents, {});
    metadata_.allocation().Free(extents.extents());
  }
}

// Unless the header says that IDs are reused, its next ID is taken unchecked. Otherwise IDs with a
// thread are passed over: with 100 and 101 taken, 100 leads to 102, and the header then holds 103.
uint32_t CatalogFile::AllocateCatalogNodeID() {
  uint8_t* const header = &metadata_.header[0];
  uint32_t id = volume_header::kNextCatalogId.Get(header);
  RequireSound(id >= kFirstUserId, Here());
  if (volume_header::kAttributes.Get(header) & volume_header::kIdsReused) {
    if (id == ~uint32_t{0}) id = kFirstUserId;
    while (id < ~uint32_t{0} && tree_.Find(catalog_key::Make(id, u""))) ++id;
  }
  // The largest ID is never given out, as the next one stored in the header would wrap to 0.
  if (id == ~uint32_t{0}) Fail(Here(), file_errors::kDiskFull);
  volume_header::kNextCatalogId.Set(header, id + 1);
  return id;
}

}  // namespace hfsplus
