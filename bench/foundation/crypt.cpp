#include "foundation/crypt.h"

#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <sstream>

#include "foundation/digest.h"

namespace station {
namespace {

constexpr std::size_t kSize = 16 << 20;

const std::vector<std::byte>& File() {
  static const std::vector<std::byte> file(kSize, std::byte{42});
  return file;
}

void Encrypt(benchmark::State& state, TZRCrypt::Mode mode) {
  const TZRCrypt crypt(mode);
  for (auto _ : state) {
    benchmark::DoNotOptimize(crypt.FIPSCompliantEncryptStream(File(), TZRCrypt::GetDefaultIV()));
  }
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK_CAPTURE(Encrypt, CBC, TZRCrypt::Mode::CBC)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Encrypt, GCM, TZRCrypt::Mode::GCM)->Unit(benchmark::kMillisecond);

// OpenSSL into memory that is there already.
void EncryptOpenSSL(benchmark::State& state, const EVP_CIPHER* cipher) {
  const unsigned char key[16] = {};
  std::vector<unsigned char> out(kSize + 16);
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  for (auto _ : state) {
    int size = 0;
    EVP_EncryptInit_ex(context, cipher, nullptr, key, key);
    EVP_EncryptUpdate(context, out.data(), &size,
                      reinterpret_cast<const unsigned char*>(File().data()), kSize);
    benchmark::DoNotOptimize(out.data());
  }
  EVP_CIPHER_CTX_free(context);
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK_CAPTURE(EncryptOpenSSL, CBC, EVP_aes_128_cbc())->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(EncryptOpenSSL, GCM, EVP_aes_128_gcm())->Unit(benchmark::kMillisecond);

void HashStream(benchmark::State& state) {
  std::istringstream file(std::string(kSize, 'x'));
  for (auto _ : state) benchmark::DoNotOptimize(TZRCrypt::GetHashBytes(file, kSize, "MD5"));
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(HashStream)->Unit(benchmark::kMillisecond);

void HashOpenSSL(benchmark::State& state) {
  for (auto _ : state) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    benchmark::DoNotOptimize(EVP_Digest(File().data(), kSize, digest, nullptr, EVP_md5(), nullptr));
  }
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(HashOpenSSL)->Unit(benchmark::kMillisecond);

void ReadStoredText(benchmark::State& state) {
  const std::string stored = EncryptStoredText("password of the mail server");
  for (auto _ : state) benchmark::DoNotOptimize(DecryptStoredText(stored));
}
BENCHMARK(ReadStoredText);

}  // namespace
}  // namespace station
