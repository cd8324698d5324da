#pragma once

#include "Platform/Base/AppError.h"

#include <concepts>
#include <optional>
#include <QImage>

/// A record that has an icon.
template <class T>
concept IconLoadable = requires(const T& record)
{
    {
        record.title
        } -> std::convertible_to<QString>;
    {
        record.iconPath
        } -> std::convertible_to<std::optional<QString>>;
    {
        record.iconType
        } -> std::convertible_to<std::optional<QString>>;
    {
        record.actionType
        } -> std::convertible_to<std::optional<QString>>;
    {
        record.pluginId
        } -> std::convertible_to<std::optional<QString>>;
};

/// Finds the icons of menu items and templates, and imports the user's own. From any thread.
class IconLoader {
    static constexpr int drawingSize = 64;

public:
    /// Why a file did not become an icon.
    class ImportError : public AppError {
    public:
        enum Reason { Unreadable, EncodeFailed, WriteFailed };

        /// The detail is the file's name, or why it could not be written.
        explicit ImportError(Reason reason, QString detail = {});
        QString text() const override;

        Reason reason;
        QString detail;
    };

    /// The record's icon, else the one of its action type, in a square of `size` points.
    template <IconLoadable Record>
    static std::optional<QImage> loadIcon(const Record& record, int size)
    {
        return load(
            { record.title, record.iconPath, record.iconType, record.actionType, record.pluginId },
            size);
    }

    /// The picture alone, no larger than `size` points; drawings are made for it.
    static std::optional<QImage> loadIconByType(const std::optional<QString>& iconType,
        const std::optional<QString>& iconPath, const std::optional<QString>& pluginId,
        const QString& title, int size = drawingSize);
    /// The picture of a file, as `loadIcon` makes it; null when there is none.
    static QImage loadFile(const QString& file, int size);
    /// Is this loaded icon a drawing in one colour, which may be exchanged?
    static bool isSymbol(const QImage& icon);
    static std::optional<QImage> fallbackIcon(const QString& actionType, int size = drawingSize);

    /// The path below the folder, whether or not a file is there. Nothing when links or ".." lead
    /// out of it.
    static std::optional<QString> fileInside(const QString& folder, const QString& path);

    static void clearCache();

    /// Keeps a copy of the picture, unless it has one already, and replaces no other picture;
    /// answers its icon path for the icon type "user".
    static QString importIcon(const QString& file);
    /// The same with the icon that the desktop shows for an application or a file, or with that of
    /// "Open With" where there is none.
    static QString importAppIcon(const QString& file);
    /// Earlier versions kept photos at their full size, which every menu and backup had to carry.
    static void shrinkImportedIcons();

private:
    struct Source {
        QString title;
        std::optional<QString> iconPath;
        std::optional<QString> iconType;
        std::optional<QString> actionType;
        std::optional<QString> pluginId;
    };
    static std::optional<QImage> load(const Source& source, int size);
};
