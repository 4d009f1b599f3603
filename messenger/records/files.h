#pragma once
#include "core/identity.h"
#include "core/records.h"
#include "store/rows.h"

#include <optional>
#include <set>
#include <string_view>

/// What several parts of the messenger do with the rows of files. Everything runs in the caller's transaction
/// and tells nobody.
namespace velmo {

/// A file and the message that carries it.
struct SentFile {
    FileRow file;
    MessageRow message;
};

namespace file_rows {

/// None when one of the two is missing.
sqlite::Result<std::optional<SentFile>> with_message(sqlite::Connection& db, std::string_view id);

/// Who has said that they have an own file.
sqlite::Result<std::set<AccountId>> holders(sqlite::Connection& db, std::string_view id);
/// False when they had said it before.
sqlite::Result<bool> add_holder(sqlite::Connection& db, std::string_view id, const AccountId& account);

/// Removes a file, and with that ends its way. Its content may be large, and goes later: see content::tidy().
sqlite::Result<void> remove(sqlite::Connection& db, std::string_view id);

/// Whether what a message says of its file may be stored.
bool is_acceptable(const FileRef& file);

/// Stores what a message says of its file. Its content is here at once when it came along, or when the user
/// has the same sticker or GIF; everything else is fetched later.
sqlite::Result<void> store(sqlite::Connection& db, const FileRef& file, std::string_view message);

} // namespace file_rows
} // namespace velmo
