#pragma once
#include "messenger/messages.h"

#include <QObject>
#include <QStringList>
#include <QVariant>

#include <memory>

namespace velmo {

/// One of the options.
struct ChatPollOption {
    Q_GADGET
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(bool chosen MEMBER chosen)
    /// The user chose it, or it has won.
    Q_PROPERTY(bool standsOut MEMBER stands_out)
    /// The share of the voters, from 0 to 1.
    Q_PROPERTY(double share MEMBER share)
    Q_PROPERTY(int percent MEMBER percent)
    /// Their accounts, in the order they voted.
    Q_PROPERTY(QStringList voters MEMBER voters)

public:
    QString text;
    bool chosen = false;
    bool stands_out = false;
    double share = 0;
    int percent = 0;
    QStringList voters;
    bool operator==(const ChatPollOption&) const = default;
};

/// The poll in a message: `item.poll` in QML.
struct ChatPoll {
    Q_GADGET
    Q_PROPERTY(QString question READ question)
    Q_PROPERTY(bool closed READ closed)
    Q_PROPERTY(bool several READ several)
    /// The user has voted and can withdraw the vote.
    Q_PROPERTY(bool canRetract READ can_retract)
    /// The user created the poll and can close it.
    Q_PROPERTY(bool canEnd READ can_end)
    /// Whether the user can see how others voted.
    Q_PROPERTY(bool showsVotes READ shows_votes)
    Q_PROPERTY(int voters READ voters)
    /// Objects of ChatPollOption.
    Q_PROPERTY(QVariantList options READ options)

public:
    std::shared_ptr<const MessageEntry> message; ///< a message with a poll

    const PollView& view() const { return *message->poll; }
    QString question() const { return QString::fromStdString(view().question); }
    bool closed() const { return view().closed_at.has_value(); }
    bool several() const { return view().multi; }
    bool can_retract() const { return !closed() && view().voted(); }
    bool can_end() const { return !closed() && view().mine; }
    bool shows_votes() const { return view().shows_votes(); }
    int voters() const { return static_cast<int>(view().voters); }
    QVariantList options() const;
    /// The question and the options, one per line.
    QString as_text() const;
};

/// The user's vote after a click on an option: the option is added or replaces the others, and a second click
/// removes it.
std::vector<std::int64_t> choices_after_click(const PollView& poll, std::int64_t option);

} // namespace velmo
