#include "platform/shell.h"

#include <algorithm>
#include <filesystem>
#include <span>
#include <utility>

#include "platform/environment.h"
#include "platform/internal/failure.h"
#include "platform/internal/little_endian.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

// A place: the desktop and the computer have no path.
struct Place {
  std::u16string_view name;  // of a place that is more than a folder; it stands in its item
  std::u16string path;       // ends with a backslash

  bool IsDesktop() const { return name.empty() && path.empty(); }
  bool IsComputer() const { return name == kComputerName; }
};

// An item holds the name that its folder parses.
ItemIdList MakeItem(std::u16string_view name) {
  ItemIdList item;
  AppendNumber(item, 2, 2 + 2 * name.size());
  for (char16_t unit : name) AppendNumber(item, 2, unit);
  AppendNumber(item, 2, 0);
  return item;
}

// Takes the first item off `list`, a part of a sound one, and answers its name.
std::u16string TakeItem(std::span<const uint8_t>& list) {
  const uint64_t size = LoadNumber(list.first(2));
  std::u16string name;
  for (size_t at = 2; at + 2 <= size; at += 2) {
    name += static_cast<char16_t>(LoadNumber(list.subspan(at, 2)));
  }
  list = list.subspan(size);
  return name;
}

bool IsDrive(std::u16string_view name) {
  const uint32_t letter = name.empty() ? 0 : (name[0] | 0x20) - u'a';
  return name.size() == 2 && name[1] == u':' && letter < 26 && GetLogicalDrives() >> letter & 1;
}

// Moves on to the entry `name` of `place`. Whether a file or folder exists is left open.
bool Enter(Place& place, std::u16string_view name) {
  if (place.IsDesktop()) {
    if (name == kComputerName) {
      place.name = kComputerName;
      return true;
    }
    if (name != kDocumentsName || !SHGetFolderPathW(KnownFolder::kDocuments, place.path)) {
      return Fail(ERROR_FILE_NOT_FOUND);
    }
    place.name = kDocumentsName;
    return true;
  }
  const bool is_step = name.empty() || name == u"." || name == u"..";
  if (is_step || name.find(u'\\') != name.npos || (place.IsComputer() && !IsDrive(name))) {
    return Fail(ERROR_FILE_NOT_FOUND);
  }
  place.path.append(name) += u'\\';
  place.name = {};
  return true;
}

bool Follow(Place& place, std::span<const uint8_t> list) {
  while (LoadNumber(list.first(2)) != 0) {
    if (!Enter(place, TakeItem(list))) return false;
  }
  return true;
}

bool Describe(const Place& place, DirectoryEntry& entry) {
  if (place.path.empty()) return Fail(ERROR_INVALID_FUNCTION);
  return QueryEntry(std::u16string_view(place.path).substr(0, place.path.size() - 1), entry);
}

class NameList : public IEnumIDList {
 public:
  explicit NameList(std::vector<std::u16string> names) : names_(std::move(names)) {}
  bool Next(ItemIdList& item) override {
    if (next_ == names_.size()) return Fail(ERROR_NO_MORE_FILES);
    item = MakeItem(names_[next_++]);
    return true;
  }

 private:
  const std::vector<std::u16string> names_;
  size_t next_ = 0;
};

class EntryList : public IEnumIDList {
 public:
  explicit EntryList(std::unique_ptr<DirectoryReader> entries) : entries_(std::move(entries)) {}
  bool Next(ItemIdList& item) override {
    DirectoryEntry entry;
    if (!entries_->Next(entry)) return false;
    item = MakeItem(entry.name);
    return true;
  }

 private:
  const std::unique_ptr<DirectoryReader> entries_;
};

class NamespaceFolder : public IShellFolder {
 public:
  explicit NamespaceFolder(Place place) : place_(std::move(place)) {}

  bool ParseDisplayName(std::u16string_view name, ItemIdList& list) override {
    list = EmptyItemIdList();
    Place place = place_;
    // The desktop knows every file by its whole path.
    if (place.IsDesktop() && IsDrive(name.substr(0, 2))) {
      list = MakeItem(kComputerName);
      Enter(place, kComputerName);
    }
    while (!name.empty()) {
      const std::u16string_view step = name.substr(0, name.find(u'\\'));
      name.remove_prefix(std::min(step.size() + 1, name.size()));
      DirectoryEntry entry;
      if (!Enter(place, step) || (!place.path.empty() && !Describe(place, entry))) return false;
      list = JoinItemIdLists(list, MakeItem(step));
    }
    return SplitLastItem(list).item != EmptyItemIdList() || Fail(ERROR_INVALID_NAME);
  }

  std::unique_ptr<IEnumIDList> EnumObjects() override {
    if (place_.IsDesktop()) {
      std::vector<std::u16string> names = {std::u16string(kComputerName)};
      std::u16string documents;
      if (SHGetFolderPathW(KnownFolder::kDocuments, documents)) names.emplace_back(kDocumentsName);
      return std::make_unique<NameList>(std::move(names));
    }
    if (place_.IsComputer()) {
      std::vector<std::u16string> drives;
      for (char16_t letter = u'A'; letter <= u'Z'; ++letter) {
        const std::u16string drive = {letter, u':'};
        if (IsDrive(drive)) drives.push_back(drive);
      }
      return std::make_unique<NameList>(std::move(drives));
    }
    auto entries = OpenDirectory(place_.path);
    return entries ? std::make_unique<EntryList>(std::move(entries)) : nullptr;
  }

  std::shared_ptr<IShellFolder> BindToObject(const ItemIdList& list) override {
    Place place = place_;
    DirectoryEntry entry;
    if (!Follow(place, list)) return nullptr;
    if (!place.path.empty()) {
      if (!Describe(place, entry)) return nullptr;
      if (!(entry.attributes & FILE_ATTRIBUTE_DIRECTORY)) {
        Fail(ERROR_DIRECTORY);
        return nullptr;
      }
    }
    return std::make_shared<NamespaceFolder>(std::move(place));
  }

  bool GetAttributesOf(const ItemIdList& list, uint32_t asked, uint32_t& attributes) override {
    Place place = place_;
    DirectoryEntry entry;
    if (!Follow(place, list)) return false;
    if (place.path.empty()) {
      attributes = SFGAO_FOLDER | SFGAO_FILESYSANCESTOR | SFGAO_HASSUBFOLDER;
    } else {
      if (!Describe(place, entry)) return false;
      attributes = SFGAO_FILESYSTEM;
      const bool is_folder = entry.attributes & FILE_ATTRIBUTE_DIRECTORY;
      if (is_folder) attributes |= SFGAO_FOLDER | SFGAO_FILESYSANCESTOR;
      if (entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT) attributes |= SFGAO_LINK;
      if (entry.attributes & FILE_ATTRIBUTE_HIDDEN) attributes |= SFGAO_HIDDEN;
      if (is_folder && asked & SFGAO_HASSUBFOLDER && HasSubfolder(place)) {
        attributes |= SFGAO_HASSUBFOLDER;
      }
    }
    attributes &= asked;
    return true;
  }

  bool GetDisplayNameOf(const ItemIdList& list, NameForm form, std::u16string& name) override {
    Place place = place_;
    if (!Follow(place, list)) return false;
    if (form == NameForm::kForParsing) {
      name = place.name.empty() ? place.path : place.name;
      // A drive keeps its backslash.
      if (place.name.empty() && name.size() > 3) name.pop_back();
      return true;
    }
    const ItemIdList item = SplitLastItem(list).item;
    std::span<const uint8_t> rest(item);
    name = item == EmptyItemIdList() ? u"" : TakeItem(rest);
    if (form == NameForm::kInFolder && place.name == kComputerName) name = u"Computer";
    if (form == NameForm::kInFolder && place.name == kDocumentsName) name = u"Documents";
    return true;
  }

  bool GetDetailsEx(const ItemIdList& list, DirectoryEntry& details) override {
    Place place = place_;
    return Follow(place, list) && Describe(place, details);
  }

 private:
  static bool HasSubfolder(const Place& place) {
    const auto entries = OpenDirectory(place.path);
    DirectoryEntry entry;
    while (entries && entries->Next(entry)) {
      if (entry.attributes & FILE_ATTRIBUTE_DIRECTORY) return true;
    }
    return false;
  }

  const Place place_;
};

}  // namespace

std::shared_ptr<IShellFolder> SHGetDesktopFolder() {
  return std::make_shared<NamespaceFolder>(Place{});
}

bool SHGetPathFromIDListW(const ItemIdList& list, std::u16string& path) {
  Place place;
  if (!Follow(place, list)) return false;
  if (place.path.empty()) return Fail(ERROR_INVALID_FUNCTION);
  path = std::move(place.path);
  return true;
}

bool SHGetFolderPathW(KnownFolder folder, std::u16string& path) {
  // Where programs keep data: a variable may name the place, which else lies in the home folder.
  const struct {
    const char* variable;
    const char* in_home;
  } places[] = {{nullptr, nullptr},
                {"XDG_CONFIG_HOME", "/.config"},
                {"XDG_DATA_HOME", "/.local/share"},
                {"XDG_DESKTOP_DIR", "/Desktop"},
                {"XDG_DOCUMENTS_DIR", "/Documents"}};
  const auto& [variable, in_home] = places[static_cast<int>(folder)];
  std::string name = "/var/lib";
  if (variable) {
    name = GetTrustedVariable(variable);
    if (!name.starts_with('/')) name = GetTrustedVariable("HOME") + in_home;
    if (!name.starts_with('/') || name == in_home) return Fail(ERROR_PATH_NOT_FOUND);
  }
  std::error_code error;
  const bool is_data = folder == KnownFolder::kRoamingData || folder == KnownFolder::kLocalData;
  if (is_data) std::filesystem::create_directories(name, error);
  if (!std::filesystem::is_directory(name, error)) return Fail(ERROR_PATH_NOT_FOUND);
  path = PathFromLinux(name);
  if (!path.ends_with(u'\\')) path += u'\\';
  return true;
}

}  // namespace platform
