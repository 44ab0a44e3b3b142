/* The snapshot driver's library: volumes by name or number, read and written in whole sectors.
 *
 * libzar_api loads it when a host names a volume. This one stands for it on Linux: a volume is a
 * block device or an image file. Any library that offers the same six functions can take its place.
 *
 * Every function answers 0 or a Windows error code.
 */
#ifndef TOVREL_H_
#define TOVREL_H_

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { kTovrelNoSuchVolume = 20 };

typedef struct TovrelHandleBody* TovrelHandle;

/* 1128 bytes. What is reserved here means nothing to libzar_api. */
typedef struct TovrelVolumeInfo {
  uint32_t record_size; /* set by the caller */
  uint8_t reserved_1[12];
  uint32_t bytes_per_sector;
  uint8_t reserved_2[4];
  uint64_t sector_count;
  uint8_t reserved_3[128];
  char narrow_name[256];   /* NUL-terminated, as the next one */
  char16_t wide_name[356]; /* empty: the narrow one counts */
} TovrelVolumeInfo;

/* Numbers name nothing here. */
uint32_t tvOpenVolume(uint32_t number, TovrelHandle* volume);
uint32_t tvOpenVolumeByName(const char16_t* name, TovrelHandle* volume);
uint32_t tvGetVolumeInfo(TovrelHandle volume, TovrelVolumeInfo* info);
uint32_t tvReadVolume(TovrelHandle volume, uint64_t first, uint32_t count, void* buffer);
uint32_t tvWriteVolume(TovrelHandle volume, uint64_t first, uint32_t count, const void* buffer);
uint32_t tvClose(TovrelHandle volume);

#ifdef __cplusplus
}
#endif

#endif /* TOVREL_H_ */
