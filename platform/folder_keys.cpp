#include "core/base64url.h"
#include "core/try.h"
#include "platform/wrapping_keys.h"

#include <fmt/format.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

class FolderKeys final : public WrappingKeys {
public:
    explicit FolderKeys(fs::path folder) : m_folder(std::move(folder)) {}

    KeyResult<std::optional<WrappingKey>> any() override {
        std::error_code none_yet;
        for (const auto& entry : fs::directory_iterator(m_folder, none_yet)) {
            auto id = b64url_array<16>(entry.path().stem().native());
            if (!id || entry.path().extension() != ".key")
                continue;
            if (auto key = find(*id); key && *key)
                return key;
        }
        return std::nullopt;
    }

    KeyResult<std::optional<WrappingKey>> find(const WrappingKey::Id& id) override {
        auto content = TRY(files::read(path_of(id)));
        if (!content)
            return std::nullopt;
        auto key = Secret<32>::from(*content);
        wipe(*content);
        if (!key)
            return std::unexpected(KeyError(KeyError::Problem::Damaged, "the user's key file is damaged"));
        return WrappingKey{id, *key};
    }

    KeyResult<void> add(const WrappingKey& key) override {
        TRY(files::create_private_folder(m_folder));
        TRY(files::replace(path_of(key.id), key.key.view()));
        return {};
    }

private:
    fs::path path_of(const WrappingKey::Id& id) const { return m_folder / fmt::format("{}.key", b64url(id)); }

    fs::path m_folder;
};

} // namespace

std::unique_ptr<WrappingKeys> folder_keys(fs::path folder) {
    return std::make_unique<FolderKeys>(std::move(folder));
}

} // namespace velmo
