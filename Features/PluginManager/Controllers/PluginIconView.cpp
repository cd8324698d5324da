#include "Features/PluginManager/Controllers/PluginIconView.h"

#include "Core/Data/IconImage.h"
#include "Core/PluginHost/PluginStoreService.h"
#include "Platform/Images/Pictures.h"

#include <QPainter>
#include <QPainterPath>

PluginIconView::PluginIconView(int size, int cornerRadius)
    : m_size(size)
    , m_cornerRadius(cornerRadius)
{
    setMinimumSize(size, size);
}

void PluginIconView::setIcon(
    const std::optional<QString>& localPath, const std::optional<QString>& remoteURL)
{
    m_localPath = localPath;
    m_remoteURL = remoteURL;
    m_pendingRemoteURL.clear();
    m_isFound = false;
    update();
}

void PluginIconView::findPicture()
{
    m_isFound = true;
    m_picture = {};
    if (m_localPath)
        setPicture(readIconImage(*m_localPath, qRound(m_size * devicePixelRatioF())));
    if (!m_picture.isNull() || !m_remoteURL)
        return;
    // The answer may come during the call.
    m_pendingRemoteURL = *m_remoteURL;
    PluginStoreService::shared().loadIcon(
        *m_remoteURL, [self = QPointer(this), url = *m_remoteURL](const auto& icon) {
            if (self && icon && self->m_pendingRemoteURL == url) {
                self->m_pendingRemoteURL.clear();
                self->setPicture(*icon);
                self->update();
            }
        });
}

void PluginIconView::setPicture(const QImage& picture)
{
    if (picture.isNull())
        return;
    const auto ratio = devicePixelRatioF();
    const auto side = qRound(m_size * ratio);
    m_picture = picture.scaled(side, side, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    m_picture.setDevicePixelRatio(ratio);
}

void PluginIconView::paintEvent(QPaintEvent*)
{
    const bool isForOtherScale
        = !m_picture.isNull() && m_picture.devicePixelRatio() != devicePixelRatioF();
    if (!m_isFound || isForOtherScale)
        findPicture();
    QPainter painter(this);
    QRect place(0, 0, m_size, m_size);
    place.moveCenter(rect().center());
    if (m_picture.isNull()) {
        // Each icon read anew would draw its SVG again and leave one more picture in Qt's cache.
        static const auto* standard = new QIcon(Pictures::icon("AppIcon"));
        standard->paint(&painter, place);
        return;
    }
    QPainterPath outline;
    outline.addRoundedRect(place, m_cornerRadius, m_cornerRadius);
    painter.setRenderHint(QPainter::Antialiasing);
    if (m_cornerRadius > 0)
        painter.setClipPath(outline);
    QRectF picture(QPointF(), m_picture.deviceIndependentSize());
    picture.moveCenter(QRectF(place).center());
    painter.drawImage(picture.topLeft(), m_picture);
}
