// The times of a directory entry, milliseconds since 1970.
#pragma once

#include "fs_drivers/driver_objects.h"

// 0 for a time that is not stored. The access time is a day's midnight.
FileTimes GetTimes(const uint8_t* entry);

// Leaves a time as it is that cannot be stored, such as 0: the years are 1980 to 2107.
void SetTimes(uint8_t* entry, const FileTimes& times);
