#pragma once
#include "app/ui/text_change.h"

#include <QQuickTextDocument>
#include <QSyntaxHighlighter>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Formats a text while it is being written in the same way as when it is read.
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
    void add_change(int place, int removed, int added) { m_change.add(place, removed, added); }
    void set_paragraphs();

    QQuickTextDocument* m_text = nullptr;
    int m_line_height = 0;
    TextChange m_change;
};

} // namespace velmo
