#pragma once
#include "core/secret.h"
#include "platform/files.h"

#include <expected>
#include <memory>
#include <string>
#include <string_view>

namespace velmo {

/// Why a key couldn't be wrapped or unwrapped.
struct KeyError {
    enum class Problem {
        KeyringLocked, ///< the user didn't unlock it
        NoKeyring,     ///< the key needs one, and this desktop offers none
        KeyringFailed, ///< there is one, but it doesn't do its work
        NotInKeyring,  ///< wrapped by another user or on another PC, or the keyring was emptied
        Damaged,       ///< no wrapped key, a changed one, or one with another label
        File,          ///< the second way's own files can't be read or written: see `file`
    };

    KeyError(Problem problem, std::string text) : problem(problem), text(std::move(text)) {}
    KeyError(FileError file) : problem(Problem::File), text(file.text()), file(std::move(file)) {}

    Problem problem;
    std::string text; ///< one line for people
    FileError file;   ///< the details of Problem::File
};

template <class T> using KeyResult = std::expected<T, KeyError>;

/// Wraps keys so that only this user, on this computer, can unwrap them.
///
/// Both calls wait for the user when the keyring must be unlocked first: never on the window's thread. One
/// call at a time.
class KeyWrapper {
public:
    virtual ~KeyWrapper() = default;

    /// What comes back can be unwrapped: the key that it hangs on is known to be kept.
    virtual KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view label) = 0;
    virtual KeyResult<Secret<32>> unwrap(ByteView wrapped, std::string_view label) = 0;
};

/// Wraps with a key in the desktop's keyring. Where there is no keyring, the key is a file of the user,
/// outside velmo's folder, so that a copy of that folder alone opens nowhere else.
std::unique_ptr<KeyWrapper> desktop_key_wrapper();

} // namespace velmo
