#include "TevoltaHelper/Protocol/PackedValues.h"

#include "Platform/Base/Files/Files.h"

void PackedValues::finish() const
{
    if (m_next < m_values.size())
        refuse();
}

void PackedValues::append(Value::List& values, const QMap<QString, QString>& texts)
{
    Value::Dictionary dictionary;
    for (const auto& [key, text] : texts.asKeyValueRange())
        dictionary.insert(key, text);
    values.append(dictionary);
}

Value PackedValues::packedError(const std::exception_ptr& error)
{
    if (!error)
        return {};
    try {
        std::rethrow_exception(error);
    } catch (const FileError& known) {
        // Whole, so that the application says it in the user's language.
        return Value::list(
            { known.domain(), known.code(), known.text(), known.systemError, known.path });
    } catch (const AppError& known) {
        return Value::list({ known.domain(), known.code(), known.text() });
    } catch (...) {
        return Value::list({ "RootHelper", -1, errorText(error) });
    }
}

std::exception_ptr PackedValues::takeError()
{
    const auto& error = next();
    if (error.isNull())
        return nullptr;
    PackedValues parts(error.list().value_or(Value::List()));
    const auto domain = parts.take<QString>();
    const auto code = parts.take<int>();
    const auto text = parts.take<QString>();
    if (parts.m_next < parts.m_values.size()) {
        const auto systemError = parts.take<int>();
        const auto path = parts.take<QString>();
        parts.finish();
        return std::make_exception_ptr(FileError(FileError::Code(code), systemError, path));
    }
    return std::make_exception_ptr(AppError(domain, code, text));
}

const Value& PackedValues::next()
{
    if (m_next >= m_values.size())
        refuse();
    return m_values.at(m_next++);
}

void PackedValues::refuse()
{
    throw AppError("RootHelperProtocol", 1, "The values don't fit the operation");
}
