/*
 * Splits a buffer into H.265 NAL units and decodes their headers and the beginning of sequence
 * parameter sets. SetInput starts the walk and ReadNextNalu moves it on, leaving the shared bit
 * reader right behind the unit's header. ParseSps goes on from there, so it has to follow the
 * ReadNextNalu call that found the set. Finished sets go into a map by identifier, where GetSps
 * looks them up.
 */
#include "engine/video/h265_parser.h"

#include <algorithm>

#include "engine/framework/log.h"

namespace {

// Everything of a profile block but its level, which stands elsewhere.
bool ReadProfile(NalBitReader& in, H265ProfileTierLevel::Block& block) {
    if (!in.ReadBits(2, &block.profile_space) || !in.ReadFlag(&block.tier_flag) ||
        !in.ReadBits(5, &block.profile_idc))
        return false;
    for (bool& flag : block.profile_compatibility_flag)
        if (!in.ReadFlag(&flag)) return false;
    // A stream may leave the profile at 0 and only tell what it is compatible with. The lowest
    // flag from 1 on is taken then: flags 1 and 2 give profile 1. Without any it stays 0.
    if (block.profile_idc == 0) {
        const auto& flags = block.profile_compatibility_flag;
        const auto first = std::find(flags.begin() + 1, flags.end(), true);
        if (first != flags.end()) block.profile_idc = int(first - flags.begin());
    }
    // The 44 bits behind the four flags are read only to get past them, which completes the 88
    // bits of a block.
    int reserved;
    return in.ReadFlag(&block.progressive_source_flag) &&
           in.ReadFlag(&block.interlaced_source_flag) &&
           in.ReadFlag(&block.non_packed_constraint_flag) &&
           in.ReadFlag(&block.frame_only_constraint_flag) && in.ReadBits(16, &reserved) &&
           in.ReadBits(16, &reserved) && in.ReadBits(12, &reserved);
}

}  // namespace

void H265Parser::SetInput(const uint8_t* data, int64_t size) {
    // Sets kept from earlier inputs stay, so later frames can still refer to them.
    m_units = AVE::CStartCodeUnits({data, size_t(size)});
}

NaluResult H265Parser::ReadNextNalu(H265Nalu* nalu) {
    std::span<const uint8_t> unit;
    // The walk also stops when there are too many units, which mustn't pass for a normal end.
    if (!m_units.Next(&unit))
        return m_units.HasTooMany() ? NaluResult::Invalid : NaluResult::EndOfStream;
    nalu->data = unit.data();
    nalu->size = int64_t(unit.size());
    // Data and size are already set when this returns Empty.
    if (!m_reader.Init(nalu->data, nalu->size)) return NaluResult::Empty;

    int forbidden;
    // The header has 16 bits: 1, 6, 6 and 3. Its first bit must be 0.
    if (!m_reader.ReadBits(1, &forbidden) || forbidden ||
        !m_reader.ReadBits(6, &nalu->nal_unit_type) || !m_reader.ReadBits(6, &nalu->nuh_layer_id) ||
        !m_reader.ReadBits(3, &nalu->nuh_temporal_id_plus1))
        return NaluResult::Invalid;
    return NaluResult::Ok;
}

NaluResult H265Parser::ParseSps(int* id) {
    *id = -1;
    // Filled locally, so that a failure on the way can't damage a kept set.
    H265Sps sps;
    bool temporalIdNesting;
    if (!m_reader.ReadBits(4, &sps.sps_video_parameter_set_id) ||
        !m_reader.ReadBits(3, &sps.sps_max_sub_layers) || !m_reader.ReadFlag(&temporalIdNesting))
        return NaluResult::Invalid;
    // Coded less 1: 6 becomes 7 and passes, 7 becomes 8 and is refused. The sub-layer arrays have
    // seven places.
    if (++sps.sps_max_sub_layers > 7) {
        AVE::LogError("[ERROR] H265Parser -- sps_max_sub_layers out of range: %d\n",
                      sps.sps_max_sub_layers);
        return NaluResult::Unsupported;
    }
    // Only -1 ends it here. After a 1, the reads that follow decide.
    if (ParseProfileTierLevel(&sps.profile_tier_level, sps.sps_max_sub_layers) == -1)
        return NaluResult::Unsupported;

    int spsId = -1;
    if (!m_reader.ReadUe(&spsId) || spsId >= 32) {
        AVE::LogError("[ERROR] H265Parser -- SPS id out of range: %d\n", spsId);
        return NaluResult::Unsupported;
    }
    *id = spsId;
    if (!m_reader.ReadUe(&sps.chroma_format_idc) || sps.chroma_format_idc > 3) {
        AVE::LogError("[ERROR] H265Parser -- chroma_format_idc %d is invalid\n",
                      sps.chroma_format_idc);
        return NaluResult::Unsupported;
    }
    if (sps.chroma_format_idc == 3) {
        if (!m_reader.ReadFlag(&sps.separate_colour_plane_flag)) return NaluResult::Invalid;
        if (sps.separate_colour_plane_flag) sps.chroma_format_idc = 0;
    }
    if (!m_reader.ReadUe(&sps.pic_width_in_luma_samples)) {
        AVE::LogError("[ERROR] H265Parser -- SPS read width failed\n");
        return NaluResult::Unsupported;
    }
    if (!m_reader.ReadUe(&sps.pic_height_in_luma_samples)) {
        AVE::LogError("[ERROR] H265Parser -- SPS read height failed\n");
        return NaluResult::Unsupported;
    }
    // Replaces an earlier set with this identifier as a whole.
    m_sps[spsId] = sps;
    return NaluResult::Ok;
}

// The pointer leads into the map. It stays valid when other sets are added, but its contents
// change when a set with the same identifier is parsed.
const H265Sps* H265Parser::GetSps(int id) const {
    const auto it = m_sps.find(id);
    if (it != m_sps.end()) return &it->second;
    AVE::LogWithLevel(1, "[WARNING] H265Parser --Requested a nonexistent SPS id %d \n", id);
    return nullptr;
}

int H265Parser::ParseProfileTierLevel(H265ProfileTierLevel* out, int subLayers) {
    // The general block speaks for the highest sub-layer, so only those below it have blocks of
    // their own.
    const int lower = subLayers - 1;
    // The general level takes 8 bits. With lower sub-layers, eight pairs of flags follow, which
    // makes 24.
    if (!ReadProfile(m_reader, out->general) || m_reader.BitsLeft() < (lower > 0 ? 24 : 8)) {
        AVE::LogError("[ERROR] H265Parser -- PTL information too short\n");
        return -1;
    }
    if (!m_reader.ReadBits(8, &out->general.level_idc)) return 1;
    for (int i = 0; i < lower; ++i) {
        if (!m_reader.ReadFlag(&out->sub_layer_profile_present_flag[i]) ||
            !m_reader.ReadFlag(&out->sub_layer_level_present_flag[i]))
            return 1;
    }
    int reserved;
    // The flags are padded to eight pairs: 2 lower sub-layers leave 6 pairs to skip. With none
    // there is no padding.
    for (int i = lower; lower > 0 && i < 8; ++i)
        if (!m_reader.ReadBits(2, &reserved)) return 1;

    // The blocks come only after the flags of all sub-layers, hence a second loop. What isn't
    // announced keeps its initial values.
    for (int i = 0; i < lower; ++i) {
        auto& layer = out->sub_layer[i];
        if (out->sub_layer_profile_present_flag[i] && !ReadProfile(m_reader, layer)) {
            AVE::LogError("[ERROR] H265Parser -- PTL information for sublayer %i too short\n", i);
            return -1;
        }
        if (!out->sub_layer_level_present_flag[i]) continue;
        if (m_reader.BitsLeft() < 8) {
            AVE::LogError("[ERROR] H265Parser -- Not enough data for sublayer %i level_idc\n", i);
            return -1;
        }
        if (!m_reader.ReadBits(8, &layer.level_idc)) return 1;
    }
    return 0;
}
