#include "core/base64url.h"
#include "core/try.h"
#include "platform/wrapping_keys.h"

#include <libsecret/secret.h>

namespace velmo {

namespace {

using Problem = KeyError::Problem;

template <auto release> struct Releaser {
    template <class T> void operator()(T* object) const { release(object); }
};
template <class T> using Object = std::unique_ptr<T, Releaser<g_object_unref>>;
using Attributes = std::unique_ptr<GHashTable, Releaser<g_hash_table_unref>>;
using Value = std::unique_ptr<SecretValue, Releaser<secret_value_unref>>;
using Items = std::unique_ptr<GList, Releaser<[](GList* list) { g_list_free_full(list, g_object_unref); }>>;

/// The name doesn't take part in a search: a locked keyring would answer that there is no such item.
const SecretSchema* schema() {
    static const auto* const made =
        secret_schema_new("velmo.WrappingKey", SECRET_SCHEMA_DONT_MATCH_NAME, "app",
                          SECRET_SCHEMA_ATTRIBUTE_STRING, "id", SECRET_SCHEMA_ATTRIBUTE_STRING, nullptr);
    return made;
}

/// Takes the error over.
std::unexpected<KeyError> failure(Problem problem, GError* error) {
    std::string text = error ? error->message : "the keyring is locked";
    g_clear_error(&error);
    return std::unexpected(KeyError(problem, std::move(text)));
}

/// Whether nobody offers the Secret Service here, or what is installed for it can't be started.
bool says_absent(const GError* error) {
    return error->domain == G_DBUS_ERROR &&
           (error->code == G_DBUS_ERROR_SERVICE_UNKNOWN || error->code == G_DBUS_ERROR_NAME_HAS_NO_OWNER ||
            (error->code >= G_DBUS_ERROR_SPAWN_EXEC_FAILED && error->code <= G_DBUS_ERROR_SPAWN_NO_MEMORY));
}

/// A conversation of its own each time: an older one would be dead once the keyring has been restarted.
KeyResult<Object<SecretService>> connect() {
    GError* error = nullptr;
    Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error));
    if (!bus)
        return failure(Problem::NoKeyring, error);
    // Else GLib ends the whole program when the session's bus goes away.
    g_dbus_connection_set_exit_on_close(bus.get(), FALSE);

    Object<SecretService> service(
        secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION, nullptr, &error));
    if (!service)
        return failure(says_absent(error) ? Problem::NoKeyring : Problem::KeyringFailed, error);
    return service;
}

/// Waits for the user, who may also refuse.
KeyResult<void> unlock(SecretService* service, gpointer item_or_collection) {
    GError* error = nullptr;
    GList* unlocked = nullptr;
    GList objects{item_or_collection, nullptr, nullptr};
    auto count = secret_service_unlock_sync(service, &objects, nullptr, &unlocked, &error);
    Items released(unlocked);
    if (error || count < 1)
        return failure(Problem::KeyringLocked, error);
    return {};
}

Object<SecretCollection> default_collection(SecretService* service) {
    return Object<SecretCollection>(secret_collection_for_alias_sync(
        service, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, nullptr));
}

KeyResult<Items> search(SecretService* service, GHashTable* attributes) {
    GError* error = nullptr;
    Items items(
        secret_service_search_sync(service, schema(), attributes, SECRET_SEARCH_ALL, nullptr, &error));
    if (error)
        return failure(Problem::KeyringFailed, error);
    return items;
}

/// The key that an unlocked item holds.
KeyResult<WrappingKey> load(SecretItem* item) {
    GError* error = nullptr;
    if (!secret_item_load_secret_sync(item, nullptr, &error))
        return failure(Problem::KeyringFailed, error);
    Value value(secret_item_get_secret(item));
    Attributes attributes(secret_item_get_attributes(item));
    const auto* id_text = static_cast<const char*>(g_hash_table_lookup(attributes.get(), "id"));
    const auto* key_text = value ? secret_value_get_text(value.get()) : nullptr;

    auto id = b64url_array<16>(id_text ? id_text : "");
    auto decoded = b64url_decode(key_text ? key_text : "").value_or(Bytes());
    auto key = Secret<32>::from(decoded);
    wipe(decoded);
    if (!id || !key)
        return std::unexpected(KeyError(Problem::Damaged, "velmo's key in the keyring was changed"));
    return WrappingKey{*id, *key};
}

KeyResult<std::optional<WrappingKey>> find_by(GHashTable* attributes) {
    auto service = TRY(connect());
    auto items = TRY(search(service.get(), attributes));
    if (!items) {
        // Some keyrings tell nothing about what they hold until they are unlocked.
        auto collection = default_collection(service.get());
        if (!collection || !secret_collection_get_locked(collection.get()))
            return std::nullopt;
        TRY(unlock(service.get(), collection.get()));
        items = TRY(search(service.get(), attributes));
    }
    if (!items)
        return std::nullopt;
    auto* item = SECRET_ITEM(items->data); // unlocked ones come first
    if (secret_item_get_locked(item)) {
        TRY(unlock(service.get(), item));
        // What GNOME's keyring told of the locked item lacks the attributes.
        items = TRY(search(service.get(), attributes));
        if (!items)
            return std::nullopt;
        item = SECRET_ITEM(items->data);
    }
    return TRY(load(item));
}

class KeyringKeys final : public WrappingKeys {
public:
    KeyResult<std::optional<WrappingKey>> any() override {
        Attributes attributes(secret_attributes_build(schema(), "app", "velmo", nullptr));
        return find_by(attributes.get());
    }

    KeyResult<std::optional<WrappingKey>> find(const WrappingKey::Id& id) override {
        return find_by(attributes_of(id).get());
    }

    KeyResult<void> add(const WrappingKey& key) override {
        auto service = TRY(connect());
        auto text = b64url(key.key.view());
        Value value(secret_value_new(text.data(), static_cast<gssize>(text.size()), "text/plain"));
        wipe({reinterpret_cast<std::uint8_t*>(text.data()), text.size()});

        GError* error = nullptr;
        if (secret_service_store_sync(service.get(), schema(), attributes_of(key.id).get(),
                                      SECRET_COLLECTION_DEFAULT, "velmo: the key of this user's accounts",
                                      value.get(), nullptr, &error))
            return {};
        // A user who has no keyring at all was asked to make one, and didn't.
        return failure(default_collection(service.get()) ? Problem::KeyringFailed : Problem::NoKeyring,
                       error);
    }

private:
    static Attributes attributes_of(const WrappingKey::Id& id) {
        return Attributes(
            secret_attributes_build(schema(), "app", "velmo", "id", b64url(id).c_str(), nullptr));
    }
};

} // namespace

std::unique_ptr<WrappingKeys> keyring_keys() { return std::make_unique<KeyringKeys>(); }

} // namespace velmo
