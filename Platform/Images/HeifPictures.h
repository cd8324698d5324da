#pragma once

#include <QImageIOPlugin>

/// Lets Qt read HEIC, in which phones store their photos, and AVIF.
class HeifPictures : public QImageIOPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID QImageIOHandlerFactoryInterface_iid FILE "HeifPictures.json")

public:
    Capabilities capabilities(QIODevice* device, const QByteArray& format) const override;
    QImageIOHandler* create(QIODevice* device, const QByteArray& format) const override;

    /// The camera's details in such a file, in the form of a TIFF; empty without any.
    static QByteArray cameraDetails(QIODevice& file);
};
