// The desktop's dialog for choosing files or a folder. It runs beside the caller, who keeps its
// window alive and asks for the result frame by frame.
#pragma once

#include <string>
#include <vector>

namespace qv::install {

struct PickedFile {
  std::string path;
  // A chosen file's own name, or the path below the chosen folder. Empty when `path` is a chosen
  // folder that holds no file.
  std::string name;
};

// Main thread, and one pick at a time. Always true.
bool BeginPickFiles(bool folder);

// False while the pick runs. Afterwards the list is empty when nothing was chosen.
bool PickedFiles(std::vector<PickedFile>* files);

// The last pick ended because this desktop has no such dialog.
bool PickerFailed();

struct FolderListing {
  std::vector<PickedFile> files;     // regular files, and links to them
  std::vector<std::string> folders;  // by their paths below the folder
  // Likewise, and logged: what the list lacks.
  std::vector<std::string> unreadable, linked_folders;
};
FolderListing ListFolder(const std::string& folder);

}  // namespace qv::install
