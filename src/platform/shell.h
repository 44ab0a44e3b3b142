// The places that a user sees, as one tree over the real folders: the desktop holds the computer,
// which holds the drives, and the user's documents.
//
// Every place has a list of items, one for each step from the desktop, whose own list is empty. A
// folder knows its entries by the last item alone. Lists can be kept and compared, and fail to lead
// anywhere once the entry is gone. Conventions as in files.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/folders.h"

namespace platform {

// Items, each behind its u16 size, which counts itself; a size of 0 ends the list.
using ItemIdList = std::vector<uint8_t>;

ItemIdList EmptyItemIdList();
bool IsItemIdList(const ItemIdList& list);  // what follows takes only sound ones
ItemIdList JoinItemIdLists(const ItemIdList& folder, const ItemIdList& entry);

struct SplitItemIdList {
  ItemIdList parent;
  ItemIdList item;  // the last one, or empty
};
SplitItemIdList SplitLastItem(const ItemIdList& list);

// What an entry is, as IShellFolder::GetAttributesOf tells it.
inline constexpr uint32_t SFGAO_LINK = 0x00010000;
inline constexpr uint32_t SFGAO_HIDDEN = 0x00080000;
inline constexpr uint32_t SFGAO_FILESYSANCESTOR = 0x10000000;
inline constexpr uint32_t SFGAO_FOLDER = 0x20000000;
inline constexpr uint32_t SFGAO_FILESYSTEM = 0x40000000;
inline constexpr uint32_t SFGAO_HASSUBFOLDER = 0x80000000;  // costs a look into the entry

inline constexpr std::u16string_view kComputerName = u"::{20D04FE0-3AEA-1069-A2D8-08002B30309D}";
inline constexpr std::u16string_view kNetworkName = u"::{F02C1A0D-BE21-4350-88B0-7367FC96EF3C}";
inline constexpr std::u16string_view kDocumentsName = u"::{450D8FBA-AD25-11D0-98A8-0800361B1103}";

class IEnumIDList {
 public:
  virtual ~IEnumIDList() = default;
  virtual bool Next(ItemIdList& item) = 0;  // false at the end (ERROR_NO_MORE_FILES) and on failure
};

class IShellFolder {
 public:
  enum class NameForm {
    kForParsing,          // the desktop parses it
    kInFolder,            // as people read it
    kInFolderForParsing,  // this folder parses it
  };

  virtual ~IShellFolder() = default;

  // A name may lead through several folders.
  virtual bool ParseDisplayName(std::u16string_view name, ItemIdList& list) = 0;
  virtual std::unique_ptr<IEnumIDList> EnumObjects() = 0;
  virtual std::shared_ptr<IShellFolder> BindToObject(const ItemIdList& list) = 0;
  virtual bool GetAttributesOf(const ItemIdList& list, uint32_t asked, uint32_t& attributes) = 0;
  virtual bool GetDisplayNameOf(const ItemIdList& list, NameForm form, std::u16string& name) = 0;
  // Fails for what is no file or folder.
  virtual bool GetDetailsEx(const ItemIdList& list, DirectoryEntry& details) = 0;
};

std::shared_ptr<IShellFolder> SHGetDesktopFolder();

// Of a whole list; fails for places that are no folder on disk.
bool SHGetPathFromIDListW(const ItemIdList& list, std::u16string& path);

enum class KnownFolder { kCommonData, kRoamingData, kLocalData, kDesktop, kDocuments };
// Folders for the data of programs are made when they are missing.
bool SHGetFolderPathW(KnownFolder folder, std::u16string& path);

}  // namespace platform
