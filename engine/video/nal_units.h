#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>

namespace AVE {

inline uint32_t ReadU32(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}

inline void WriteU32(uint8_t* p, uint32_t value) {
    p[0] = uint8_t(value >> 24);
    p[1] = uint8_t(value >> 16);
    p[2] = uint8_t(value >> 8);
    p[3] = uint8_t(value);
}

// The NAL units of a frame in which each stands behind its length, a 32-bit big-endian number:
//
//     for (std::span<const uint8_t> nalu : NalUnits(data, size)) ...
//
// Every unit lies wholly inside the frame and holds at least one byte; its length field is the
// 4 bytes before its data(). The walk ends at the first length that is 0 or points beyond the
// frame. With Byte = uint8_t the units may be written, and so may the length field of a unit once
// the loop has handed it out.
template <typename Byte>
class BasicNalUnits {
public:
    class iterator {
    public:
        using value_type = std::span<Byte>;
        using difference_type = std::ptrdiff_t;
        using iterator_category = std::input_iterator_tag;

        iterator() = default;
        explicit iterator(std::span<Byte> rest) : m_rest(rest) { Read(); }

        std::span<Byte> operator*() const { return m_unit; }
        iterator& operator++() {
            Read();
            return *this;
        }
        void operator++(int) { Read(); }
        bool operator==(std::default_sentinel_t) const { return m_unit.empty(); }

    private:
        void Read() {
            m_unit = {};
            if (m_rest.size() < 4) return;
            const uint32_t length = ReadU32(m_rest.data());
            if (length == 0 || length > m_rest.size() - 4) return;
            m_unit = m_rest.subspan(4, length);
            m_rest = m_rest.subspan(4 + size_t{length});
        }

        std::span<Byte> m_rest;
        std::span<Byte> m_unit;
    };

    explicit BasicNalUnits(std::span<Byte> frame) : m_frame(frame) {}
    BasicNalUnits(Byte* data, size_t size) : m_frame(data, size) {}

    iterator begin() const { return iterator(m_frame); }
    std::default_sentinel_t end() const { return {}; }

private:
    std::span<Byte> m_frame;
};

using NalUnits = BasicNalUnits<const uint8_t>;
using WritableNalUnits = BasicNalUnits<uint8_t>;

// The parameter sets among their types.
inline constexpr int kH264NaluSps = 7;
inline constexpr int kH264NaluPps = 8;
inline constexpr int kH265NaluVps = 32;
inline constexpr int kH265NaluSps = 33;
inline constexpr int kH265NaluPps = 34;

inline int H264NaluType(std::span<const uint8_t> nalu) {
    return nalu[0] & 0x1F;
}
inline int H265NaluType(std::span<const uint8_t> nalu) {
    return nalu[0] >> 1 & 0x3F;
}

inline bool IsH264ParameterSet(std::span<const uint8_t> nalu) {
    const int type = H264NaluType(nalu);
    return type == kH264NaluSps || type == kH264NaluPps;
}
inline bool IsH265ParameterSet(std::span<const uint8_t> nalu) {
    const int type = H265NaluType(nalu);
    return type == kH265NaluVps || type == kH265NaluSps || type == kH265NaluPps;
}

}  // namespace AVE
