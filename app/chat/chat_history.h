#pragma once
#include "app/chat/chat_item.h"

#include <QAbstractListModel>
#include <QtQml/qqmlregistration.h>

#include <optional>
#include <span>
#include <vector>

namespace velmo {

class ChatView;

/// The loaded messages of the open chat: a part of its history without gaps, with the oldest first. It ends
/// with the newest message unless somebody went back to an old one. If messages can't be read, the loaded
/// part stays as it is.
class ChatHistory : public QAbstractListModel {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    /// False if there are newer messages than the loaded ones.
    Q_PROPERTY(bool complete READ is_complete NOTIFY completeChanged)
    /// False if the chat isn't empty but can't be read.
    Q_PROPERTY(bool readable MEMBER m_readable NOTIFY readableChanged)
    /// The latest message that couldn't be sent, which is the only one that says why; empty if there is none.
    Q_PROPERTY(QString latestFailure MEMBER m_latest_failure NOTIFY latestFailureChanged)

public:
    explicit ChatHistory(const ChatView& view) : m_view(&view) {}

    const std::vector<ChatItem>& items() const { return m_items; }
    /// The row of a loaded message, if it is loaded.
    std::optional<int> row_of(std::string_view message) const;
    /// Whether a message still exists, loaded or not: it may have been deleted or have expired.
    Q_INVOKABLE bool has(const QString& message) const;
    bool is_complete() const { return !m_has_newer; }
    bool has_older() const { return m_has_older; }
    /// The newest message of the chat, loaded or not.
    std::shared_ptr<const MessageEntry> newest() const;

    /// Starts over with the newest messages of the open chat.
    void open();
    /// Load another page at the top or bottom.
    void load_older();
    void load_newer();
    /// Reads the messages again that are close to the reader, who is at that row or at the end.
    void reload(std::optional<int> reader);
    /// Reads the message of a file again if it is loaded.
    void refresh_file(std::string_view file);
    /// Whether the loaded message of a file shows that the file is being sent or received.
    bool is_underway(std::string_view file) const;
    /// Loads the messages around this one. Returns false if the chat doesn't contain it.
    bool load_around(std::string_view message);

    int rowCount(const QModelIndex& parent = {}) const override;
    /// The ChatItem, as `item`.
    QVariant data(const QModelIndex& index, int role) const override;
    QHash<int, QByteArray> roleNames() const override { return {{Qt::UserRole, "item"}}; }

Q_SIGNALS:
    void completeChanged();
    void readableChanged();
    void latestFailureChanged();

private:
    using Messages = std::vector<MessageEntry>;

    /// The newest messages, or those before a position.
    Result<Messages> page(std::size_t count, const std::optional<MessageCursor>& before = {}) const;
    Result<Messages> following(const MessageCursor& after, std::size_t count) const;

    /// Replaces the rows [begin, end) with these messages. Rows that remain are updated, never recreated.
    void replace(std::size_t begin, std::size_t end, Messages messages);
    std::size_t remove(std::size_t begin, std::size_t end);
    void insert(std::size_t row, std::span<const ChatItem> items);
    void set(std::size_t row, const ChatItem& item);
    std::optional<std::size_t> row_of_file(std::string_view file) const;
    void set_has_newer(bool has_newer);
    void set_readable(bool readable);
    void find_latest_failure();

    const ChatView* m_view;
    std::vector<ChatItem> m_items;
    bool m_has_older = false;
    bool m_has_newer = false;
    bool m_readable = true;
    QString m_latest_failure;
};

} // namespace velmo
