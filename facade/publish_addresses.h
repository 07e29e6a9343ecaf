// Where a publish can be played: the texts behind a VumoPublishStreamInfo, which only points to
// them.
#pragma once

#include <algorithm>
#include <iterator>
#include <string>
#include <tuple>
#include <vector>

#include "tivora/tivora_types.h"

namespace VUMO::TIVORA {

// Owns copies of the addresses, since the AV layer's lists hold only pointers. Needed wherever
// addresses are used after the report that brought them.
class PublishAddresses {
public:
    PublishAddresses() = default;
    PublishAddresses(const AV::VumoUrlList& rtmp, const AV::VumoUrlList& flv,
                     const AV::VumoUrlList& hls)
        : m_rtmp(Copy(rtmp)), m_flv(Copy(flv)), m_hls(Copy(hls)) {}

    // The pointers lead into this object's strings: they hold only while it lives and isn't
    // assigned to.
    VumoPublishStreamInfo Info() const { return {List(m_rtmp), List(m_flv), List(m_hls)}; }

private:
    using Texts = std::vector<std::string>;
    static Texts Copy(const AV::VumoUrlList& list) {
        Texts texts;
        // Bounded by the array as well as by the count. Null entries are left out, so three URLs
        // with a null second one give two texts.
        for (uint32_t i = 0; i < std::min<uint32_t>(list.count, std::size(list.urls)); ++i)
            if (list.urls[i]) texts.push_back(list.urls[i]);
        return texts;
    }
    static AV::VumoUrlList List(const Texts& texts) {
        AV::VumoUrlList list;
        // Needs no bound of its own: Copy() never keeps more texts than the array has room for.
        for (const std::string& text : texts) list.urls[list.count++] = text.c_str();
        return list;
    }

    Texts m_rtmp, m_flv, m_hls;
};

// For facade/kept.h.
inline std::tuple<VumoPublishStreamInfo> Given(const PublishAddresses& addresses) {
    // The result points into `addresses`, which has to outlive it.
    return addresses.Info();
}

}  // namespace VUMO::TIVORA
