#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"

#include <QQmlParserStatus>
#include <QStringList>

namespace velmo {

/// A person in a list, or a group to which they invite the user.
struct PersonRow {
    Q_GADGET
    Q_PROPERTY(QString account MEMBER account)
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QStringList lines MEMBER lines)
    Q_PROPERTY(bool named MEMBER named)
    Q_PROPERTY(bool blocked MEMBER blocked)
    Q_PROPERTY(bool request MEMBER request)
    Q_PROPERTY(bool invitation MEMBER invitation)
    Q_PROPERTY(QString inviter MEMBER inviter)
    Q_PROPERTY(int presence MEMBER presence)
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(QString footnote MEMBER footnote)
    Q_PROPERTY(bool startsCard MEMBER starts_card)
    Q_PROPERTY(bool endsCard MEMBER ends_card)

public:
    QString account;    ///< or the id of the group
    QString name;       ///< never empty
    QStringList lines;  ///< additional information, one line each
    bool named = false; ///< the user has given them a name
    bool blocked = false;
    bool request = false; ///< they sent a request and are waiting for the answer
    bool invitation = false;
    QString inviter; ///< the account of the person who sent the invitation
    int presence = PresenceDot::None;

    // The row's position in its card: see CardRow.qml.
    QString heading;
    QString footnote;
    bool starts_card = false;
    bool ends_card = false;

    const QString& key() const { return account; }
    bool operator==(const PersonRow&) const = default;
};

/// The people on a page, always up to date.
class People : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(Who who MEMBER m_who REQUIRED)
    /// Shown above and below the contacts that can be chosen.
    Q_PROPERTY(QString heading MEMBER m_heading)
    Q_PROPERTY(QString footnote MEMBER m_footnote)
    /// Accounts that are left out.
    Q_PROPERTY(QStringList without MEMBER m_without)
    /// Whether anybody was left out for that reason.
    Q_PROPERTY(bool leavesOut MEMBER m_leaves_out NOTIFY leavesOutChanged)
    /// Rows of PersonRow.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)

public:
    enum Who {
        Everybody, ///< contacts, people to whom the user sent a request, and blocked ones
        Contacts,  ///< showing only their presence
        Waiting,   ///< people waiting for the user's answer, or the user for theirs
    };
    Q_ENUM(Who)

    QAbstractItemModel* rows() { return &m_rows; }

Q_SIGNALS:
    void leavesOutChanged();
    /// Somebody was removed from the list.
    void gone(const QString& account);

private:
    void classBegin() override {}
    void componentComplete() override;

    void read();
    void show();
    void show_presence(const QString& account);
    std::vector<PersonRow> rows_of_contacts() const;
    std::vector<PersonRow> rows_of_requests() const;

    AppModel* m_app = nullptr;
    Who m_who = Everybody;
    QString m_heading;
    QString m_footnote;
    QStringList m_without;
    bool m_leaves_out = false;
    std::vector<Person> m_people;
    RowList<PersonRow> m_rows;
};

} // namespace velmo
