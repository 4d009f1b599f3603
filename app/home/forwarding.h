#pragma once
#include "app/home/home.h"
#include "app/model/row_list.h"

#include <QImage>
#include <QQmlParserStatus>
#include <QStringList>
#include <QVariantList>

namespace velmo {

/// A message to be forwarded, on two lines.
struct ForwardedMessage {
    Q_GADGET
    Q_PROPERTY(QString author MEMBER author)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString icon MEMBER icon)
    /// Null if there is none.
    Q_PROPERTY(QImage picture MEMBER picture)

public:
    QString author;
    QString text;
    QString icon;
    QImage picture;
};

/// A chat to which messages can be forwarded.
struct ForwardTarget {
    Q_GADGET
    Q_PROPERTY(QString chat MEMBER chat)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString identity MEMBER identity)
    Q_PROPERTY(bool group MEMBER group)
    Q_PROPERTY(bool chosen MEMBER chosen)
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(QString footnote MEMBER footnote)
    Q_PROPERTY(bool startsCard MEMBER starts_card)
    Q_PROPERTY(bool endsCard MEMBER ends_card)

public:
    QString chat;
    QString title;
    QString identity; ///< determines the avatar's colours
    bool group = false;
    bool chosen = false;

    // The row's position in its card: see CardRow.qml.
    QString heading{};
    QString footnote{};
    bool starts_card = false;
    bool ends_card = false;

    const QString& key() const { return chat; }
    bool operator==(const ForwardTarget&) const = default;
};

/// Forwards messages to other chats. ForwardPage.qml asks which ones.
class Forwarding : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)
    /// The ids of the messages.
    Q_PROPERTY(QStringList messages MEMBER m_messages REQUIRED)
    /// The first of them, as ForwardedMessage.
    Q_PROPERTY(QVariantList previews MEMBER m_previews NOTIFY previewsChanged)
    Q_PROPERTY(int others MEMBER m_others NOTIFY previewsChanged)
    /// Rows of ForwardTarget that match the search.
    Q_PROPERTY(QAbstractItemModel* targets READ targets CONSTANT)
    Q_PROPERTY(QString query MEMBER m_query WRITE set_query NOTIFY changed)
    Q_PROPERTY(int targetCount READ target_count NOTIFY changed)
    Q_PROPERTY(int chosenCount READ chosen_count NOTIFY changed)
    /// The user's comment on them.
    Q_PROPERTY(QString comment MEMBER m_comment)
    /// The label of the send button.
    Q_PROPERTY(QString sendText READ send_text NOTIFY changed)

public:
    QAbstractItemModel* targets() { return &m_rows; }
    /// Includes chats that don't match the search.
    const std::vector<ForwardTarget>& all_targets() const { return m_targets; }
    bool is_chosen(const QString& chat) const { return m_chosen.contains(chat); }
    void set_query(const QString& query);
    int target_count() const { return static_cast<int>(m_targets.size()); }
    int chosen_count() const { return static_cast<int>(m_chosen.size()); }
    QString send_text() const;

    Q_INVOKABLE void toggle(const QString& chat);
    /// Does nothing unless a chat is chosen.
    Q_INVOKABLE void send();

Q_SIGNALS:
    void previewsChanged();
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;

    void read_previews();
    void read_targets();
    void show();
    /// The titles of the chosen chats, in the order they were chosen.
    QStringList titles() const;

    Home* m_home = nullptr;
    QStringList m_messages;
    QVariantList m_previews;
    int m_others = 0;
    QString m_query;
    QString m_comment;
    std::vector<ForwardTarget> m_targets; ///< the one with the latest message first
    QStringList m_chosen;
    RowList<ForwardTarget> m_rows;
};

} // namespace velmo
