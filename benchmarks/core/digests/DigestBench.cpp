/*
 * Digests 1,048,576 bytes of the letter a with MD5 and SHA-256, on one thread and on eight. Each
 * thread has a buffer and a digest of its own, so the threads share no data, and wall time is
 * measured.
 */
#include "core/digests/Digest.h"
#include <benchmark/benchmark.h>
#include <vector>

// The peer stands in DigestPeerBench.cpp: its headers declare some of our names.

namespace {

void MD5(benchmark::State& state)
{
    const std::vector<uint8_t> data(1 << 20, 'a');
    MD5Digest digest;
    for (auto _ : state)
        ComputeScrambledMD5(&digest, data.data(), data.size());
}
BENCHMARK(MD5)->Name("MD5 of 1 MB/ours")->Threads(1)->Threads(8)->UseRealTime();

void SHA256(benchmark::State& state)
{
    const std::vector<uint8_t> data(1 << 20, 'a');
    SHA256Digest digest;
    for (auto _ : state)
        ComputeScrambledSHA256(&digest, data.data(), data.size());
}
BENCHMARK(SHA256)->Name("SHA-256 of 1 MB/ours")->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
