#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"

#include <QQmlParserStatus>
#include <QStringList>

namespace velmo {

/// Somebody in a list of people, or a group to which they invite the user.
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
    QString account;    ///< or the group's id
    QString name;       ///< never empty
    QStringList lines;  ///< what else is to say, each on a line of its own
    bool named = false; ///< the user has given them a name
    bool blocked = false;
    bool request = false; ///< they asked, and wait for the user's answer
    bool invitation = false;
    QString inviter; ///< their account
    int presence = PresenceDot::None;

    // Where the row stands in its card: see CardRow.qml.
    QString heading;
    QString footnote;
    bool starts_card = false;
    bool ends_card = false;

    const QString& key() const { return account; }
    bool operator==(const PersonRow&) const = default;
};

/// The people of one page, always as they are now.
class People : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(Who who MEMBER m_who REQUIRED)
    /// Over and under contacts whom the user may choose.
    Q_PROPERTY(QString heading MEMBER m_heading)
    Q_PROPERTY(QString footnote MEMBER m_footnote)
    /// Accounts that aren't listed.
    Q_PROPERTY(QStringList without MEMBER m_without)
    /// There are people who aren't listed for that.
    Q_PROPERTY(bool leavesOut MEMBER m_leaves_out NOTIFY leavesOutChanged)
    /// Of PersonRow.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)

public:
    enum Who {
        Everybody, ///< contacts, whom the user has asked, and whom they have blocked
        Contacts,  ///< with nothing but their presence
        Waiting,   ///< for the user's answer, or the user for theirs
    };
    Q_ENUM(Who)

    QAbstractItemModel* rows() { return &m_rows; }

Q_SIGNALS:
    void leavesOutChanged();
    /// Somebody isn't in the list any more.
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
