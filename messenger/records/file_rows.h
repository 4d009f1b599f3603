#pragma once
#include "core/identity.h"
#include "core/records.h"
#include "store/rows.h"

#include <optional>
#include <set>
#include <string_view>

/// Functions about the rows of files that several parts of the messenger share. They run in the caller's
/// transaction and tell nobody.
namespace velmo {

/// A file and the message that it belongs to.
struct SentFile {
    FileRow file;
    MessageRow message;
};

namespace file_rows {

/// Returns nothing if one of the two is missing.
sqlite::Result<std::optional<SentFile>> with_message(sqlite::Connection& db, std::string_view id);

/// People who have confirmed that they have a file of the user.
sqlite::Result<std::set<AccountId>> holders(sqlite::Connection& db, std::string_view id);
/// Returns false if they had confirmed it before.
sqlite::Result<bool> add_holder(sqlite::Connection& db, std::string_view id, const AccountId& account);

/// Removes a file and ends its transfer. Its content may be large and is removed later: see content::tidy().
sqlite::Result<void> remove(sqlite::Connection& db, std::string_view id);

/// Whether a file may be stored as a message describes it.
bool is_acceptable(const FileRef& file);

/// Stores a file as a message describes it. Its content is complete at once if it was included, or if the
/// user has the same sticker or GIF; otherwise it is fetched later.
sqlite::Result<void> store(sqlite::Connection& db, const FileRef& file, std::string_view message);

} // namespace file_rows
} // namespace velmo
