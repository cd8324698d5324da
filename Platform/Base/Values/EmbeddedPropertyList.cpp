/*
 * Looks up a section by name in a 64-bit ELF file and returns its bytes or the property list in
 * them. The way leads from the file header to the section table, from there to the section that
 * holds the names, and then along the table until a name matches. Offsets and sizes come from the
 * file itself, so piece() and record() check them against the data at hand.
 */
#include "Platform/Base/Values/EmbeddedPropertyList.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/PropertyList.h"

#include <cstring>
#include <elf.h>
#include <QFile>

namespace {

/// The bytes at this place, none when the file is shorter.
QByteArray piece(QFile& file, quint64 offset, quint64 size)
{
    // Checked before reading, so that a damaged header can't ask for a huge buffer. An offset
    // beyond the end shows in the short read below.
    if (size > quint64(file.size()) || !file.seek(qint64(offset)))
        return {};
    const auto bytes = file.read(qint64(size));
    return quint64(bytes.size()) == size ? bytes : QByteArray();
}

template <class Record> std::optional<Record> record(const QByteArray& bytes, quint64 offset = 0)
{
    // The offset is compared first because the unsigned subtraction would wrap around for a larger
    // one.
    if (offset > quint64(bytes.size()) || bytes.size() - offset < sizeof(Record))
        return std::nullopt;
    Record record;
    // Copied, since the bytes at this offset need not be aligned for Record.
    std::memcpy(&record, bytes.constData() + offset, sizeof record);
    return record;
}

}

std::optional<QByteArray> EmbeddedPropertyList::bytes(const QString& program, const char* section)
{
    QFile file(program);
    if (!file.open(QIODevice::ReadOnly))
        return std::nullopt;
    const auto header = record<Elf64_Ehdr>(piece(file, 0, sizeof(Elf64_Ehdr)));
    // The entry size must match because the table is walked in steps of sizeof(Elf64_Shdr).
    if (!header || std::memcmp(header->e_ident, ELFMAG, SELFMAG) != 0
        || header->e_ident[EI_CLASS] != ELFCLASS64 || header->e_shentsize != sizeof(Elf64_Shdr))
        return std::nullopt;

    const auto table = piece(file, header->e_shoff, sizeof(Elf64_Shdr) * header->e_shnum);
    const auto nameSection = record<Elf64_Shdr>(table, sizeof(Elf64_Shdr) * header->e_shstrndx);
    if (!nameSection)
        return std::nullopt;
    const auto names = piece(file, nameSection->sh_offset, nameSection->sh_size);
    // Ends when record() finds no whole entry left in the table.
    for (quint64 offset = 0; const auto entry = record<Elf64_Shdr>(table, offset);
         offset += sizeof(Elf64_Shdr)) {
        if (entry->sh_name < quint64(names.size())
            && names.constData() + entry->sh_name == QByteArrayView(section))
            return piece(file, entry->sh_offset, entry->sh_size);
    }
    return std::nullopt;
}

std::optional<Value> EmbeddedPropertyList::read(const QString& program, const char* section)
{
    const auto list = bytes(program, section);
    if (!list)
        return std::nullopt;
    try {
        return PropertyList::parse(*list);
    } catch (const AppError&) {
        return std::nullopt;
    }
}
