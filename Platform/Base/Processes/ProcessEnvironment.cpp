#include "Platform/Base/Processes/ProcessEnvironment.h"

#include "Platform/Base/Files/PathBytes.h"

#include <mutex>
#include <stdlib.h>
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
    const char* value = getenv(textBytes(name).constData());
    return value ? std::optional(pathText(value)) : std::nullopt;
}

bool ProcessEnvironment::setValue(const QString& name, const QString& value)
{
    std::scoped_lock lock(environmentMutex);
    return setenv(textBytes(name).constData(), textBytes(value).constData(), 1) == 0;
}

void ProcessEnvironment::remove(const QString& name)
{
    std::scoped_lock lock(environmentMutex);
    unsetenv(textBytes(name).constData());
}
