#pragma once
#include <QColor>
#include <QFont>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class QJSEngine;
class QQmlEngine;

namespace velmo {

/// The colours of everything in the window.
struct Palette {
    QColor background;     ///< the window, the chat
    QColor sidebar;        ///< the list of chats
    QColor surface;        ///< headers and bars
    QColor text;           ///< the main text
    QColor text_secondary; ///< labels, hints, icons
    QColor text_faint;     ///< marks, and large symbols in empty places; too faint for texts
    QColor border;
    QColor accent;
    QColor fill;       ///< hovered items, and boxes that hold something
    QColor fill_faint; ///< the same, but barely visible
    QColor page;       ///< pages with cards
    QColor card;
    QColor green;    ///< online
    QColor yellow;   ///< idle
    QColor red;      ///< busy, failed, deleting
    QColor red_text; ///< the same for texts that explain something, which must be readable
    QColor orange;   ///< warnings

    static const Palette& light();
    static const Palette& dark();
};

/// The look of the window, shared by the whole program: `Theme` in QML, theme() in C++. Use it on the
/// window's thread, or on the render thread while the window's thread waits.
class Theme : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool dark READ is_dark WRITE set_dark NOTIFY changed)
    Q_PROPERTY(QColor background READ background NOTIFY changed)
    Q_PROPERTY(QColor sidebar READ sidebar NOTIFY changed)
    Q_PROPERTY(QColor surface READ surface NOTIFY changed)
    Q_PROPERTY(QColor text READ text NOTIFY changed)
    Q_PROPERTY(QColor textSecondary READ text_secondary NOTIFY changed)
    Q_PROPERTY(QColor textFaint READ text_faint NOTIFY changed)
    Q_PROPERTY(QColor border READ border NOTIFY changed)
    Q_PROPERTY(QColor accent READ accent NOTIFY changed)
    Q_PROPERTY(QColor fill READ fill NOTIFY changed)
    Q_PROPERTY(QColor fillFaint READ fill_faint NOTIFY changed)
    Q_PROPERTY(QColor page READ page NOTIFY changed)
    Q_PROPERTY(QColor card READ card NOTIFY changed)
    Q_PROPERTY(QColor green READ green NOTIFY changed)
    Q_PROPERTY(QColor yellow READ yellow NOTIFY changed)
    Q_PROPERTY(QColor red READ red NOTIFY changed)
    Q_PROPERTY(QColor redText READ red_text NOTIFY changed)
    Q_PROPERTY(QColor orange READ orange NOTIFY changed)
    Q_PROPERTY(QString monospace READ monospace CONSTANT)

public:
    /// Text sizes in pixels: `font.pixelSize: Theme.Small`.
    enum TextSize { Tiny = 10, Small = 11, Compact = 12, Body = 13, Subtitle = 15, Title = 17, Heading = 20 };
    Q_ENUM(TextSize)
    /// Dimensions that all pages share, in pixels.
    enum Measure { HeaderHeight = 52, PagePadding = 20, ColumnWidth = 560, SectionGap = 22, CardRadius = 10 };
    Q_ENUM(Measure)

    /// Gives QML its singleton, which is the same object as theme().
    static Theme* create(QQmlEngine* engine, QJSEngine* script);

    bool is_dark() const { return m_colours == &Palette::dark(); }
    void set_dark(bool dark);
    const Palette& colours() const { return *m_colours; }

    QColor background() const { return m_colours->background; }
    QColor sidebar() const { return m_colours->sidebar; }
    QColor surface() const { return m_colours->surface; }
    QColor text() const { return m_colours->text; }
    QColor text_secondary() const { return m_colours->text_secondary; }
    QColor text_faint() const { return m_colours->text_faint; }
    QColor border() const { return m_colours->border; }
    QColor accent() const { return m_colours->accent; }
    QColor fill() const { return m_colours->fill; }
    QColor fill_faint() const { return m_colours->fill_faint; }
    QColor page() const { return m_colours->page; }
    QColor card() const { return m_colours->card; }
    QColor green() const { return m_colours->green; }
    QColor yellow() const { return m_colours->yellow; }
    QColor red() const { return m_colours->red; }
    QColor red_text() const { return m_colours->red_text; }
    QColor orange() const { return m_colours->orange; }
    /// The font family for ids, links and paths.
    QString monospace() const;
    /// The font of all text, for items that don't use it by default. Setting only a family would lose the
    /// emoji.
    Q_INVOKABLE QFont font(int pixels) const;

Q_SIGNALS:
    void changed();

private:
    // Private, so that QML can't create a Theme of its own.
    Theme() = default;
    friend Theme& theme();

    const Palette* m_colours = &Palette::light();
};

Theme& theme();

} // namespace velmo
