#include "app/tests/readable.h"

#include "app/ui/contrast.h"
#include "app/ui/theme.h"

#include <QQuickWindow>
#include <gtest/gtest.h>

#include <algorithm>

namespace velmo {
namespace {

QColor blend(const QColor& colour, const QColor& ground) {
    const auto mix = [&](float above, float below) {
        return above * colour.alphaF() + below * (1 - colour.alphaF());
    };
    return QColor::fromRgbF(mix(colour.redF(), ground.redF()), mix(colour.greenF(), ground.greenF()),
                            mix(colour.blueF(), ground.blueF()));
}

/// What texts stand on: the faces of the window, also with something that fills a part of them.
std::vector<QColor> grounds() {
    std::vector<QColor> grounds;
    for (const auto& face :
         {theme().background(), theme().sidebar(), theme().surface(), theme().page(), theme().card()})
        for (const auto& fill : {QColor(Qt::transparent), theme().fill(), theme().fill_faint()})
            grounds.push_back(blend(fill, face));
    return grounds;
}

/// The ground of this part of a picture; nothing if it is covered by something, or coloured itself.
std::optional<QColor> ground_of(const QImage& part) {
    for (const QColor& ground : grounds()) {
        int pixels = 0;
        for (int y = 0; y < part.height(); ++y)
            for (int x = 0; x < part.width(); ++x) {
                const QRgb pixel = part.pixel(x, y);
                pixels += std::abs(qRed(pixel) - ground.red()) < 2 &&
                          std::abs(qGreen(pixel) - ground.green()) < 2 &&
                          std::abs(qBlue(pixel) - ground.blue()) < 2;
            }
        if (pixels > part.width() * part.height() / 2)
            return ground;
    }
    return std::nullopt;
}

/// Whether a menu or dialog lies above a text.
bool is_covered(const QQuickItem& item, const QPointF& middle) {
    for (const QQuickItem* layer : item.window()->contentItem()->childItems())
        if (layer->inherits("QQuickOverlay"))
            for (const QQuickItem* popup : layer->childItems())
                if (popup->isVisible() && !popup->isAncestorOf(&item) &&
                    popup->contains(popup->mapFromScene(middle)))
                    return true;
    return false;
}

} // namespace

void expect_readable(const QQuickItem& item, const QImage& picture) {
    const QString text = item.property("text").toString();
    if (!item.inherits("QQuickText") || !item.isEnabled() ||
        std::ranges::none_of(text, [](QChar character) { return character.isLetter(); }))
        return;
    for (const QQuickItem* around = &item; around; around = around->parentItem()) {
        if (around->opacity() < 1)
            return; // it can't be used now, or is only just appearing
        if (around->inherits("QQuickAbstractButton") && around->property("text") == text)
            return; // the name of a button has the colour of what it does
    }
    const double scale = picture.devicePixelRatio();
    const QRectF place = item.mapRectToScene({0, 0, item.width(), item.height()});
    if (is_covered(item, place.center()))
        return;
    const QRect part = QRectF(place.topLeft() * scale, place.size() * scale).toAlignedRect() & picture.rect();
    const auto ground = part.isEmpty() ? std::nullopt : ground_of(picture.copy(part));
    if (ground)
        EXPECT_GE(contrast(blend(item.property("color").value<QColor>(), *ground), *ground), 4.5)
            << "hard to read on " << qUtf8Printable(ground->name()) << ": " << qUtf8Printable(text);
}

} // namespace velmo
