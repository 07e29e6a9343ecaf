#include "base/service_token.h"

#include <map>
#include <mutex>
#include <string>

#include "base/encoding.h"
#include "base/ids.h"

namespace {

constexpr uint64_t kLifeSec = 1800;

struct Token {
    // One that expires later than a new one was made before the clock was set back: it would be
    // kept for as long as the clock was wrong.
    bool IsGood(uint64_t nowSec) const { return nowSec < expiry && expiry <= nowSec + kLifeSec; }

    vumo::strutf8 text;
    uint64_t expiry;
};

struct Tokens {
    std::mutex mutex;
    vumo::strutf8 salt;
    std::map<uint32_t, Token> byNumber;  // only good ones
};

// Never destroyed: threads may still ask at exit.
Tokens& AllTokens() {
    static auto* tokens = new Tokens;
    return *tokens;
}

vumo::strutf8 MakeToken(uint32_t number, const vumo::strutf8& salt, uint64_t expiry) {
    const std::string nonce = RandomString(16);
    const vumo::strutf8 hash =
        Sha256Hex(std::to_string(number) + salt.str() + nonce + std::to_string(expiry));
    vumo::strutf8 json;
    json.format("{\"ver\": 2 ,\"hash\":\"%s\",\"nonce\":\"%s\",\"expire\":%llu}", hash.c_str(),
                nonce.c_str(), static_cast<unsigned long long>(expiry));
    return Base64Encode(json.data(), json.length());
}

}  // namespace

void SetTokenSalt(const vumo::strutf8& salt) {
    Tokens& tokens = AllTokens();
    const std::lock_guard lock(tokens.mutex);
    if (tokens.salt == salt) return;
    tokens.salt = salt;
    tokens.byNumber.clear();
}

vumo::strutf8 GetTokenSalt() {
    Tokens& tokens = AllTokens();
    const std::lock_guard lock(tokens.mutex);
    return tokens.salt;
}

void BuildServiceToken(vumo::strutf8& out, uint32_t number, uint64_t nowSec) {
    Tokens& tokens = AllTokens();
    const std::lock_guard lock(tokens.mutex);
    std::erase_if(tokens.byNumber,
                  [nowSec](const auto& item) { return !item.second.IsGood(nowSec); });
    const auto [token, isNew] = tokens.byNumber.try_emplace(number);
    if (isNew) {
        const uint64_t expiry = nowSec + kLifeSec;
        token->second = {MakeToken(number, tokens.salt, expiry), expiry};
    }
    out = token->second.text;
}
