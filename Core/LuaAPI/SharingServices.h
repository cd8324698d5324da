#pragma once

#include <memory>
#include <QList>
#include <QString>
#include <QStringList>

/// Something that a plugin wants to hand on.
struct SharedItem {
    enum class Kind { File, Folder, WebAddress, Text };

    /// A path when something lies there, an address by its beginning, else a text.
    static SharedItem of(const QString& text);

    Kind kind;
    /// The full path, the address or the text.
    QString text;
};

/// A program of the desktop that sends things on.
class SharingService {
public:
    virtual ~SharingService() = default;

    virtual QString name() const = 0;
    /// In the user's language.
    virtual QString title() const = 0;
    virtual bool accepts(const SharedItem& item) const = 0;
    bool acceptsAll(const QList<SharedItem>& items) const;
    /// False when the program can't be started; nothing waits for it.
    virtual bool start(const QList<SharedItem>& items) const = 0;
};

class SharingServices {
public:
    using Service = std::shared_ptr<const SharingService>;

    /// E-mail first, when there is a program for it, then what the file manager can send to.
    static QList<Service> all();
    static QList<Service> takers(const QList<SharedItem>& items);
    /// "email" in any case, else the name or title of a service that takes the items. Null when
    /// there is none.
    static Service find(const QString& name, const QList<SharedItem>& items);

    /// A menu of all takers at the pointer; starts the chosen one after it has closed. On the main
    /// thread.
    static void showMenu(const QList<SharedItem>& items);
};
