#pragma once
#include "core/secret.h"
#include "platform/file_io.h"

#include <expected>
#include <memory>
#include <string>
#include <string_view>

namespace velmo {

/// Why a key couldn't be wrapped or unwrapped.
struct KeyError {
    enum class Problem {
        KeyringLocked, ///< the user didn't unlock it
        NoKeyring,     ///< the key requires a keyring, and this desktop has none
        KeyringFailed, ///< there is a keyring, but it doesn't work
        NotInKeyring,  ///< wrapped by another user or on another PC, or the keyring was emptied
        Damaged,       ///< not a wrapped key, altered, or made with another label
        File,          ///< the file that replaces the keyring can't be read or written: see `file`
    };

    KeyError(Problem problem, std::string text) : problem(problem), text(std::move(text)) {}
    KeyError(FileError file) : problem(Problem::File), text(file.text()), file(std::move(file)) {}

    Problem problem;
    std::string text; ///< one line that users can understand
    FileError file;   ///< the details for Problem::File
};

template <class T> using KeyResult = std::expected<T, KeyError>;

/// Encrypts keys so that only this user can decrypt them on this computer.
///
/// Both calls may wait for the user to unlock the keyring, so never call them on the window's thread. Make
/// one call at a time.
class KeyWrapper {
public:
    virtual ~KeyWrapper() = default;

    /// Only succeeds if the result can be unwrapped again: the wrapping key is known to be stored.
    virtual KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view label) = 0;
    virtual KeyResult<Secret<32>> unwrap(ByteView wrapped, std::string_view label) = 0;
};

/// Uses a key in the desktop's keyring. Without a keyring, the key is stored in a file of the user outside
/// velmo's folder, so that a copy of velmo's folder alone can't be opened elsewhere.
std::unique_ptr<KeyWrapper> desktop_key_wrapper();

} // namespace velmo
