#include "Core/LuaAPI/CsvText.h"

#include "Core/LuaAPI/BoundedText.h"

namespace {

class Reader {
public:
    Reader(const QString& text, const QString& delimiter)
        : m_text(text)
        , m_delimiter(delimiter)
        // Spreadsheets begin their files with it. It belongs to no name.
        , m_position(text.startsWith(QChar(QChar::ByteOrderMark)))
    {
    }

    QList<QStringList> rows()
    {
        while (m_position < m_text.size())
            m_isQuoted ? readQuoted() : readPlain();
        if (!m_cell.isEmpty() || !m_row.isEmpty() || m_hasQuotes)
            endRow();
        return std::move(m_rows);
    }

private:
    bool skip(QStringView expected)
    {
        // Most characters differ in the first place.
        const bool isThere = m_text[m_position] == expected[0]
            && (expected.size() == 1 || m_text.mid(m_position).startsWith(expected));
        if (isThere)
            m_position += expected.size();
        return isThere;
    }

    void readQuoted()
    {
        if (!skip(u"\"")) {
            m_cell.append(m_text[m_position++]);
            return;
        }
        m_isQuoted = m_position < m_text.size() && skip(u"\"");
        if (m_isQuoted)
            m_cell.append('"');
    }

    /// Within a cell, as in `5" pipe`, it is an ordinary character unless it and the next one stand
    /// close around a text with a delimiter in it.
    bool isAtOpeningQuote() const
    {
        if (m_text[m_position] != '"' || m_cell.isEmpty())
            return m_text[m_position] == '"';
        const auto rest = m_text.sliced(m_position + 1);
        const auto end = std::ranges::find_if(
            rest, [](QChar character) { return QStringView(u"\"\r\n").contains(character); });
        const auto between = rest.first(end - rest.begin());
        return end != rest.end() && *end == '"' && between.contains(m_delimiter)
            && between.trimmed().size() == between.size() && !between.startsWith(m_delimiter)
            && !between.endsWith(m_delimiter);
    }

    void readPlain()
    {
        if (isAtOpeningQuote()) {
            ++m_position;
            m_isQuoted = m_hasQuotes = true;
        } else if (skip(m_delimiter)) {
            endCell();
        } else if (skip(u"\r\n") || skip(u"\r") || skip(u"\n")) {
            endRow();
        } else {
            m_cell.append(m_text[m_position++]);
        }
    }

    void endCell()
    {
        checkListSize(++m_cellCount);
        m_row.append(std::exchange(m_cell, QString()));
        m_hasQuotes = false;
    }

    void endRow()
    {
        endCell();
        m_rows.append(std::exchange(m_row, QStringList()));
    }

    const QStringView m_text;
    const QStringView m_delimiter;
    qsizetype m_position;
    bool m_isQuoted = false;
    /// The cell may be empty all the same.
    bool m_hasQuotes = false;
    qsizetype m_cellCount = 0;
    QString m_cell;
    QStringList m_row;
    QList<QStringList> m_rows;
};

QString written(QString cell, const QString& delimiter)
{
    const bool needsQuotes = (!delimiter.isEmpty() && cell.contains(delimiter))
        || cell.contains('"') || cell.contains('\n') || cell.contains('\r');
    return needsQuotes ? '"' + cell.replace("\"", "\"\"") + '"' : cell;
}

}

QList<QStringList> CsvText::parse(const QString& text, const QString& delimiter)
{
    return Reader(text, delimiter).rows();
}

QString CsvText::text(const QList<QStringList>& rows, const QString& delimiter)
{
    QString text;
    for (qsizetype row = 0; row < rows.size(); ++row) {
        if (row > 0)
            text += '\n';
        for (qsizetype cell = 0; cell < rows[row].size(); ++cell) {
            if (cell > 0)
                text += delimiter;
            text += written(rows[row][cell], delimiter);
        }
        // An empty line at the end wouldn't be read as a row.
        if (rows[row] == QStringList { QString() })
            text += "\"\"";
    }
    return text;
}
