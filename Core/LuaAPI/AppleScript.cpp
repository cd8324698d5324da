/*
 * Runs scripts by starting `osascript` and waiting for it to end. Source text goes through a
 * temporary file, while a compiled script is handed over under its own path; both ways meet in
 * `interpret`, which turns the exit code into a result or an exception. Failures are logged before
 * they are thrown as an AppError.
 */
#include "Core/LuaAPI/AppleScript.h"

#include "Core/Data/AppPaths.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Processes/ProcessRunner.h"

#include <QDir>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QStringDecoder>
#include <QTemporaryFile>

namespace {

[[noreturn]] void fail(const QString& message) { throw AppError("AppleScript", 1, message); }

QString interpreter() { return QStandardPaths::findExecutable("osascript"); }
const auto missingInterpreter = QStringLiteral("there is no osascript on this computer");

/// The interpreter writes "FILE:FROM:TO: execution error: MESSAGE (NUMBER)".
[[noreturn]] void failAs(const QString& errors)
{
    static const QRegularExpression pattern(
        "error: (.+) \\((-?\\d+)\\)\\s*$", QRegularExpression::DotMatchesEverythingOption);
    const auto match = pattern.match(errors);
    const auto message = match.hasMatch() ? match.captured(1) : "Unknown AppleScript error";
    const auto number = match.hasMatch() ? match.captured(2) : "-1";
    Log::error("[LuaPluginAPI+AppleScript] Execution failed: ", message, " (code: ", number, ")");
    fail(message);
}

QString interpret(const QString& file)
{
    const auto result = runProcessSync(interpreter(), { file });
    if (result.exitCode != 0)
        failAs(result.stderr.value_or(QString()));
    auto text = result.stdout.value_or(QString());
    // Takes off one line end only, so those of the result itself remain.
    if (text.endsWith('\n'))
        text.chop(1);
    return text;
}

QString interpretSource(const QString& source)
{
    // Others can read the arguments of a process, but not this file.
    QTemporaryFile file(AppPaths::tmpDirectory() + "/XXXXXX.applescript");
    const auto bytes = source.toUtf8();
    // The flush is needed because another process reads the file. The file is removed when `file`
    // goes out of scope, which is after the interpreter has ended.
    if (!file.open() || file.write(bytes) != bytes.size() || !file.flush())
        fail(file.errorString());
    return interpret(file.fileName());
}

QString readSource(const QString& path)
{
    try {
        QStringDecoder decode(QStringDecoder::Utf8);
        // The decoder works only on conversion to QString, so the type must be spelled out and
        // `hasError` asked afterwards. Bad bytes would otherwise pass as replacement characters.
        const QString source = decode(Files::contents(path));
        if (decode.hasError())
            throw FileError::fromSystem(FileError::Access::Reading, EILSEQ, path);
        return source;
    } catch (const FileError& error) {
        Log::error("[LuaPluginAPI+AppleScript] Failed to read file: ", error);
        fail("Failed to read file: " + error.text());
    }
}

}

QString AppleScript::run(const QString& source)
{
    if (interpreter().isEmpty()) {
        Log::error("[LuaPluginAPI+AppleScript] Failed to create AppleScript object");
        fail("Failed to create AppleScript object: " + missingInterpreter);
    }
    const auto result = interpretSource(source);
    Log::debug("[LuaPluginAPI+AppleScript] Execution succeeded, result: ", result.left(100));
    return result;
}

QString AppleScript::runFile(const QString& path)
{
    if (!Files::isFound(path)) {
        Log::error("[LuaPluginAPI+AppleScript] File not found: ", path);
        fail("File not found: " + path);
    }
    const bool isCompiled = path.endsWith(".scpt") || path.endsWith(".scptd");
    // Text is read before the interpreter is looked for, so an unreadable file is reported first.
    // Compiled scripts are binary and are not read here.
    const auto source = isCompiled ? QString() : readSource(path);
    if (interpreter().isEmpty()) {
        Log::error("[LuaPluginAPI+AppleScript] Failed to load script: Failed to load AppleScript");
        fail("Failed to load AppleScript: " + missingInterpreter);
    }
    // As an absolute path it can't be taken for an option.
    const auto result
        = isCompiled ? interpret(QDir::current().absoluteFilePath(path)) : interpretSource(source);
    Log::debug("[LuaPluginAPI+AppleScript] File execution succeeded: ", path);
    return result;
}
