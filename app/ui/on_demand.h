#pragma once
#include <QObject>
#include <QQmlComponent>
#include <QVariantMap>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Holds a menu or dialog that is created when it is first needed, so that the window opens without it:
///
///     OnDemand { id: more; Menu { ... } }
///     IconButton { onClicked: more.content.popup(this, 0, height) }
///
/// Content with a file of its own is best named, so that the start doesn't even read the file:
///
///     OnDemand { id: more; file: "MoreMenu"; properties: ({ home: view.home }) }
class OnDemand : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_CLASSINFO("DefaultProperty", "component")
    Q_PROPERTY(QQmlComponent* component MEMBER m_component)
    Q_PROPERTY(QString file MEMBER m_file)
    /// The initial properties of the content from a file.
    Q_PROPERTY(QVariantMap properties MEMBER m_properties)
    /// Reading this creates the content.
    Q_PROPERTY(QObject* content READ content)
    /// The content, or null if it hasn't been needed yet.
    Q_PROPERTY(QObject* made READ made NOTIFY madeChanged)

public:
    using QObject::QObject;

    QObject* content();
    QObject* made() const { return m_made; }

Q_SIGNALS:
    void madeChanged();

private:
    QQmlComponent* m_component = nullptr;
    QString m_file;
    QVariantMap m_properties;
    QObject* m_made = nullptr;
};

} // namespace velmo
