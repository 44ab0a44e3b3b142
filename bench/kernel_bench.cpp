/*
 * Times small building blocks, each in a loop of its own: a lock, an error object, upper-casing,
 * and an intrusive tree, which is set beside std::set on the same ascending keys. The benchmarks
 * share no data, but the one for errors fills the static message table before its loop and clears
 * it afterwards.
 */
#include <benchmark/benchmark.h>

#include <set>
#include <thread>
#include <vector>

#include "kernel/errors/error.h"
#include "kernel/errors/message_table.h"
#include "kernel/intrusive_tree.h"
#include "kernel/sync/critical_section.h"
#include "kernel/text/letter_case.h"

namespace {

void LockAndUnlock(benchmark::State& state) {
  std::thread([] {}).join();  // locks are cheaper before the first thread starts
  CriticalSection section;
  for (auto _ : state) {
    CriticalSectionGuard guard(section);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(LockAndUnlock);

// "Not found" and "end of file" are ordinary answers, so errors are made and dropped all the time.
void RaiseAndReleaseError(benchmark::State& state) {
  MessageTable::Fill(std::vector<char16_t>(64), std::vector<uint32_t>(MessageTable::kEntryCount));
  for (auto _ : state) {
    Common::Error error(Here(), file_errors::kNotFound);
    benchmark::DoNotOptimize(error);
  }
  MessageTable::Clear();
}
BENCHMARK(RaiseAndReleaseError);

void UpperCaseName(benchmark::State& state) {
  std::u16string name = u"Übersicht der Sicherungen.docx";
  for (auto _ : state) {
    ToUpper(name);
    benchmark::DoNotOptimize(name);
  }
}
BENCHMARK(UpperCaseName);

struct Inode : IntrusiveTreeNode<Inode> {
  uint32_t number = 0;
};

// Ascending keys cause the most rebuilds.
void InsertAscending(benchmark::State& state) {
  // The tree links these inodes themselves, so the vector has to outlive each tree and must not be
  // resized meanwhile.
  std::vector<Inode> inodes(state.range(0));
  for (size_t i = 0; i < inodes.size(); ++i) inodes[i].number = static_cast<uint32_t>(i);
  for (auto _ : state) {
    // A new tree each round; its end is timed too, as is that of the set below.
    IntrusiveTree<Inode, &Inode::number> tree;
    for (Inode& inode : inodes) tree.Insert(inode);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(InsertAscending)->Arg(10'000'000)->Unit(benchmark::kMillisecond);

void InsertAscendingIntoStdSet(benchmark::State& state) {
  for (auto _ : state) {
    std::set<uint32_t> numbers;
    // Allocates a node for each number, which the tree is spared, as its links are part of Inode.
    for (uint32_t i = 0; i < state.range(0); ++i) numbers.insert(i);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(InsertAscendingIntoStdSet)->Arg(10'000'000)->Unit(benchmark::kMillisecond);

}  // namespace
