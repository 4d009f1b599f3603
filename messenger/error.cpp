#include "messenger/error.h"

#include "store/store_error.h"

namespace velmo {
namespace {

std::string_view text_of(TelegramError error) {
    switch (error) {
    case TelegramError::NotFound:
        return "no such set";
    case TelegramError::Unavailable:
        return "Telegram can't be reached";
    case TelegramError::TooMany:
        return "too many sets this hour";
    case TelegramError::Failed:
        return "it didn't come";
    }
    return {};
}

} // namespace

MessengerError::MessengerError(const sqlite::Error& error) : m_kind(Store), m_detail(error.message) {}

MessengerError::MessengerError(const StoreError& error)
    : m_kind(error.is<StoreError::Locked>() ? Locked : Store),
      m_detail(m_kind == Locked ? std::string() : error.text()) {}

std::string MessengerError::message() const {
    switch (m_kind) {
    case BadLink:
        return "not a contact link";
    case OwnLink:
        return "that's your own link";
    case UnknownConversation:
        return "no such conversation";
    case UnknownMessage:
        return "no such message";
    case NotAContact:
        return "not a contact";
    case Blocked:
        return "blocked";
    case NotAMember:
        return "not a member of that group";
    case NotEditable:
        return "not a message of ours that can be edited";
    case Empty:
        return "nothing to send";
    case NotAllowed:
        return "not allowed";
    case TooMany:
        return "too many people";
    case NotAPoll:
        return "not a poll";
    case NotAPhoto:
        return "not a photo";
    case NotHere:
        return "the file isn't here";
    case Stopped:
        return "the messenger has stopped";
    case InCall:
        return "in a call already";
    case NoCall:
        return "no such call";
    case Offline:
        return "offline";
    case Server:
        return "server: " + m_detail;
    case Failed:
        return "failed: " + m_detail;
    case Unsupported:
        return "unsupported: " + m_detail;
    case Telegram:
        return "Telegram: " + std::string(text_of(m_telegram));
    case Locked:
        return "locked with a PIN";
    case TooBig:
        return "too big for a call";
    case Store:
        return "storage: " + m_detail;
    }
    return {};
}

} // namespace velmo
