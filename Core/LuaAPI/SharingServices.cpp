/*
 * Shared texts are sorted into files, folders, web addresses and other texts, then offered to the
 * services that can take them: e-mail through xdg-email, and the entries in Thunar's "sendto"
 * folders. A service fits when it accepts every item of the list, and it then gets the whole list
 * in one start. The list of services is built anew for each menu and each search, so it follows
 * what is installed at that moment. Services are shared pointers, so one that was found outlives
 * the list it came from.
 */
#include "Core/LuaAPI/SharingServices.h"

#include "Core/UI/MenuView.h"
#include "Platform/Base/Files/AbsolutePath.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/StandardFolders.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ChildProcess.h"
#include "Platform/Base/Processes/ProcessEnvironment.h"
#include "Platform/Base/Session/DesktopEntries.h"
#include "Platform/Desktop/Programs/Workspace.h"
#include "Platform/Desktop/Windows/PointerPlace.h"

#include <algorithm>
#include <QDir>
#include <QMimeDatabase>
#include <QStandardPaths>
#include <QUrl>

namespace {

using Kind = SharedItem::Kind;

// For these two kinds SharedItem::of puts an absolute path into `text`; for the others `text` is
// the content itself.
bool isOnDisk(const SharedItem& item)
{
    return item.kind == Kind::File || item.kind == Kind::Folder;
}

class EmailService : public SharingService {
public:
    QString name() const override { return "email"; }
    QString title() const override { return localized("电子邮件"); }
    // One folder among the items is enough to rule e-mail out, since acceptsAll asks for each of
    // them.
    bool accepts(const SharedItem& item) const override { return item.kind != Kind::Folder; }

    bool start(const QList<SharedItem>& items) const override
    {
        QStringList arguments { "--utf8" };
        QStringList lines;
        QByteArray attachments;
        for (const auto& item : items) {
            // Texts and web addresses become lines of the message, in the order of the items,
            // while files go beside it as attachments.
            if (!isOnDisk(item)) {
                lines.append(item.text);
            } else if (item.text.contains(',')) {
                // Thunderbird takes what follows a comma for another file, except in an address.
                const auto address = FileAddress::ofPath(item.text).replace(',', "%2C");
                // Encoded a second time as a part of the mailto address: the comma in "a,b.txt" is
                // "%2C" by now and becomes "%252C", so one decoding gives "%2C" again rather than
                // a bare comma.
                attachments += "&attach=" + address.toPercentEncoding();
            } else {
                arguments << "--attach" << item.text;
            }
        }
        // The attachments are added after the text is encoded. An "&" in the text becomes "%26"
        // and stays text, while the one before "attach" still separates fields.
        arguments.append("mailto:?body="
            + QString::fromLatin1(QUrl::toPercentEncoding(lines.join('\n')) + attachments));
        // A copy, so the changed desktop name reaches the child alone and not this program.
        auto environment = ProcessEnvironment::all();
        // For other desktops the tool gives Thunderbird an address, which can't carry files.
        environment["XDG_CURRENT_DESKTOP"] = "GNOME";
        try {
            ChildProcess::start({ .program = QStandardPaths::findExecutable("xdg-email"),
                                    .arguments = arguments,
                                    .environment = environment,
                                    .capturesOutput = false,
                                    .leads = ChildProcess::Options::Leads::Session,
                                    .endsWith = ChildProcess::Options::EndsWith::Process },
                [](const ChildProcess::Result&) {});
            // This tells that the tool was started, not that a message was sent: its result goes
            // to the empty callback above.
            return true;
        } catch (const std::exception& error) {
            // A long text is too much for a command line.
            Log::error("[Share] Can't start xdg-email: ", errorText(error));
            return false;
        }
    }
};

/// An entry of the file manager's menu "Send To".
class SendToService : public SharingService {
public:
    explicit SendToService(DesktopEntry entry)
        : m_entry(std::move(entry))
    {
    }

    QString name() const override { return m_entry.shortId(); }
    QString title() const override { return m_entry.localizedName; }

    bool accepts(const SharedItem& item) const override
    {
        if (!isOnDisk(item))
            return false;
        // An entry that lists no types takes every file and folder.
        if (m_entry.mimeTypes.isEmpty())
            return true;
        const auto type = QMimeDatabase().mimeTypeForFile(item.text);
        // Parent types count as well: an entry for "text/plain" also takes a C source file, whose
        // type inherits from it.
        return std::ranges::any_of(
            m_entry.mimeTypes, [&](const QString& taken) { return type.inherits(taken); });
    }

    bool start(const QList<SharedItem>& items) const override
    {
        // Each text is a path here as long as the caller has asked acceptsAll before, because
        // accepts() turns down whatever isn't on disk.
        QStringList paths;
        for (const auto& item : items)
            paths.append(item.text);
        return Workspace::shared().openWith(paths, m_entry.path);
    }

private:
    DesktopEntry m_entry;
};

/// By id; the first folder that has an id decides.
QList<DesktopEntry> sendToEntries()
{
    // Our own e-mail once more.
    QStringList seen { "thunar-sendto-email.desktop" };
    QList<DesktopEntry> entries;
    for (const auto& dataFolder : dataFolders()) {
        const QDir folder(dataFolder + "/Thunar/sendto");
        for (const auto& id : folder.entryList({ "*.desktop" }, QDir::Files, QDir::Name)) {
            if (seen.contains(id))
                continue;
            // Noted before the entry is read, so a file that can't be read still hides those with
            // the same id in later folders.
            seen.append(id);
            if (const auto entry = DesktopEntries::read(folder.filePath(id)))
                entries.append(*entry);
        }
    }
    return entries;
}

}

SharedItem SharedItem::of(const QString& text)
{
    // What exists on disk comes first, whatever the text looks like. The path is made absolute
    // because other programs get it, and they may run in another folder.
    if (!text.isEmpty() && Files::exists(text))
        return { Files::isFolder(text) ? Kind::Folder : Kind::File, absolutePath(text) };
    const bool isAddress = text.startsWith("http://") || text.startsWith("https://");
    return { isAddress ? Kind::WebAddress : Kind::Text, text };
}

bool SharingService::acceptsAll(const QList<SharedItem>& items) const
{
    return std::ranges::all_of(items, [this](const SharedItem& item) { return accepts(item); });
}

QList<SharingServices::Service> SharingServices::all()
{
    QList<Service> services;
    // xdg-email hands the message to the user's mail program, so without one there is nothing to
    // offer.
    if (Workspace::shared().hasApplicationFor("mailto"))
        services.append(std::make_shared<EmailService>());
    for (const auto& entry : sendToEntries())
        services.append(std::make_shared<SendToService>(entry));
    return services;
}

QList<SharingServices::Service> SharingServices::takers(const QList<SharedItem>& items)
{
    // all_of is true for an empty list, so without this line every service would seem to fit.
    if (items.isEmpty())
        return {};
    auto services = all();
    services.removeIf([&](const Service& service) { return !service->acceptsAll(items); });
    return services;
}

SharingServices::Service SharingServices::find(const QString& name, const QList<SharedItem>& items)
{
    // E-mail is found in upper or lower case and without asking whether it takes the items, unlike
    // the services below, whose names must match exactly.
    if (name.toLower() == "email" && Workspace::shared().hasApplicationFor("mailto"))
        return std::make_shared<EmailService>();
    // A title will do as well as a name. When two services share one, the earlier in the list
    // wins.
    for (const auto& service : takers(items)) {
        if (service->name() == name || service->title() == name)
            return service;
    }
    return nullptr;
}

void SharingServices::showMenu(const QList<SharedItem>& items)
{
    const auto services = takers(items);
    Menu menu;
    // The tag is the index in `services`, which has to keep its order until the choice is looked
    // up below.
    for (qsizetype index = 0; index < services.size(); ++index)
        menu.entries.append({ .title = services[index]->title(), .tag = index });
    if (services.isEmpty())
        menu.entries.append({ .title = localized("没有应用可以接收这些内容"), .enabled = false });
    const auto chosen = MenuView::shared().popUp(menu, pointerPlace());
    // The check for `enabled` matters when nothing fits: the notice has no service behind it, and
    // its tag would index an empty list. Without a choice nothing is started.
    if (chosen && chosen->enabled)
        services[chosen->tag]->start(items);
}
