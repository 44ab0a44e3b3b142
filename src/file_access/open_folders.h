// The folders that others work in. Each kind is a class of its own below.
#pragma once

#include <memory>
#include <vector>

#include "file_access/folders.h"

// The root above the drives of the operating system. It opens what HostPath (host_path.h) answers.
std::unique_ptr<rio_dir> OpenSystemRoot();

// The members of a zip archive (zip/zip_file.h).
std::unique_ptr<si_dir> OpenZipFolder(ri_file& archive);

// Shows several folders as one (union/list_union_dir.h): at least one, none of them null.
using dir_list = std::vector<std::unique_ptr<rio_dir>>;
std::unique_ptr<rio_dir> UniteFolders(dir_list folders);

// The folders behind `folder`, for callers that must tell them apart: a union's members in order,
// or the folder itself. They live as long as `folder`.
std::vector<rio_dir*> FoldersBehind(rio_dir& folder);
