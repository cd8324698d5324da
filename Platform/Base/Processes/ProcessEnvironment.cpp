#include "Platform/Base/Processes/ProcessEnvironment.h"

#include "Platform/Base/Files/PathBytes.h"

#include <mutex>
#include <unistd.h>

namespace {

std::mutex environmentMutex;

}

QMap<QString, QString> ProcessEnvironment::all()
{
    std::scoped_lock lock(environmentMutex);
    QMap<QString, QString> variables;
    for (char** entry = environ; entry && *entry; ++entry) {
        const QByteArray text(*entry);
        const auto equals = text.indexOf('=');
        if (equals > 0)
            variables.insert(pathText(text.first(equals)), pathText(text.sliced(equals + 1)));
    }
    return variables;
}

std::optional<QString> ProcessEnvironment::value(const QString& name)
{
    std::scoped_lock lock(environmentMutex);
    const auto value = qgetenv(textBytes(name).constData());
    return value.isNull() ? std::nullopt : std::optional(pathText(value));
}

bool ProcessEnvironment::setValue(const QString& name, const QString& value)
{
    std::scoped_lock lock(environmentMutex);
    return qputenv(textBytes(name).constData(), textBytes(value));
}

void ProcessEnvironment::remove(const QString& name)
{
    std::scoped_lock lock(environmentMutex);
    qunsetenv(textBytes(name).constData());
}
