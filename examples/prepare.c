/* Prepares partitions of a backup archive for mounting:
 *
 *   prepare [-v VOLUME] MOUNT_FOLDER ITEM[,ITEM...] ARCHIVE_FILE...
 *
 * With a volume, a block device or an image file that is not mounted, the archive lies in there.
 * It prints the index under which each prepared partition is found.
 *
 *   cc prepare.c -Iinclude -Llib -lzar_api -Wl,-rpath,lib -o prepare
 */
#include <locale.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "zar_api.h"

/* The library takes UTF-16. The caller frees the text. */
static char16_t* ToUtf16(const char* text) {
  const char* end = text + strlen(text) + 1;
  char16_t* result = calloc((size_t)(end - text), sizeof(char16_t));
  char16_t* next = result;
  mbstate_t state = {0};
  while (result && text < end) {
    const size_t length = mbrtoc16(next++, text, (size_t)(end - text), &state);
    if (length == 0) return result;     /* the NUL at the end */
    if (length == (size_t)-3) continue; /* the second half of a character */
    if (length > (size_t)(end - text)) break;
    text += length;
  }
  fprintf(stderr, "A name cannot be converted.\n");
  exit(2);
}

int main(int argc, char** argv) {
  const char* const utf8 = setlocale(LC_CTYPE, "C.UTF-8");
  char16_t* volume = NULL;
  if (utf8 && argc > 2 && strcmp(argv[1], "-v") == 0) {
    volume = ToUtf16(argv[2]);
    argc -= 2;
    argv += 2;
  }
  if (!utf8 || argc < 4) {
    fprintf(stderr, "Usage: prepare [-v VOLUME] MOUNT_FOLDER ITEM[,ITEM...] ARCHIVE_FILE...\n");
    return 2;
  }

  MountItem items[64] = {{0}};
  uint32_t item_count = 0;
  for (char* number = strtok(argv[2], ","); number && item_count < 64; number = strtok(NULL, ",")) {
    items[item_count].value = (uint32_t)strtoul(number, NULL, 10);
    items[item_count++].flag = 1;
  }

  const int name_count = argc - 3;
  const char16_t** names = calloc((size_t)name_count, sizeof(*names));
  if (!names) return 2;
  for (int i = 0; i < name_count; ++i) names[i] = ToUtf16(argv[i + 3]);
  char16_t* mount_folder = ToUtf16(argv[1]);

  PrepareForMountingParams params = {0};
  params.volume = volume;
  params.mount_folder = mount_folder;
  params.archive_names = names;
  params.archive_name_count = (uint32_t)name_count;
  params.mounter_option = 12;
  const uint32_t result = ZarPrepareForMounting(&params, item_count, items);

  if (result == 0) {
    for (uint32_t i = 0; i < item_count; ++i) printf("%u\n", (unsigned)items[i].value);
  } else {
    fprintf(stderr, "The archive could not be prepared: error %u\n", (unsigned)result);
  }
  for (int i = 0; i < name_count; ++i) free((void*)names[i]);
  free(names);
  free(mount_folder);
  free(volume);
  return result == 0 ? 0 : 1;
}
