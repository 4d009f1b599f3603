#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"
#include "messenger/messages.h"

#include <optional>

namespace velmo {

/// A destination of the quick switcher: a chat, a contact or a message.
struct SwitcherRow {
    Q_GADGET
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString detail MEMBER detail)
    Q_PROPERTY(QString time MEMBER time)
    Q_PROPERTY(QString identity MEMBER identity)
    Q_PROPERTY(QString message MEMBER message)
    Q_PROPERTY(int presence MEMBER presence)
    Q_PROPERTY(int unread MEMBER unread)
    Q_PROPERTY(bool secret MEMBER secret)

public:
    QString heading; ///< shown above the row, if there is one
    QString title;
    QString detail;   ///< the second line
    QString time;     ///< for a message
    QString identity; ///< determines the avatar's colours
    QString chat;     ///< empty for a contact without a chat
    QString account;  ///< the other person, except in groups
    QString message;  ///< the message to show in the chat
    int presence = PresenceDot::None;
    int unread = 0;
    bool secret = false;

    QString key() const { return message.isEmpty() ? chat + '/' + account : message; }
    bool operator==(const SwitcherRow&) const = default;
};

/// Finds chats and people by name, and messages by text. Uses the chats and contacts as they were when it
/// opened.
class QuickSwitcher : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home opens it")
    Q_PROPERTY(QString query READ query WRITE set_query NOTIFY queryChanged)
    /// Rows of SwitcherRow.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)
    /// The row that Enter opens.
    Q_PROPERTY(int selected READ selected NOTIFY selectedChanged)
    /// Shown instead of the rows if there are none; empty while messages are being searched.
    Q_PROPERTY(QString emptyText READ empty_text NOTIFY rowsChanged)

public:
    explicit QuickSwitcher(AppModel& app, QObject* parent = nullptr);

    const QString& query() const { return m_query; }
    void set_query(const QString& typed);
    QAbstractItemModel* rows() { return &m_rows; }
    int selected() const { return m_selected; }
    QString empty_text() const;

    /// Moves the selection, wrapping around at the ends.
    Q_INVOKABLE void move(int step);
    Q_INVOKABLE void chooseSelected() { choose(m_selected); }
    Q_INVOKABLE void choose(int row);

Q_SIGNALS:
    void queryChanged();
    void rowsChanged();
    void selectedChanged();
    void chosen(const velmo::SwitcherRow& row);

private:
    struct Candidate {
        SwitcherRow row{};
        std::string title;
        std::string other_name{}; ///< the person's own name, if it differs from the title
    };
    void add_chats(const std::vector<Person>& contacts);
    void add_contacts(const std::vector<Person>& contacts);
    void read_rows();
    std::vector<SwitcherRow> recent_chats() const;
    std::vector<SwitcherRow> matching_names() const;
    std::vector<SwitcherRow> message_rows() const;
    void search_messages();
    void select(int row);

    AppModel* m_app;
    std::vector<Candidate> m_candidates;
    QString m_query; ///< trimmed
    RowList<SwitcherRow> m_rows;
    int m_selected = 0;
    std::vector<MessageEntry> m_hits; ///< the results for m_searched
    std::optional<QString> m_searched;
    bool m_searching = false;
};

} // namespace velmo
