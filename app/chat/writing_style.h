#pragma once
#include <QQuickTextDocument>
#include <QSyntaxHighlighter>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Sets a text while somebody writes it, as it will be read.
class WritingStyle : public QSyntaxHighlighter {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickTextDocument* text MEMBER m_text NOTIFY changed REQUIRED)
    Q_PROPERTY(int lineHeight MEMBER m_line_height NOTIFY changed REQUIRED)

public:
    WritingStyle();

Q_SIGNALS:
    void changed();

protected:
    void highlightBlock(const QString& paragraph) override;

private:
    void follow();
    void set_paragraphs();

    QQuickTextDocument* m_text = nullptr;
    int m_line_height = 0;
};

} // namespace velmo
