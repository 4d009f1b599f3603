#pragma once
#include "app/chat/chat_item.h"

#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

#include <unordered_map>
#include <vector>

namespace velmo {

class ChatView;

/// Finds messages in the open chat: immediately in the loaded ones, and a moment later in the whole chat.
/// FindBar.qml shows it, and the messages highlight the matches.
class ChatFind : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(bool active READ is_active NOTIFY changed)
    /// The text in the find bar.
    Q_PROPERTY(QString text READ text WRITE set_text NOTIFY changed)
    /// The text being searched for; empty while the find bar is closed.
    Q_PROPERTY(QString query READ query NOTIFY changed)
    /// The message that the user has jumped to; empty if there is none.
    Q_PROPERTY(QString current READ current NOTIFY changed)
    Q_PROPERTY(int count READ count NOTIFY changed)
    /// The position of the current match among the others, as text.
    Q_PROPERTY(QString outcome READ outcome NOTIFY changed)

public:
    explicit ChatFind(ChatView& view) : m_view(&view) {}

    bool is_active() const { return m_active; }
    const QString& text() const { return m_text; }
    /// Searches for a text and jumps to the newest match.
    void set_text(const QString& text);
    QString query() const { return m_text.trimmed(); }
    QString current() const;
    int count() const { return static_cast<int>(m_hits.size()); }
    QString outcome() const;

    /// Whether the message is one of the matches. Only those are highlighted.
    Q_INVOKABLE bool finds(const velmo::ChatItem& item) const;

    Q_INVOKABLE void open();
    /// Moves this many matches back in time, or forward if negative, wrapping around at the ends.
    Q_INVOKABLE void step(int older);
    /// Repeats the search because messages were added, removed or changed. The user stays where they are.
    void refresh();
    /// Returns false if it was already closed.
    Q_INVOKABLE bool close();

Q_SIGNALS:
    void changed();
    /// The find bar should get the keyboard focus.
    void wanted();
    /// The whole chat has been searched, with the time in milliseconds and the number of matches.
    void searched(double time, int found);

private:
    struct Folded {
        std::string text;
        std::string folded;
    };

    void search_everything();
    std::vector<MessageCursor> loaded_hits();
    const std::string& folded(const MessageEntry& message);
    void set_hits(std::vector<MessageCursor> hits);
    void go_to_current();

    ChatView* m_view;
    bool m_active = false;
    QString m_text;
    std::vector<MessageCursor> m_hits; ///< the newest first
    std::size_t m_current = 0;
    bool m_stays = false; ///< the user has jumped to a match, so new ones don't lead away from it
    int m_search = 0;     ///< the number of the latest search; results of earlier ones are outdated
    std::unordered_map<std::string, Folded> m_folded; ///< by message
};

} // namespace velmo
