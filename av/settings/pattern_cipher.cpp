#include "av/settings/pattern_cipher.h"

#include <algorithm>

#include "av/settings/service_values.h"
#include "base/aes.h"
#include "base/encoding.h"
#include "base/md5.h"

namespace VUMO::AV {
namespace {

// A content longer than this carries the identifier's digest inside, which costs a copier of the
// file the knowledge where to cut.
constexpr size_t kPlainContent = 100;
constexpr size_t kDigestHex = 32;
constexpr size_t kMarker = 4;
constexpr size_t kBlock = 16;

std::string Md5(std::string_view data) {
    std::string digest(16, '\0');
    vumomd5_digest(reinterpret_cast<uint8_t*>(digest.data()), data.data(), data.size());
    return digest;
}

std::string Hex(std::string_view data) {
    return HexEncodeToString(data.data(), static_cast<uint32_t>(data.size())).str();
}

vumo::stream ToStream(std::string_view data) {
    vumo::stream out;
    out.assign(data.data(), static_cast<uint32_t>(data.size()));
    return out;
}

std::string_view ToView(const vumo::stream& data) {
    return {reinterpret_cast<const char*>(data.data()), data.length()};
}

struct PatternForm {
    explicit PatternForm(const PatternSecret& secret)
        : marker(GetServiceValues().patternMarker),
          reversed(marker.rbegin(), marker.rend()),
          head(Hex(Md5(marker))),
          tail(Hex(Md5(reversed))),
          key(Md5(std::to_string(secret.id))),
          iv(secret.material.empty()
                 ? Md5(GetServiceValues().tokenSalt)
                 : Md5(Hex(std::string_view(secret.material)
                               .substr(std::min(secret.material.size(), kBlock))))),
          digest(Hex(key)),
          cut(secret.id % 100) {}

    std::string marker, reversed, head, tail, key, iv, digest;
    size_t cut;  // where the digest stands in a long content; 0: nowhere
};

}  // namespace

std::string EncryptPattern(std::string_view content, const PatternSecret& secret) {
    if (secret.id == 0) return {};
    const PatternForm form(secret);
    std::string plain = form.head;
    plain += content;
    if (form.cut != 0 && content.size() > kPlainContent)
        plain.insert(kDigestHex + form.cut, form.digest);
    plain += form.tail;
    AesKeyIv context;
    const vumo::stream cipher =
        AesEncryptStreams(context, ToStream(plain), ToStream(form.key), ToStream(form.iv));
    return std::string(form.reversed).append(ToView(cipher)).append(form.marker);
}

std::optional<std::string> DecryptPattern(std::string_view stored, const PatternSecret& secret) {
    if (secret.id == 0 || stored.size() <= 2 * kMarker) return std::nullopt;
    const PatternForm form(secret);
    if (!stored.starts_with(form.reversed) || !stored.ends_with(form.marker)) return std::nullopt;
    const std::string_view cipher = stored.substr(kMarker, stored.size() - 2 * kMarker);
    if (cipher.size() % kBlock != 0) return std::nullopt;

    AesKeyIv context;
    const vumo::stream bytes =
        AesDecrypt(context, ToStream(cipher), ToStream(form.key), ToStream(form.iv));
    const std::string_view plain = ToView(bytes);
    const size_t end = plain.rfind(form.tail);
    if (!plain.starts_with(form.head) || end == std::string_view::npos) return std::nullopt;

    if (form.cut == 0 || plain.size() <= 3 * kDigestHex + kPlainContent) {
        if (end <= kDigestHex) return std::nullopt;
        return std::string(plain.substr(kDigestHex, end - kDigestHex));
    }
    const size_t digestAt = kDigestHex + form.cut;
    const size_t restAt = digestAt + kDigestHex;
    if (end <= restAt || plain.substr(digestAt, kDigestHex) != form.digest) return std::nullopt;
    return std::string(plain.substr(kDigestHex, form.cut))
        .append(plain.substr(restAt, end - restAt));
}

}  // namespace VUMO::AV
