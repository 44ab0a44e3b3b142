// Reading an enciphered stream, next to what the openssl program measures for the cipher alone.
//
// The argument is the size of each read. The stream lies in memory and fits the processor's cache,
// so its own work is one copy.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "tests/fixtures/memory_file.h"
#include "encryption/decryptor.h"

namespace {

constexpr size_t kBlockSize = 16;

// Bytes per second; 0 when the program is missing.
double OpenSslSpeed(int64_t size) {
  const std::string command = "openssl speed -mr -seconds 1 -bytes " + std::to_string(size) +
                              " -decrypt -evp aes-256-cbc 2>/dev/null";
  FILE* pipe = popen(command.c_str(), "r");
  double speed = 0;
  char line[256];
  while (fgets(line, sizeof(line), pipe)) {
    if (std::strncmp(line, "+F:", 3) == 0) speed = std::atof(std::strrchr(line, ':') + 1);
  }
  pclose(pipe);
  return speed;
}

void ReadAes256(benchmark::State& state) {
  const auto size = static_cast<size_t>(state.range(0));
  fixtures::MemoryFile file(std::vector<uint8_t>(kBlockSize + size));
  const EncryptionKeyBlob key = MakeKeyBlob(ProtectionScheme::kAes, std::vector<uint8_t>(32, 7));
  std::unique_ptr<ri_file> decryptor;
  if (OpenFileDecryptor(&file, key, decryptor)) return state.SkipWithError("no decryptor");

  const double openssl = OpenSslSpeed(state.range(0));
  std::vector<uint8_t> buffer(size);
  uint64_t done = 0;
  const std::clock_t start = std::clock();  // processor time, as the program counts it
  for (auto _ : state) {
    decryptor->seek_set(kBlockSize);
    decryptor->read(buffer.data(), size, done);
    benchmark::ClobberMemory();
  }
  const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  if (done != size) return state.SkipWithError("short read");
  const double bytes = static_cast<double>(state.iterations()) * static_cast<double>(size);
  state.SetBytesProcessed(state.iterations() * state.range(0));
  state.counters["of_openssl"] = openssl > 0 ? bytes / seconds / openssl : 0;
}
BENCHMARK(ReadAes256)->Arg(16 << 10)->Arg(64 << 10)->Arg(256 << 10);

}  // namespace
