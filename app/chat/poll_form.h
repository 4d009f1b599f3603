#pragma once
#include "app/model/errand.h"
#include "app/model/row_list.h"
#include "messenger/polls.h"

namespace velmo {

class ChatView;

/// A field for one of the options.
struct PollFormRow {
    Q_GADGET
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString placeholder MEMBER placeholder)
    Q_PROPERTY(bool canRemove MEMBER can_remove)

public:
    int number = 0; ///< identifies the field as long as it exists
    QString text;
    QString placeholder;
    bool can_remove = false;

    int key() const { return number; }
    bool operator==(const PollFormRow&) const = default;
};

/// A poll that the user is writing. There is always an empty field for another option, up to twelve.
class PollForm : public Errand {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has it while it is open")
    Q_PROPERTY(QString question MEMBER m_question NOTIFY edited)
    /// Rows of PollFormRow.
    Q_PROPERTY(QAbstractItemModel* options READ options CONSTANT)
    /// Whether several options can be chosen.
    Q_PROPERTY(bool several MEMBER m_several NOTIFY edited)
    Q_PROPERTY(bool canSend READ can_send NOTIFY edited)
    /// What is missing, or how many options there can be.
    Q_PROPERTY(QString advice READ advice NOTIFY edited)

public:
    explicit PollForm(ChatView& view);

    QAbstractItemModel* options() { return &m_options; }
    bool can_send() const;
    QString advice() const;
    /// The poll as it would be sent now.
    PollDraft draft() const;

    Q_INVOKABLE void setOption(int place, const QString& text);
    Q_INVOKABLE void removeOption(int place);
    /// Closes the form once the poll has been sent; otherwise it stays as it is.
    Q_INVOKABLE void send();

Q_SIGNALS:
    void edited();

private:
    void show(std::vector<PollFormRow> rows);
    QString missing() const;

    ChatView* m_view;
    QString m_question;
    RowList<PollFormRow> m_options;
    int m_last_number = 0;
    bool m_several = false;
};

} // namespace velmo
