#include "base/ids.h"

#include <sys/random.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "base/encoding.h"
#include "base/md5.h"

uint32_t NextGlobalSeq() {
    static std::atomic<uint32_t> last{0};
    return ++last;
}

std::string RandomString(uint32_t length) {
    static constexpr char kAlphabet[] = "0123456789abcdefghijklmnopqrstuvwxyz";
    constexpr uint8_t kCharacters = sizeof kAlphabet - 1;
    constexpr uint8_t kFairLimit = 256 / kCharacters * kCharacters;

    std::string text;
    text.reserve(length);
    uint8_t random[64];
    while (text.size() < length) {
        // Up to 256 bytes come whole and without interruption once the source is ready.
        const ssize_t count = getrandom(random, sizeof random, 0);
        for (ssize_t i = 0; i < count && text.size() < length; ++i)
            if (random[i] < kFairLimit) text += kAlphabet[random[i] % kCharacters];
    }
    return text;
}

void GenerateMd5Id(uint64_t t, uint32_t a, const vumo::stream& key, vumo::strutf8& out) {
    const std::string text = std::to_string(a) + std::to_string(t) +
                             HexEncodeToString(key.data(), std::min(key.length(), 16u)).str();
    uint8_t digest[16];
    vumomd5_digest(digest, text.data(), text.size());
    out.assign(reinterpret_cast<const char*>(digest), sizeof digest);
}
