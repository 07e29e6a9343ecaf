/*
 * Takes one signer through its life without a key, with a generated pair and with a public key
 * alone, and checks what each state allows. A second object plays the peer that only verifies.
 */
#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"

#include <gtest/gtest.h>

namespace AVE {
namespace {

TEST(EcdsaSigner, KeysSignVerifyAndGoTheirWay) {
    const std::vector<uint8_t> message = {'a', 'b', 'c'};
    CEasyECDSA signer;
    EXPECT_FALSE(signer.Sign(message));
    ASSERT_TRUE(signer.GenerateKey());
    const std::vector<uint8_t> key(signer.PublicKey().begin(), signer.PublicKey().end());
    // Succeeds but keeps the existing key, as the comparison with the copy shows.
    EXPECT_TRUE(signer.GenerateKey());
    EXPECT_TRUE(std::ranges::equal(signer.PublicKey(), key));
    auto signature = signer.Sign(message);
    ASSERT_TRUE(signature);

    CEasyECDSA peer;
    EXPECT_FALSE(peer.Verify(message, *signature));
    EXPECT_FALSE(peer.SetPublicKey(std::span(key).first(16)));
    ASSERT_TRUE(peer.SetPublicKey(key));
    EXPECT_FALSE(peer.SetPublicKey(CEasyECDSA::Shared().PublicKey())) << "it has one";
    EXPECT_FALSE(peer.Sign(message)) << "with half a key";
    // Sixteen bytes count, and zeros stand for those that aren't there.
    std::vector<uint8_t> filled = message;
    filled.resize(16);
    filled.push_back(9);
    EXPECT_TRUE(peer.Verify(filled, *signature));
    // Up to 17 bytes hold nothing of s, which then reads as 0, and ECDSA allows no zero there.
    for (const size_t size : {0, 1, 16, 17})
        EXPECT_FALSE(peer.Verify(message, std::span(*signature).first(size))) << size;
    // At the end of s too, so that its last byte is needed unless it is 0.
    EXPECT_EQ(peer.Verify(message, std::span(*signature).first(32)), signature->back() == 0);
    std::fill(signature->begin() + 17, signature->end(), 0);
    EXPECT_FALSE(peer.Verify(message, *signature)) << "s is 0";

    // A key is never replaced in place; it must be cleared before another is accepted.
    peer.ClearKey();
    EXPECT_TRUE(peer.PublicKey().empty());
    EXPECT_TRUE(peer.SetPublicKey(CEasyECDSA::Shared().PublicKey()));
}

}  // namespace
}  // namespace AVE
