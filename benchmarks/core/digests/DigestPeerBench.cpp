/*
 * Digests the same 1,048,576 bytes with the C functions for MD5 and SHA-256. A context is used up
 * by its final step, so each pass initialises a new one. The headers stand in extern "C" because
 * the linker would otherwise look for C++ names.
 */
#include <benchmark/benchmark.h>
#include <vector>
extern "C" {
#include <md5.h>
#include <sha2.h>
}

namespace {

void MD5(benchmark::State& state)
{
    const std::vector<uint8_t> data(1 << 20, 'a');
    uint8_t digest[MD5_DIGEST_LENGTH];
    for (auto _ : state) {
        MD5_CTX context;
        MD5Init(&context);
        MD5Update(&context, data.data(), data.size());
        MD5Final(digest, &context);
    }
}
BENCHMARK(MD5)->Name("MD5 of 1 MB/peer")->Threads(1)->Threads(8)->UseRealTime();

void SHA256(benchmark::State& state)
{
    const std::vector<uint8_t> data(1 << 20, 'a');
    uint8_t digest[SHA256_DIGEST_LENGTH];
    for (auto _ : state) {
        SHA2_CTX context;
        SHA256Init(&context);
        SHA256Update(&context, data.data(), data.size());
        SHA256Final(digest, &context);
    }
}
BENCHMARK(SHA256)->Name("SHA-256 of 1 MB/peer")->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
