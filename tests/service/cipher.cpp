#include "service/cipher.h"

#include <openssl/evp.h>

#include <memory>

namespace standin {

namespace {

// AES-128-CBC without padding: the text must be a multiple of 16 bytes long.
std::string Aes(const std::string& text, const std::string& key, const std::string& iv,
                bool encrypt) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    const auto bytes = [](const std::string& s) {
        return reinterpret_cast<const unsigned char*>(s.data());
    };
    EVP_CipherInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, bytes(key), bytes(iv), encrypt);
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    std::string out(text.size() + 16, '\0');
    int length = 0;
    EVP_CipherUpdate(context.get(), reinterpret_cast<unsigned char*>(out.data()), &length,
                     bytes(text), int(text.size()));
    out.resize(size_t(length));
    return out;
}

std::string Encipher(std::string content, uint32_t id, const std::string& ivText,
                     const std::string& marker) {
    const std::string key = Md5(std::to_string(id));
    const std::string reversed(marker.rbegin(), marker.rend());
    const size_t split = id % 100;
    if (split != 0 && content.size() > 100) content.insert(split, Hex(key));
    std::string plain = Hex(Md5(marker)) + content + Hex(Md5(reversed));
    plain.resize((plain.size() + 15) / 16 * 16, ' ');
    return reversed + Aes(plain, key, Md5(ivText), true) + marker;
}

}  // namespace

std::string Md5(const std::string& bytes) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest(bytes.data(), bytes.size(), digest, &length, EVP_md5(), nullptr);
    return {reinterpret_cast<char*>(digest), length};
}

std::string Hex(const std::string& bytes) {
    std::string text;
    for (const unsigned char byte : bytes) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

std::string EncipherForApp(const std::string& content, const Secrets& secrets) {
    const std::string& sign = secrets.appSign;
    const std::string ivText = sign.empty()       ? secrets.unsignedKeyText
                               : sign.size() > 16 ? Hex(sign.substr(16))
                                                  : "";
    return Encipher(content, secrets.appId, ivText, secrets.marker);
}

std::string EncipherForStore(const std::string& content, const Secrets& secrets) {
    return Encipher(content, secrets.storeId, Hex(secrets.storeKey.substr(16)), secrets.marker);
}

std::optional<std::string> DecipherBody(const std::string& body, const Secrets& secrets) {
    std::string hex;
    if (body.rfind("s=", 0) == 0) {
        hex = body.substr(2);
    } else if (body.rfind("{\"s\":\"", 0) == 0 && body.size() >= 8 &&
               body.compare(body.size() - 2, 2, "\"}") == 0) {
        hex = body.substr(6, body.size() - 8);
    } else {
        return std::nullopt;
    }
    if (hex.size() % 32 != 0 || hex.find_first_not_of("0123456789abcdef") != std::string::npos)
        return std::nullopt;
    std::string cipher;
    for (size_t i = 0; i < hex.size(); i += 2)
        cipher += char(std::stoi(hex.substr(i, 2), nullptr, 16));
    std::string text = Aes(cipher, secrets.requestKey, secrets.requestKey, false);
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

}  // namespace standin
