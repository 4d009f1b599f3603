#pragma once
#include "app/chat/chat_item.h"

#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

#include <unordered_map>
#include <vector>

namespace velmo {

class ChatView;

/// Finds messages in the open chat: at once in what is loaded, and a moment later in all of it. FindBar.qml
/// draws it, and the rows mark what it found.
class ChatFind : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(bool active READ is_active NOTIFY changed)
    /// As it stands in the find bar.
    Q_PROPERTY(QString text READ text WRITE set_text NOTIFY changed)
    /// What is searched for; empty while the find bar is closed.
    Q_PROPERTY(QString query READ query NOTIFY changed)
    /// The hit that the user has gone to; empty without one.
    Q_PROPERTY(QString current READ current NOTIFY changed)
    Q_PROPERTY(int count READ count NOTIFY changed)
    /// The place of the current hit among the others, in words.
    Q_PROPERTY(QString outcome READ outcome NOTIFY changed)

public:
    explicit ChatFind(ChatView& view) : m_view(&view) {}

    bool is_active() const { return m_active; }
    const QString& text() const { return m_text; }
    /// Searches for it, and goes to the newest hit.
    void set_text(const QString& text);
    QString query() const { return m_text.trimmed(); }
    QString current() const;
    int count() const { return static_cast<int>(m_hits.size()); }
    QString outcome() const;

    /// Whether the message is one of the hits: what they have in common is marked in those only.
    Q_INVOKABLE bool finds(const velmo::ChatItem& item) const;

    Q_INVOKABLE void open();
    /// Goes that many hits back in time, or forward; beyond the last one it begins again at the other end.
    Q_INVOKABLE void step(int older);
    /// Searches once more, since messages came, went or changed. The user stays where they are.
    void refresh();
    /// False when it is closed already.
    Q_INVOKABLE bool close();

Q_SIGNALS:
    void changed();
    /// The caret belongs into the find bar.
    void wanted();
    /// All of the chat was searched, which took so many milliseconds and found so many messages.
    void searched(double time, int found);

private:
    struct Folded {
        std::string text;
        std::string folded;
    };

    void search_everything();
    std::vector<MessageCursor> loaded_hits();
    const std::string& folded(const MessageEntry& message);
    void take(std::vector<MessageCursor> hits);
    void go_to_current();

    ChatView* m_view;
    bool m_active = false;
    QString m_text;
    std::vector<MessageCursor> m_hits; ///< the newest first
    std::size_t m_current = 0;
    bool m_stays = false; ///< the user has gone to a hit, and new ones don't lead away from it
    int m_search = 0;     ///< the latest: what earlier ones find is out of date
    std::unordered_map<std::string, Folded> m_folded; ///< by message
};

} // namespace velmo
