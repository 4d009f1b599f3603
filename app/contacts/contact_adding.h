#pragma once
#include "app/model/app_model.h"

namespace velmo {

/// Adding contacts by links: the user's own link, and one that they were given.
class ContactAdding : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(QString ownLink READ own_link NOTIFY ownLinkChanged)
    /// The text in the field for somebody else's link.
    Q_PROPERTY(QString text MEMBER m_text NOTIFY textChanged)
    Q_PROPERTY(bool isLink READ is_link NOTIFY textChanged)
    Q_PROPERTY(bool isBlank READ is_blank NOTIFY textChanged)
    /// The result of the user's last action here, on one line.
    Q_PROPERTY(QString status MEMBER m_status NOTIFY statusChanged)

public:
    using QObject::QObject;

    QString own_link();
    bool is_link() const;
    bool is_blank() const { return m_text.trimmed().isEmpty(); }

    Q_INVOKABLE void copyOwnLink();
    /// Sends a contact request to the owner of the link, and clears the field if that worked.
    Q_INVOKABLE void add();

Q_SIGNALS:
    void ownLinkChanged();
    void textChanged();
    void statusChanged();
    /// The status now describes the result of the user's last click here.
    void answered();

private:
    void answer(const QString& status);
    void hear_of(const QString& account);

    AppModel* m_app = nullptr;
    QString m_own_link;
    QString m_text;
    QString m_status;
    QString m_asked; ///< whose answer the status waits for
};

} // namespace velmo
