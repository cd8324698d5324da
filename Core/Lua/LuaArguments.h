#pragma once

#include "Core/Lua/LuaFunction.h"
#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/WrittenText.h"

#include <atomic>
#include <mutex>
#include <QHash>
#include <QMap>
#include <tuple>
#include <vector>

class LuaOptions;

/// What the readers of one call's values share.
class LuaCall {
public:
    /// A Lua function among the values, with the value that stands for it.
    struct Function {
        Value marker;
        LuaFunction function;
    };
    /// Those that the handler doesn't take are released after the call.
    std::vector<Function> functions;
    /// A table with the same contents is no function: only the very marker of this call is one.
    const Function* functionOf(const Value& marker) const;

    // Which options have been of use. From any thread.

    void noteOption(const Value& table, const QString& key, bool isOfUse) const;
    void noteWholeRead(const Value& table) const;
    /// Of the tables that the handler has looked into. Handles are none of them.
    QMap<QString, bool> unreadOptions() const;

    // The same for the first arguments, by position.

    void noteArgument(qsizetype index, bool isOfUse) const;
    bool isUnusedArgument(qsizetype index) const;

private:
    struct Reads {
        Value table;
        /// Those that were looked up, and whether they were of use.
        QHash<QString, bool> keys = {};
        bool isWhole = false;
    };
    Reads& readsOf(const Value& table) const;

    mutable std::mutex m_mutex;
    mutable std::vector<Reads> m_reads;
    /// A bit for each.
    mutable std::atomic<quint64> m_seenArguments = 0;
    mutable std::atomic<quint64> m_usedArguments = 0;
    /// Where each table stands among them. A menu or a list to choose from can have thousands.
    mutable QHash<const void*, size_t> m_places;
};

/// Reads values that Lua code has handed over. Every question is answered with nothing when the
/// value is missing or of another kind.
///
/// An empty Lua table is a table with text keys, never a list.
template <class Key> class LuaValueReader {
public:
    virtual ~LuaValueReader() = default;

    /// As it came; null when missing.
    const Value& value(const Key& key) const
    {
        noteUse(key);
        return given(key);
    }

    std::optional<QString> text(const Key& key) const { return used(key, given(key).text()); }
    /// A text for people. Numbers count too, as in Lua's own functions.
    std::optional<QString> shownText(const Key& key) const
    {
        return used(key, writtenText(given(key)));
    }
    /// A number without fraction.
    std::optional<qint64> integer(const Key& key) const
    {
        return used(key, given(key).wholeNumber());
    }
    std::optional<double> number(const Key& key) const { return used(key, given(key).number()); }
    /// true, false, 1 or 0.
    std::optional<bool> boolean(const Key& key) const;
    std::optional<Value::List> list(const Key& key) const { return used(key, given(key).list()); }
    /// A list whose elements are all texts.
    std::optional<QStringList> texts(const Key& key) const
    {
        return used(key, given(key).textList());
    }
    std::optional<QStringList> shownTexts(const Key& key) const
    {
        return used(key, writtenTexts(given(key)));
    }
    /// A table whose keys and values are all texts.
    std::optional<QMap<QString, QString>> textTable(const Key& key) const;
    /// A table with any keys.
    std::optional<Value::Dictionary> table(const Key& key) const
    {
        return used(key, given(key).dictionary());
    }
    /// A table with text keys only; tests false when there is none, and then has no entries.
    LuaOptions options(const Key& key) const;
    /// A list whose elements are all tables with text keys.
    std::optional<std::vector<LuaOptions>> optionsList(const Key& key) const;
    std::optional<LuaFunction> function(const Key& key) const;

protected:
    explicit LuaValueReader(std::shared_ptr<const LuaCall> call)
        : m_call(std::move(call))
    {
    }

    virtual const Value& given(const Key& key) const = 0;
    /// One of another kind is of no use, and its author will want to know.
    virtual void noteUse(const Key&) const { }
    template <class Result> Result used(const Key& key, Result result) const
    {
        if (result)
            noteUse(key);
        return result;
    }

    std::shared_ptr<const LuaCall> m_call;
};

/// What Lua code passes to a function of the application, by position from 0.
class LuaArguments : public LuaValueReader<qsizetype> {
public:
    LuaArguments(
        Value::List values, std::shared_ptr<const LuaCall> call = {}, const char* loss = nullptr);

    /// An explicit nil counts.
    qsizetype count() const { return m_values.size(); }
    /// For a function to which nil means something, too. `set(key, read())` passes nil and a
    /// failure when `read` fails: then it is thrown.
    const Value& valueUnlessFailed(qsizetype index) const;
    /// Why the function before has failed: `app.json.parse(app.file.read(path))` passes nil, and
    /// the failure of `read` behind it.
    std::optional<QString> handedOnFailure() const;
    const Value::List& values() const { return m_values; }
    /// Why a value among them, or inside them, is missing that Lua has passed; null when all is
    /// there. No function works on the rest.
    const char* loss() const { return m_loss; }
    /// Among them, or inside them.
    bool haveFunctions() const { return m_call && !m_call->functions.empty(); }
    /// Options that were passed and of no use. True for those that are known: they are of another
    /// kind.
    QMap<QString, bool> unreadOptions() const
    {
        return m_call ? m_call->unreadOptions() : QMap<QString, bool>();
    }
    /// The positions of values that were of no use, since they are of another kind, or since the
    /// function has ended without a look at them.
    QList<qsizetype> unusedPositions(bool hasEnded) const;

    /// The first arguments, of these types: `const auto [path, size] = arguments.all<QString,
    /// double>("Missing path or size argument")`. Throws the complaint unless each is there.
    template <class... Types> std::tuple<Types...> all(const QString& complaint) const
    {
        const auto found = [this]<size_t... indexes>(std::index_sequence<indexes...>)
        {
            return std::tuple(read<Types>(indexes)...);
        }
        (std::index_sequence_for<Types...>());
        return std::apply(
            [&](const auto&... each) -> std::tuple<Types...> {
                if (!(each && ...))
                    throw AppError("LuaPluginAPI", 0, complaint);
                return { *each... };
            },
            found);
    }

protected:
    const Value& given(const qsizetype& index) const override;
    void noteUse(const qsizetype& index) const override;

private:
    template <class T> std::optional<T> read(qsizetype index) const
    {
        if constexpr (std::same_as<T, QString>)
            return text(index);
        else if constexpr (std::same_as<T, double>)
            return number(index);
        else if constexpr (std::same_as<T, qint64>)
            return integer(index);
        else if constexpr (std::same_as<T, bool>)
            return boolean(index);
        else if constexpr (std::same_as<T, QStringList>)
            return texts(index);
        else if constexpr (std::same_as<T, Value::List>)
            return list(index);
        else if constexpr (std::same_as<T, Value::Dictionary>)
            return table(index);
        else
            return function(index);
    }

    Value::List m_values;
    const char* m_loss;
};

/// A table with text keys, such as the options of a call.
class LuaOptions : public LuaValueReader<QString> {
public:
    LuaOptions()
        : LuaValueReader({})
    {
    }
    LuaOptions(const Value& table, std::shared_ptr<const LuaCall> call);

    explicit operator bool() const { return m_isPresent; }
    /// The whole table.
    const Value& asValue() const;
    /// The table, for someone who reads these options of it.
    const Value& asValue(const QStringList& options) const;

protected:
    const Value& given(const QString& key) const override;
    void noteUse(const QString& key) const override;

private:
    bool m_isPresent = false;
    Value m_table;
};

extern template class LuaValueReader<qsizetype>;
extern template class LuaValueReader<QString>;
