/*
 * Makes icons that hold a recipe instead of pixels. The engine keeps a name, a colour role and a
 * weight; painting and pixmaps alike resolve the role for the mode and ask `Symbols` for an image
 * at the wanted size and ratio. Since the role is looked up at each request, an icon needn't be
 * made again when the scheme changes.
 */
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>

namespace {

class SymbolIconEngine : public QIconEngine {
public:
    SymbolIconEngine(QString name, SystemColor color, Symbols::Weight weight)
        : m_name(std::move(name))
        , m_color(color)
        , m_weight(weight)
    {
    }

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override
    {
        // The symbol keeps to a centred square: a place of 40 by 20 gives one of 20.
        const auto size = std::min(rect.width(), rect.height());
        const auto ratio = painter->device()->devicePixelRatio();
        QRect square(0, 0, size, size);
        square.moveCenter(rect.center());
        painter->drawImage(square, Symbols::image(m_name, size, color(mode), m_weight, ratio));
    }

    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override
    {
        return scaledPixmap(size, mode, state, 1);
    }

    QPixmap scaledPixmap(const QSize& size, QIcon::Mode mode, QIcon::State, qreal scale) override
    {
        // The size is given in pixels of the screen.
        const auto side = std::min(size.width(), size.height()) / scale;
        // 36 pixels at scale 2 ask for a side of 18 with ratio 2.
        return QPixmap::fromImage(
            Symbols::image(m_name, qRound(side), color(mode), m_weight, scale));
    }

    QIconEngine* clone() const override { return new SymbolIconEngine(*this); }

private:
    QColor color(QIcon::Mode mode) const
    {
        if (mode == QIcon::Selected)
            return Qt::white;
        return mode == QIcon::Disabled
            ? QGuiApplication::palette().color(QPalette::Disabled, QPalette::ButtonText)
            : m_color.color();
    }

    QString m_name;
    SystemColor m_color;
    Symbols::Weight m_weight;
};

}

QIcon symbolIcon(const QString& name, SystemColor color, Symbols::Weight weight)
{
    // The icon takes over the engine and deletes it.
    return Symbols::exists(name) ? QIcon(new SymbolIconEngine(name, color, weight)) : QIcon();
}
