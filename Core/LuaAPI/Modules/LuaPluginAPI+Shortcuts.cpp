#include "Core/Data/ShellEnvironment.h"
#include "Core/LuaAPI/LuaAPIModules.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Files/SystemFolders.h"
#include "Platform/Base/Processes/ProcessRunner.h"
#include "Platform/Base/Queues/Answer.h"
#include "Platform/Base/SystemError.h"
#include "Platform/Base/Values/Utf8.h"

#include <QRegularExpression>
#include <sys/mman.h>

namespace {

QString shortcutsTool() { return SystemFolders::programs() + "/shortcuts"; }

LuaResult missingToolFailure()
{
    return LuaResult::failure("Apple Shortcuts not available (requires macOS 12.0+)");
}

std::optional<QString> inputText(const LuaOptions& options)
{
    if (const auto text = options.text("input"))
        return text;
    const auto lines = options.texts("input");
    return lines ? std::optional(lines->join('\n')) : std::nullopt;
}

/// A pipe could fill up, or break when the tool ends without reading; a file does neither.
FileDescriptor inputFile(const QByteArray& contents)
{
    FileDescriptor file(memfd_create("input", MFD_CLOEXEC));
    if (!file || !file.write(contents.constData(), size_t(contents.size()))
        || lseek(file.number(), 0, SEEK_SET) != 0)
        throw SystemError(errno);
    return file;
}

QStringList runArguments(const QString& name, bool hasInput)
{
    const auto input = hasInput ? QStringList { "-i", "-" } : QStringList();
    // The tool would take it for an option.
    if (name.startsWith('-'))
        return QStringList { "run" } + input + QStringList { "--", name };
    return QStringList { "run", name } + input;
}

LuaResult run(LuaPluginAPI&, const LuaArguments& arguments)
{
    const auto name = arguments.text(0);
    if (!name || name->isEmpty())
        return LuaResult::failure("Missing shortcut name argument");
    if (!Files::exists(shortcutsTool()))
        return missingToolFailure();
    const auto input = inputText(arguments.options(1));

    const Answer<ChildProcess::Result> answer;
    try {
        ChildProcess::start({ .program = shortcutsTool(),
                                .arguments = runArguments(*name, input.has_value()),
                                .environment = ShellEnvironment::buildEnvironment(),
                                .input = input ? inputFile(input->toUtf8()) : FileDescriptor() },
            [answer](const ChildProcess::Result& result) { answer.give(result); });
    } catch (const std::exception& error) {
        return LuaResult::failure("Failed to launch shortcuts: " + errorText(error));
    }
    const auto result = answer.wait();
    if (result.isOutputCut)
        return LuaResult::failure(ChildProcess::cutOutputText());
    if (result.exitCode == 0)
        return textIfUtf8(result.output).value_or(QString()).trimmed();
    const auto errors = textIfUtf8(result.errors);
    return LuaResult::failure(errors
            ? errors->trimmed()
            : "Shortcut failed with exit code " + QString::number(result.exitCode));
}

/// Lines with a name and perhaps, after a tab, its folder.
Value parseShortcutList(const QString& listing)
{
    static const QRegularExpression lineBreak("[\\n\\r\\x0b\\x0c\\x85\\x{2028}\\x{2029}]");
    Value::List shortcuts;
    for (const auto& line : listing.split(lineBreak)) {
        const auto parts = line.trimmed().split('\t');
        if (parts.first().isEmpty())
            continue;
        auto shortcut = Value::dictionary({ { "name", parts.first() } });
        if (parts.size() > 1)
            shortcut.insert("folder", parts[1]);
        shortcuts.append(shortcut);
    }
    return shortcuts;
}

LuaResult list(LuaPluginAPI&, const LuaArguments&)
{
    if (!Files::exists(shortcutsTool()))
        return missingToolFailure();
    constexpr double timeout = 30;
    const auto result = runProcessSync(
        shortcutsTool(), { "list" }, {}, ShellEnvironment::buildEnvironment(), timeout);
    if (result.exitCode != 0)
        return LuaResult::failure("Failed to list shortcuts");
    return parseShortcutList(result.stdout.value_or(QString()));
}

}

const LuaAPIModule& shortcutsModule()
{
    static const LuaAPIModule module {
        .path = "app.shortcuts",
        .permission = "shortcuts",
        .functions = {
            { .name = "run", .handler = run },
            { .name = "list", .handler = list },
        },
    };
    return module;
}
