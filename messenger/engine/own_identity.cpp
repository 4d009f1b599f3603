#include "messenger/engine/own_identity.h"

#include "store/store.h"

namespace velmo {
namespace {

constexpr std::string_view signing_key = "sk";
constexpr std::string_view sealing_key = "ik";
constexpr std::string_view intro = "intro";

/// Leaves no copy behind.
std::optional<Secret<32>> take_secret(std::optional<Bytes> stored) {
    if (!stored)
        return std::nullopt;
    auto secret = Secret<32>::from(*stored);
    wipe(*stored);
    return secret;
}

} // namespace

Result<Identity> open_identity(Store& store) {
    return store.write([](sqlite::Connection& db) -> Result<Identity> {
        if (!TRY(Store::get_meta(db, intro)))
            TRY(Store::set_meta(db, intro, random_bytes<16>()));

        auto stored_seed = TRY(Store::get_meta(db, signing_key));
        auto stored_secret = TRY(Store::get_meta(db, sealing_key));
        if (!stored_seed && !stored_secret) {
            const auto seed = Secret<32>::random();
            const auto secret = Secret<32>::random();
            TRY(Store::set_meta(db, signing_key, seed.view()));
            TRY(Store::set_meta(db, sealing_key, secret.view()));
            return Identity::from_keys(seed, secret);
        }
        const auto seed = take_secret(std::move(stored_seed));
        const auto secret = take_secret(std::move(stored_secret));
        if (!seed || !secret)
            return std::unexpected(MessengerError(MessengerError::Store, "the account's keys are damaged"));
        return Identity::from_keys(*seed, *secret);
    });
}

} // namespace velmo
