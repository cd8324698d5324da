/*
 * Keeps texts in the user's keyring through libsecret, where service and account are the
 * attributes they are found by. Reading and removing go through unlocked(), which searches quietly
 * first and has the keyring unlocked only when a match is locked; has() stops at the quiet search.
 * The calls to the keyring block. Failures end in fail(), which throws Locked or Unavailable.
 */
#include "Platform/Desktop/Devices/SecretStore.h"

#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"

#include <algorithm>
#include <memory>
#include <vector>

// GLib has members with the names of Qt's keywords.
#include <libsecret/secret.h>

namespace {

// Hash tables and secret values aren't GObjects. Without their own overloads they would silently
// convert to void* and reach g_object_unref().
struct Release {
    void operator()(void* object) const { g_object_unref(object); }
    void operator()(GHashTable* table) const { g_hash_table_unref(table); }
    void operator()(SecretValue* value) const { secret_value_unref(value); }
};
template <class Object> using Owned = std::unique_ptr<Object, Release>;

// Static because libsecret gets a pointer to it with each call. The empty entry ends the list of
// attributes, and the zeros fill reserved fields.
const SecretSchema& schema()
{
    // A keyring that was never unlocked in this session can't match the schema's name.
    static const SecretSchema schema { "net.brenlow.Tevolta.pro", SECRET_SCHEMA_DONT_MATCH_NAME,
        { { "service", SECRET_SCHEMA_ATTRIBUTE_STRING },
            { "account", SECRET_SCHEMA_ATTRIBUTE_STRING }, {} },
        0, 0, 0, 0, 0, 0, 0, 0 };
    return schema;
}

using Items = std::vector<Owned<SecretItem>>;

// The null ends the variable arguments. The UTF-8 temporaries live until the end of the statement,
// which is enough because the table holds copies.
Owned<GHashTable> attributes(const QString& service, const QString& account)
{
    return Owned<GHashTable>(secret_attributes_build(&schema(), "service",
        service.toUtf8().constData(), "account", account.toUtf8().constData(), nullptr));
}

/// Logs the keyring's own words and throws.
[[noreturn]] void fail(GError* error)
{
    // Who chooses no password for a new keyring gets none, and the call finds nobody to take it.
    const bool isLocked = !error || g_error_matches(error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED)
        || g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_UNKNOWN_METHOD);
    Log::error("[SecretStore] ", error ? error->message : "The keyring stays locked");
    // Comes last because the kind and the message are read from the error before. A null error is
    // left alone.
    g_clear_error(&error);
    throw SecretStoreError(isLocked ? SecretStoreError::Locked : SecretStoreError::Unavailable);
}

// The caller owns one reference to the service, which libsecret may share between callers.
Owned<SecretService> connected()
{
    GError* error = nullptr;
    Owned<SecretService> service(
        secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, &error));
    if (!service)
        fail(error);
    return service;
}

/// The first one with these attributes, or all of them with `SECRET_SEARCH_ALL`.
Items found(const Owned<GHashTable>& wanted, int flags)
{
    GError* error = nullptr;
    auto* list = secret_service_search_sync(
        connected().get(), &schema(), wanted.get(), SecretSearchFlags(flags), nullptr, &error);
    // A search without a match also gives a null list, so only the error tells of a failure.
    if (error)
        fail(error);
    Items items;
    // Each item's reference passes to an Owned, so afterwards only the list's cells are freed, not
    // the items.
    for (const auto* item = list; item; item = item->next)
        items.emplace_back(SECRET_ITEM(item->data));
    g_list_free(list);
    return items;
}

/// The same after the user has unlocked the keyring.
Items unlocked(const Owned<GHashTable>& wanted, int flags = SECRET_SEARCH_NONE)
{
    const auto areLocked = [](const Items& items) {
        return std::ranges::any_of(
            items, [](const auto& item) { return secret_item_get_locked(item.get()) != FALSE; });
    };
    // This search shows no dialog. When nothing is found or nothing is locked, the user is never
    // bothered.
    auto items = found(wanted, flags);
    if (!areLocked(items))
        return items;
    // If two items were found and only one comes back after the dialog, 1 < 2 shows that the other
    // stayed locked, although no item in the answer says so.
    const auto count = items.size();
    items = found(wanted, flags | SECRET_SEARCH_UNLOCK);
    // What stays locked may also be missing in this answer.
    if (items.size() < count || areLocked(items))
        fail(nullptr);
    return items;
}

// Without a match the loop has nothing to do and nothing is thrown. When one deletion fails, those
// before it remain done.
void removeItems(const Owned<GHashTable>& wanted, int flags = SECRET_SEARCH_NONE)
{
    for (const auto& item : unlocked(wanted, flags)) {
        GError* error = nullptr;
        if (!secret_item_delete_sync(item.get(), nullptr, &error))
            fail(error);
    }
}

class DesktopSecretStore : public SecretStore {
public:
    void set(const QString& service, const QString& account, const QString& secret) override
    {
        const auto bytes = secret.toUtf8();
        // The length is passed along, so a zero character inside the text doesn't cut it short.
        const Owned<SecretValue> value(
            secret_value_new(bytes.constData(), bytes.size(), "text/plain"));
        // The label is for people who look into their keyring; searches go by the attributes.
        const auto label = (service + ' ' + account).toUtf8();
        GError* error = nullptr;
        const bool isStored = secret_service_store_sync(connected().get(), &schema(),
            attributes(service, account).get(), SECRET_COLLECTION_DEFAULT, label.constData(),
            value.get(), nullptr, &error);
        if (!isStored)
            fail(error);
    }

    std::optional<QString> get(const QString& service, const QString& account) override
    {
        // Without SECRET_SEARCH_LOAD_SECRETS the item would come without its secret, and
        // secret_item_get_secret() would return null.
        const auto items = unlocked(attributes(service, account), SECRET_SEARCH_LOAD_SECRETS);
        if (items.empty())
            return std::nullopt;
        const Owned<SecretValue> value(secret_item_get_secret(items.front().get()));
        if (!value)
            fail(nullptr);
        gsize length = 0;
        // The text belongs to the value, so it is copied into a QString before the value is
        // released.
        const char* text = secret_value_get(value.get(), &length);
        return QString::fromUtf8(text, static_cast<qsizetype>(length));
    }

    void remove(const QString& service, const QString& account) override
    {
        removeItems(attributes(service, account));
    }

    void removeAll(const QString& service) override
    {
        // With the account left out, items of any account match. SECRET_SEARCH_ALL is needed
        // below, as a search otherwise stops at the first.
        const Owned<GHashTable> ofService(
            secret_attributes_build(&schema(), "service", service.toUtf8().constData(), nullptr));
        removeItems(ofService, SECRET_SEARCH_ALL);
    }

    bool has(const QString& service, const QString& account) override
    {
        // Attributes can be searched while the keyring is locked, so no unlocking is needed to
        // know that an item exists.
        return !found(attributes(service, account), SECRET_SEARCH_NONE).empty();
    }
};

}

SecretStoreError::SecretStoreError(Code code)
    : AppError("SecretStore", code,
        "Keychain error: " + QString::number(code) + ": "
            + (code == Locked
                    ? localized("密钥环仍被锁定。请重试并输入它的密码。")
                    : localized("没有密钥环响应。请安装或启动一个，例如 gnome-keyring。")))
{
}

SecretStore& SecretStore::real()
{
    static auto* store = new DesktopSecretStore;
    return *store;
}
