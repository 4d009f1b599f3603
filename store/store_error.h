#pragma once
#include "platform/file_io.h"
#include "store/sqlite.h"

#include <string>
#include <variant>

namespace velmo {

/// Why an operation on an account's stored data failed. Decide by the variant and its code, never by the
/// text:
///
///     if (error.is<StoreError::Locked>()) ...
///     if (error.disk_full()) ...
class StoreError {
public:
    using Sql = sqlite::Error;

    using Io = FileError;

    /// A key couldn't be read from its file or written to it.
    struct Key {
        enum class Problem {
            KeyringLocked, ///< the user didn't unlock the keyring
            NoKeyring,     ///< this desktop has no keyring, or it doesn't respond
            NotInKeyring,  ///< the keyring was emptied or belongs to somebody else
            Damaged,       ///< the file isn't a key file, or was altered
            Missing,       ///< there is a database, but its key file is missing
        };
        Problem problem;
        std::string text;
    };

    /// The key doesn't open the database, or the file isn't a database.
    struct WrongKey {};

    /// The database is locked with a PIN.
    struct Locked {};

    template <typename Reason>
        requires std::constructible_from<std::variant<Sql, Io, Key, WrongKey, Locked>, Reason>
    StoreError(Reason&& reason) : m_reason(std::forward<Reason>(reason)) {} // NOLINT: made to convert

    template <typename Reason> bool is() const { return std::holds_alternative<Reason>(m_reason); }
    /// The details, if this is the reason; otherwise null.
    template <typename Reason> const Reason* as() const { return std::get_if<Reason>(&m_reason); }

    /// The drive or the user's quota is full.
    bool disk_full() const;
    /// The folder or its drive is read-only.
    bool read_only() const;

    /// One line that users can understand.
    std::string text() const;

private:
    int system_error() const; ///< errno, or 0

    std::variant<Sql, Io, Key, WrongKey, Locked> m_reason;
};

} // namespace velmo
