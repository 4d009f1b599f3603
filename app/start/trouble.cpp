/*
 * Chooses the words that tell the user why the folder can't be used or the account doesn't open.
 * The overloads of reason_of turn an error into advice. Those for store errors return null when
 * they have none, and account_trouble then falls back to the text about damaged data.
 */
#include "app/start/trouble.h"

#include "platform/desktop/opening.h"

#include <QCoreApplication>

#include <cerrno>

namespace velmo {

namespace fs = std::filesystem;

namespace {

// Shared by folder and store errors, so a full drive reads the same in both cases.
constexpr auto full = "The drive with velmo's folder is full. Make some room on it, then open velmo again.";

const char* reason_of(const FileError& error) {
    switch (error.number) {
    case EACCES:
    case EPERM:
    case EROFS:
        return "velmo keeps your account in this folder, and it can't write there. Check that the drive "
               "isn't "
               "read-only and that you're allowed to change the folder, then open velmo again.";
    case ENOSPC:
    case EDQUOT:
        return full;
    // There is a text for unlisted numbers too, so folder_trouble can use the result without a
    // null check.
    default:
        return "velmo keeps your account in this folder, and it couldn't use it. Check the drive, then open "
               "velmo again.";
    }
}

const char* reason_of(const StoreError::Key& error) {
    using enum StoreError::Key::Problem;
    switch (error.problem) {
    case KeyringLocked:
        return "Your keyring holds the key to it and is locked. Open velmo again, and unlock the keyring "
               "when "
               "you're asked to.";
    case NoKeyring:
        return "Your keyring holds the key to it and can't be reached right now. Log in to your desktop as "
               "usual, then open velmo again.";
    case NotInKeyring:
        return "Its key isn't in your keyring. It may belong to another user or another PC, or the keyring "
               "was "
               "emptied. Nothing in the folder was changed.";
    // Null leads to the text about damaged data, so a new kind of key problem needs its own case
    // here if that text doesn't fit it.
    default:
        return nullptr;
    }
}

// A full or read-only drive is tested first and wins over a key problem. An error that is none of
// the three gives null.
const char* reason_of(const StoreError& error) {
    if (error.disk_full())
        return full;
    if (error.read_only())
        return "velmo can't write to its folder. Check that the drive isn't read-only and that you're "
               "allowed to "
               "change the folder, then open velmo again.";
    const auto* key = error.as<StoreError::Key>();
    return key ? reason_of(*key) : nullptr;
}

} // namespace

Trouble folder_trouble(const FileError& error, const fs::path& folder) {
    return {"velmo can't use its folder", reason_of(error), folder};
}

// Program hands an open lock screen only the text, without the title and the folder.
Trouble account_trouble(const std::optional<StoreError>& error, const fs::path& folder) {
    constexpr auto damaged =
        "Its data may be damaged. Nothing in it was changed. If it keeps happening, keep a "
        "copy of the folder before anything else, and tell us what happened: the log in "
        "the folder (velmo.log) says more.";
    // A missing error and an error without advice both end in the same fallback.
    const auto* reason = error ? reason_of(*error) : nullptr;
    return {"velmo couldn't open your account", reason ? reason : damaged, folder};
}

void TroubleView::showFolder() const { show_in_folder(m_trouble.folder); }

void TroubleView::quit() const { QCoreApplication::quit(); }

} // namespace velmo
