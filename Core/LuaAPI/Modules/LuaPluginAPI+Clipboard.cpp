/*
 * Lets plugins read, write and watch the clipboard. Reading goes through ask(), which puts a
 * question to the pasteboard on the main thread and waits. Writing builds a snapshot on the
 * calling thread and hands it to put(), which replaces the contents and tells whether they are
 * still ours. Work on pictures is kept off the main thread where possible. Watchers live in one
 * registry for all plugins, which gives them their ids, delivers the reports and stops them.
 */
#include "Core/LuaAPI/ClipboardWatch.h"
#include "Core/LuaAPI/HandleRegistry.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Core/LuaAPI/PictureArgument.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Values/Utf8.h"
#include "Platform/Desktop/Input/ClipboardOwner.h"
#include "Platform/Desktop/Input/Pasteboard.h"
#include "Platform/Images/PictureEncoder.h"
#include "Platform/Images/PictureFile.h"

#include <QFileInfo>

namespace {

/// Calls a plugin's function after each change, for as long as it lives.
struct ClipboardWatcher {
    // Must stay the first field: watch() builds the struct from the callback alone, and the fields
    // are filled in order.
    LuaFunction callback;
    // Held here so that the watch exists at least as long as this observer of it.
    std::shared_ptr<ClipboardWatch> watch;
    // Declared last, hence destroyed first: the observation ends before the watch is let go.
    DisposeBag observation;
};

HandleRegistry<ClipboardWatcher>& clipboardWatchers()
{
    // Created on first use and never deleted, so no watcher is torn down by it during the
    // program's exit, when other statics may be gone already.
    static auto* registry = new HandleRegistry<ClipboardWatcher>({ .idPrefix = "cb_",
        .limit = 5,
        .limitMessage = "Maximum clipboard watcher limit reached (5)",
        .logTag = "[LuaPluginAPI+Clipboard]",
        .stopped = "Removed watcher ",
        .cleanedUp = "Cleanup removed watcher " });
    return *registry;
}

/// Asks the clipboard on the main thread; answers nothing for a program that doesn't answer.
template <class Question> auto ask(Question question)
{
    using Result = std::invoke_result_t<Question, const Pasteboard&>;
    // Checked beforehand, since waiting for a silent program would hold up the main thread. The
    // caller then gets an empty Result: no value, an empty list or false, depending on the
    // question. As sync() waits for the answer, questions may capture local variables by
    // reference.
    return ClipboardOwner::isAnswering()
        ? MainQueue::sync([&] { return question(Pasteboard::shared()); })
        : Result();
}

/// False when another program has taken the clipboard meanwhile.
bool put(const Pasteboard::Snapshot& contents)
{
    // Both steps run in one visit to the main thread, so no other task of that thread comes
    // between the writing and the check.
    return MainQueue::sync([&] {
        auto& pasteboard = Pasteboard::shared();
        pasteboard.restore(contents);
        return pasteboard.isOurs();
    });
}

LuaResult trueOr(bool hasSucceeded, const char* message)
{
    return hasSucceeded ? LuaResult(true) : LuaResult::failure(message);
}

Pasteboard::Content textContent(const QString& text) { return { "text/plain", text.toUtf8() }; }
Pasteboard::Content htmlContent(const QString& html) { return { "text/html", html.toUtf8() }; }
// The same bytes go under both type names of RTF, since a program may look for just one of them.
QList<Pasteboard::Content> rtfContents(const QString& rtf)
{
    return { { "text/rtf", rtf.toUtf8() }, { "application/rtf", rtf.toUtf8() } };
}

/// Also encodes the picture, so that the main thread needn't when another program wants it.
bool addPicture(Pasteboard::Snapshot& contents, const QString& path)
{
    // The file is read before the snapshot is touched, so a picture that can't be loaded leaves
    // the contents as they were.
    const auto picture = PictureFile::load(path);
    if (picture.isNull())
        return false;
    contents.image = picture;
    contents.contents.append({ "image/png", PictureEncoder::encode(picture, "png") });
    return true;
}

/// Some programs copy the null character at the end of their texts, too. No function would take it
/// from a plugin.
std::optional<QString> withoutNulls(std::optional<QString> text)
{
    // Takes out every null character, not just one at the end; a missing text stays missing.
    if (text)
        text->remove(QChar::Null);
    return text;
}

std::optional<QString> text(const Pasteboard& pasteboard)
{
    return withoutNulls(pasteboard.text());
}

std::optional<QString> html(const Pasteboard& pasteboard)
{
    return withoutNulls(pasteboard.html());
}

/// Nothing when it isn't UTF-8.
std::optional<QString> rtf(const Pasteboard& pasteboard)
{
    const auto bytes = pasteboard.rtf();
    return bytes ? withoutNulls(textIfUtf8(*bytes)) : std::nullopt;
}

LuaResult getText(LuaPluginAPI&, const LuaArguments&) { return ask(text); }

LuaResult setText(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto text = arguments.shownText(0);
    if (!text)
        return LuaResult::failure("Missing text argument");
    // The empty second part is the picture, as nothing but the text is to be copied.
    return trueOr(put({ { textContent(*text) }, {} }), "Failed to write text to pasteboard");
}

LuaResult getFiles(LuaPluginAPI&, const LuaArguments&)
{
    const auto addresses = ask([](const Pasteboard& pasteboard) { return pasteboard.addresses(); });
    // No files and a program that doesn't answer look alike here; the plugin gets nil for both.
    if (addresses.isEmpty()) {
        Log::debug("[LuaPluginAPI] No files in pasteboard");
        return nullptr;
    }
    const auto paths = FileAddress::localPaths(addresses);
    Log::debug("[LuaPluginAPI] Found ", paths.size(), " file(s) in pasteboard");
    // The list of local paths may be empty even though there were addresses. The plugin gets nil
    // then, as above, and not an empty table.
    return paths.isEmpty() ? Value() : Value(paths);
}

/// The empty one would be pasted as the working directory.
bool areWholePaths(const QStringList& paths) { return !paths.contains(QString()); }

LuaResult setFiles(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [paths] = arguments.all<QStringList>("Missing files argument");
    if (!areWholePaths(paths))
        return LuaResult::failure("A path is empty");
    const bool isWritten = put({ Pasteboard::copiedFiles(paths), {} });
    if (isWritten)
        Log::debug("[LuaPluginAPI] Copied ", paths.size(), " file(s) to pasteboard");
    else
        Log::error("[LuaPluginAPI] Failed to copy files to pasteboard");
    return trueOr(isWritten, "Failed to copy files to pasteboard");
}

LuaResult hasText(LuaPluginAPI&, const LuaArguments&)
{
    return ask([](const Pasteboard& pasteboard) {
        // Types that can't be read count as none, which answers false.
        return pasteboard.types().value_or(QStringList()).contains("text/plain");
    });
}

LuaResult hasFiles(LuaPluginAPI&, const LuaArguments&)
{
    return ask([](const Pasteboard& pasteboard) { return !pasteboard.addresses().isEmpty(); });
}

LuaResult clear(LuaPluginAPI&, const LuaArguments&)
{
    put({});
    return true;
}

/// Fetched on the main thread, decoded on this one.
QImage copiedPicture()
{
    // Filled from inside the question when there is a picture but no encoded bytes. Capturing it
    // by reference works because ask() waits for the main thread.
    std::optional<QImage> picture;
    const auto encoded = ask([&](const Pasteboard& pasteboard) -> std::optional<QByteArray> {
        if (!pasteboard.hasImage())
            return std::nullopt;
        auto bytes = pasteboard.encodedImage();
        if (!bytes)
            picture = pasteboard.image();
        return bytes;
    });
    // Three ways end here: encoded bytes are decoded now, a picture without them is taken as it
    // was given, and with neither the null image tells the caller that there is none.
    return encoded ? QImage::fromData(*encoded) : picture.value_or(QImage());
}

LuaResult getImage(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing savePath argument");
    const auto picture = copiedPicture();
    if (picture.isNull())
        return LuaResult::failure("No image in pasteboard");
    const QFileInfo file(path);
    // The ending of the path picks the format: "a/b.png" is encoded as png. When the encoder gives
    // no bytes, the call fails before a folder or a file is made.
    const auto encoded = PictureEncoder::encode(picture, file.suffix());
    if (encoded.isEmpty())
        return LuaResult::failure("Failed to encode image");
    Files::makeFolder(file.path());
    PictureFile::replace(path, encoded);
    return true;
}

LuaResult setImage(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [path] = arguments.all<QString>("Missing imagePath argument");
    Pasteboard::Snapshot contents;
    if (!addPicture(contents, path))
        return LuaResult::failure(unreadPicture(path));
    return trueOr(put(contents), "Failed to write image to pasteboard");
}

LuaResult hasImage(LuaPluginAPI&, const LuaArguments&)
{
    return ask([](const Pasteboard& pasteboard) { return pasteboard.hasImage(); });
}

LuaResult getTypes(LuaPluginAPI&, const LuaArguments&)
{
    // A program that doesn't answer gives no value here, either, so the plugin gets a failure and
    // can tell this from an empty list.
    const auto types = ask([](const Pasteboard& pasteboard) { return pasteboard.uniformTypes(); });
    if (!types)
        return LuaResult::failure("Cannot read pasteboard types");
    return *types;
}

LuaResult getHTML(LuaPluginAPI&, const LuaArguments&) { return ask(html); }

LuaResult setHTML(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [html] = arguments.all<QString>("Missing html argument");
    return trueOr(put({ { htmlContent(html) }, {} }), "Failed to write HTML to pasteboard");
}

LuaResult getRTF(LuaPluginAPI&, const LuaArguments&) { return ask(rtf); }

LuaResult setRTF(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto [rtf] = arguments.all<QString>("Missing rtf argument");
    return trueOr(put({ rtfContents(rtf), {} }), "Failed to write RTF to pasteboard");
}

/// Throws for what can't be copied: an item that is left out would be missed when it is pasted.
void addItem(Pasteboard::Snapshot& contents, const LuaOptions& item)
{
    // The exception leaves writeMultiple() as well, before its put(), so one bad item keeps the
    // clipboard as it was.
    const auto refuse = [](const QString& why) { throw AppError("Clipboard", 1, why); };
    // A missing type becomes the empty text, which isn't in the list and is refused like an
    // unknown one.
    const auto type = item.text("type").value_or(QString());
    if (!QStringList { "files", "text", "html", "rtf", "image" }.contains(type))
        refuse("Unknown type of item: " + type);
    // Both readings are tried, since the type decides which one counts: files need a list of
    // paths, the others a single text, which for an image is its path.
    const auto paths = item.texts("data");
    const auto text = item.text("data");
    // Past this check, paths is set for files and text for the other types, so the branches below
    // may dereference them. Files go to the front of the contents even when they come later: a
    // text item followed by files ends up behind what copiedFiles() made.
    if (type == "files" ? !paths || !areWholePaths(*paths) : !text)
        refuse("No data that fits an item of the type " + type);
    // Their paths are a text, too, but one that is an item of its own replaces it.
    if (type == "files")
        contents.contents = Pasteboard::copiedFiles(*paths) + contents.contents;
    else if (type == "text")
        contents.contents.append(textContent(*text));
    else if (type == "html")
        contents.contents.append(htmlContent(*text));
    else if (type == "rtf")
        contents.contents += rtfContents(*text);
    else if (!addPicture(contents, *text))
        refuse(unreadPicture(*text));
}

LuaResult writeMultiple(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto items = arguments.optionsList(0);
    if (!items)
        return LuaResult::failure("Missing items argument (array of {type, data})");
    Pasteboard::Snapshot contents;
    // All items are gathered in one snapshot, since a put() for each would replace the one before.
    for (const auto& item : *items)
        addItem(contents, item);
    return trueOr(put(contents), "Failed to write to pasteboard");
}

LuaResult getContents(LuaPluginAPI&, const LuaArguments&)
{
    // Everything is read in one visit to the main thread, instead of one for each part.
    const auto contents = ask([](const Pasteboard& pasteboard) {
        Value contents = Value::Dictionary();
        // Leaves out the key of a missing part, so that the plugin finds nil there.
        const auto add = [&](const char* key, const auto& value) {
            if (value)
                contents.insert(key, *value);
        };
        add("text", text(pasteboard));
        add("html", html(pasteboard));
        add("rtf", rtf(pasteboard));
        if (const auto paths = FileAddress::localPaths(pasteboard.addresses()); !paths.isEmpty())
            contents.insert("files", paths);
        contents.insert("hasImage", pasteboard.hasImage());
        return contents;
    });
    // An answered question has at least hasImage in its table, so a null value means that the
    // program didn't answer. The plugin gets a table even then and can index the result without a
    // check.
    return contents.isNull() ? Value::dictionary({ { "hasImage", false } }) : contents;
}

LuaResult watch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    if (arguments.count() == 0)
        return LuaResult::failure("Missing callback function argument");
    const auto callback = arguments.function(0);
    if (!callback)
        return LuaResult::failure("First argument must be a function");
    // Checked before anything is set up, so a refused watcher leaves nothing to undo.
    if (clipboardWatchers().isFull(api))
        return clipboardWatchers().limitFailure();

    // The address is needed before the registry has the watcher, as the observer below names its
    // watcher by it.
    const auto address = clipboardWatchers().newAddress(api);
    const auto watcher = std::make_shared<ClipboardWatcher>(*callback);
    MainQueue::sync([&] {
        watcher->watch = ClipboardWatch::current();
        // The observer captures the address alone. Were it to hold the watcher, the watcher would
        // own an observation that owns the watcher, and neither would be freed.
        watcher->watch
            ->observe([address](const Value& report) {
                clipboardWatchers().deliver(address, { report }, [address](const LuaError& error) {
                    Log::error("[LuaPluginAPI+Clipboard] Watcher callback error for ", address.id,
                        ": ", error);
                });
            })
            .disposedBy(watcher->observation);
    });
    // The registry keeps the watcher from here on. Without this the last reference would go at the
    // end of the function, and the observation with it.
    clipboardWatchers().add(address, watcher);
    return address.id;
}

LuaResult unwatch(LuaPluginAPI& api, const LuaArguments& arguments)
{
    const auto [id] = arguments.all<QString>("Missing watcher id argument");
    // The id is looked up together with the number of the calling plugin, so it has to be a
    // watcher of that plugin.
    if (!clipboardWatchers().stop(api.number(), id))
        return LuaResult::failure("Watcher not found: " + id);
    return true;
}

LuaResult watchers(LuaPluginAPI& api, const LuaArguments&)
{
    return clipboardWatchers().list(api, [](const QString& id, const ClipboardWatcher&) {
        return Value::dictionary({ { "id", id } });
    });
}

}

const LuaAPIModule& clipboardModule()
{
    // One table for all plugins, built at the first call. The setup function is handed the API of
    // a plugin, for which the registry then installs its cleanup.
    static const LuaAPIModule module {
        .path = "app.clipboard",
        .permission = "clipboard",
        .functions = {
            { .name = "getText", .handler = getText },
            { .name = "setText", .handler = setText, .failureValue = false },
            { .name = "getFiles", .handler = getFiles },
            { .name = "setFiles", .handler = setFiles, .failureValue = false },
            { .name = "hasText", .handler = hasText },
            { .name = "hasFiles", .handler = hasFiles },
            { .name = "clear", .handler = clear },
            { .name = "getImage", .handler = getImage, .failureValue = false },
            { .name = "setImage", .handler = setImage, .failureValue = false },
            { .name = "hasImage", .handler = hasImage },
            { .name = "getTypes", .handler = getTypes },
            { .name = "getHTML", .handler = getHTML },
            { .name = "setHTML", .handler = setHTML, .failureValue = false },
            { .name = "getRTF", .handler = getRTF },
            { .name = "setRTF", .handler = setRTF, .failureValue = false },
            { .name = "writeMultiple", .handler = writeMultiple, .failureValue = false },
            { .name = "getContents", .handler = getContents },
            { .name = "watch", .handler = watch },
            { .name = "unwatch", .handler = unwatch, .failureValue = false },
            clipboardWatchers().stopAllFunction("unwatchAll"),
            { .name = "watchers", .handler = watchers },
        },
        .setup = [](LuaPluginAPI& api) { clipboardWatchers().installCleanup(api); },
    };
    return module;
}
