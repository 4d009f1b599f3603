#pragma once
#include "app/groups/group.h"
#include "messenger/messages.h"

#include <QMap>
#include <QVariant>

#include <optional>
#include <vector>

namespace velmo {

/// Somebody whom the user may mean: a member, or everyone.
struct MentionRow {
    Q_GADGET
    /// Empty for everyone.
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString name MEMBER name)
    /// The name that they gave themselves, where the user has another one for them.
    Q_PROPERTY(QString givenName MEMBER given_name)

public:
    QString account;
    QString name;
    QString given_name;
    QString written; ///< after the "@"
    bool operator==(const MentionRow&) const = default;
};

/// Whom a text mentions that the user writes in a group. Only who was picked counts, and only as long as
/// their name stands in the text: a typed name alone could be anybody's. Everyone may be typed.
class Mentions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the composer has them")
    /// Of MentionRow, the best first; empty while the text doesn't end in an "@" and the beginning of a name.
    Q_PROPERTY(QVariantList suggestions READ suggestions NOTIFY changed)
    /// The place of the one that Enter picks.
    Q_PROPERTY(int current READ current NOTIFY changed)

public:
    explicit Mentions(const Group& group);

    QVariantList suggestions() const;
    int current() const { return m_current; }

    /// Another chat is open.
    void open();
    /// The user has written something, or is composing it.
    Q_INVOKABLE void follow(const QString& text);
    /// Goes that many suggestions down. False when there are none.
    Q_INVOKABLE bool step(int down);
    /// Hides the suggestions until another name is begun. False when there are none.
    bool dismiss();
    /// The text with the name of a suggestion in the place of what was typed of it; none without suggestions.
    std::optional<QString> pick(std::optional<int> place = {});

    using Picks = QMap<QString, QString>; ///< the written names by account
    /// Adds to a draft whom its text mentions. The picks end with it, and are given back for another try.
    Picks move_to(Draft& draft);
    /// Goes on with another text, and gives what belongs to this one.
    Picks put_aside() { return std::exchange(m_picks, {}); }
    void restore(const Picks& picks) { m_picks.insert(picks); }
    /// Takes up whom a text mentions that was sent before.
    void restore(const MessageEntry& message);

Q_SIGNALS:
    void changed();

private:
    void find();

    const Group* m_group;
    QString m_text;
    std::vector<MentionRow> m_rows;
    int m_current = 0;
    std::optional<QString> m_dismissed;
    Picks m_picks;
};

/// The names by which a message may mention people, for those to stand out in it.
QStringList mentioned_names(const Group& group, const MessageEntry& message);

} // namespace velmo
