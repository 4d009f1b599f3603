#pragma once
#include "app/groups/group.h"
#include "messenger/messages.h"

#include <QMap>
#include <QVariant>

#include <optional>
#include <vector>

namespace velmo {

/// Somebody whom the user may want to mention: a member, or everyone.
struct MentionRow {
    Q_GADGET
    /// Empty for "everyone".
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString name MEMBER name)
    /// Their own name, if the user has given them another one.
    Q_PROPERTY(QString givenName MEMBER given_name)

public:
    QString account;
    QString name;
    QString given_name;
    QString written; ///< the text after the "@"
    bool operator==(const MentionRow&) const = default;
};

/// The people mentioned in a text that the user writes in a group. Only people who were picked from the
/// suggestions count, and only while their name is in the text: a typed name alone could be anybody's.
/// "@everyone" can be typed.
class Mentions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the composer has them")
    /// Rows of MentionRow with the best match first; empty unless the text ends with an "@" and the beginning
    /// of a name.
    Q_PROPERTY(QVariantList suggestions READ suggestions NOTIFY changed)
    /// The position of the suggestion that Enter picks.
    Q_PROPERTY(int current READ current NOTIFY changed)

public:
    explicit Mentions(const Group& group);

    QVariantList suggestions() const;
    int current() const { return m_current; }

    /// Another chat was opened.
    void open();
    /// The user has written something, or is composing it with an input method.
    Q_INVOKABLE void follow(const QString& text);
    /// Moves the selection down by this many suggestions. Returns false if there are none.
    Q_INVOKABLE bool step(int down);
    /// Hides the suggestions until another name is started. Returns false if there are none.
    bool dismiss();
    /// The text with the name of a suggestion instead of its typed beginning; nothing if there are no
    /// suggestions.
    std::optional<QString> pick(std::optional<int> place = {});

    using Picks = QMap<QString, QString>; ///< the inserted names by account
    /// Adds the mentioned people to a draft. The picks are reset, and returned in case sending fails.
    Picks move_to(Draft& draft);
    /// Switches to another text and returns the picks of this one.
    Picks put_aside() { return std::exchange(m_picks, {}); }
    void restore(const Picks& picks) { m_picks.insert(picks); }
    /// Restores the mentions of a message that was already sent.
    void restore(const MessageEntry& message);

Q_SIGNALS:
    void changed();

private:
    bool is_settled(const QString& typed) const;
    void find();

    const Group* m_group;
    QString m_text;
    std::vector<MentionRow> m_rows;
    int m_current = 0;
    std::optional<QString> m_dismissed;
    Picks m_picks;
};

/// The names to highlight in a message because it mentions these people.
QStringList mentioned_names(const Group& group, const MessageEntry& message);

} // namespace velmo
