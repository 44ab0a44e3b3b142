// The message file, zar_api.msg, which supplies the texts of errors.
#pragma once

#include <string_view>

// Fills the MessageTable from the file's content. A damaged file leaves the table as it was and
// answers false.
bool LoadMessageFile(std::string_view file);
