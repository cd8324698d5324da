#include "Platform/Base/AppError.h"
#include "Platform/Base/Values/Json.h"
#include "Platform/Base/Values/PercentEncoding.h"
#include "Platform/Base/Values/PropertyList.h"
#include "Tests/Support/GermanFormats.h"

#include <cmath>
#include <QTest>

Q_DECLARE_METATYPE(Value)

class ValueFormsTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void thereAndBack_data()
    {
        QTest::addColumn<Value>("value");
        QTest::addColumn<QString>("json");
        QTest::addColumn<bool>("fitsPropertyList");

        const auto row = [](const char* name, Value value, const char* json, bool fits = true) {
            QTest::newRow(name) << value << QString::fromUtf8(json) << fits;
        };
        row("true", true, "true");
        row("1", 1, "1");
        row("1.0", 1.0, "1.0");
        row("a long fraction", 0.1 + 0.2, "0.30000000000000004");
        row("a large real", 1.5e300, "1.5e+300");
        row("smallest integer", std::numeric_limits<qint64>::min(), "-9223372036854775808");
        row("largest integer", std::numeric_limits<qint64>::max(), "9223372036854775807");
        row("texts", "a/b \"\\\n\u0001 中😀", "\"a\\/b \\\"\\\\\\n\\u0001 中😀\"", false);
        row("emoji", "中😀 <&>", "\"中😀 <&>\"");
        row("byte-order marks in a text", QStringLiteral("\uFEFFa\uFEFF"), "\"\uFEFFa\uFEFF\"");
        row("null", {}, "null", false);
        row("null in a list", Value::list({ {} }), "[null]", false);
        row("nested",
            Value::dictionary({ { "b", Value::list({ 1, "1" }) }, { "a", Value::Dictionary() } }),
            "{\"a\":{},\"b\":[1,\"1\"]}");
        row("bytes", QByteArray("\0\xFF", 2), "");
        row("date", QDateTime::fromSecsSinceEpoch(1740820502, Qt::UTC), "");
        row("early date", QDateTime::fromSecsSinceEpoch(-5, Qt::UTC), "");
        row("no end", QDateTime(QDate(4001, 1, 1), QTime(), Qt::UTC), "");
        row("long ago", QDateTime(QDate(-1, 12, 30), QTime(), Qt::UTC), "");
        row("a year of five digits", QDateTime(QDate(10000, 1, 1), QTime(), Qt::UTC), "", false);
        row("NaN", std::nan(""), "", false);
        row("a key that isn't text", Value::dictionary({ { 1, 2 } }), "", false);
    }
    void thereAndBack()
    {
        QFETCH(Value, value);
        QFETCH(QString, json);
        QFETCH(bool, fitsPropertyList);
        if (json.isEmpty()) {
            QVERIFY_THROWS_EXCEPTION(AppError, Json::text(value));
        } else {
            QCOMPARE(Json::text(value), json);
            QCOMPARE(Json::parse(json), value);
            QCOMPARE(
                Json::parse("\xEF\xBB\xBF " + Json::text(value, Json::Layout::Indented).toUtf8()),
                value);
        }
        for (const auto form : { PropertyList::Form::Xml, PropertyList::Form::Binary }) {
            if (fitsPropertyList)
                QCOMPARE(PropertyList::parse(PropertyList::bytes(value, form)), value);
            else if (value.kind() != Value::Kind::Text && value.kind() != Value::Kind::Real)
                QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::bytes(value, form));
        }
    }

    void fractionsStayWherePeopleWriteThemWithCommas()
    {
        const GermanFormats formats;
        QCOMPARE(PropertyList::parse("<plist><real>2.75</real></plist>"), Value(2.75));
    }

    void datesKeepTheirMilliseconds()
    {
        for (qint64 milliseconds = 1798049159000; milliseconds < 1798049160000; ++milliseconds) {
            const Value date = QDateTime::fromMSecsSinceEpoch(milliseconds, Qt::UTC);
            QCOMPARE(
                PropertyList::parse(PropertyList::bytes(date, PropertyList::Form::Binary)), date);
        }
    }

    void escapesAddresses_data()
    {
        QTest::addColumn<QString>("text");
        QTest::addColumn<QString>("encoded");
        QTest::newRow("what a query may hold") << "a-z.~_!$&'()*+,;=:@/?"
                                               << "a-z.~_!$&'()*+,;=:@/?";
        QTest::newRow("other signs") << "a b%#[]\""
                                     << "a%20b%25%23%5B%5D%22";
        QTest::newRow("Chinese") << "中"
                                 << "%E4%B8%AD";
        QTest::newRow("no hexadecimal digits") << QString() << "%zz";
        QTest::newRow("cut off") << QString() << "a%4";
        QTest::newRow("not UTF-8") << QString() << "%E4%B8";
    }

    void escapesAddresses()
    {
        QFETCH(QString, text);
        QFETCH(QString, encoded);
        QCOMPARE(PercentEncoding::decoded(encoded).value_or(QString()), text);
        if (!text.isNull())
            QCOMPARE(PercentEncoding::encoded(text), encoded);
    }

    void refusesDamagedJson()
    {
        for (const auto* text : { "", "[1,]", "{\"a\" 1}", "01", "1.", "\"\x01\"", "\"\\ud\"",
                 "tru", "1e999", "[1] 2", "\"\xFF\"", "{1:2}", "'a'", "+1" })
            QVERIFY_THROWS_EXCEPTION(AppError, Json::parse(QByteArray(text)));
        QCOMPARE(Json::parse(QByteArray("18446744073709551616")), Value(0x1p64));
        QCOMPARE(Json::parse(QByteArray("1e-999")), Value(0.0));
    }

    void refusesDeepNesting()
    {
        constexpr int levels = 200'000;
        QVERIFY_THROWS_EXCEPTION(AppError, Json::parse(QByteArray(levels, '[')));
        const auto xml = "<plist version=\"1.0\">" + QByteArray("<array>").repeated(levels)
            + QByteArray("</array>").repeated(levels) + "</plist>";
        QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::parse(xml));
        Value nested = 1;
        for (int level = 0; level < 600; ++level)
            nested = Value::list({ nested });
        QVERIFY_THROWS_EXCEPTION(AppError, Json::text(nested));
        QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::bytes(nested, PropertyList::Form::Binary));
    }

    void refusesListsWithoutEnd()
    {
        // Lists of ten items that are all the next list; the last one is that with this number.
        const auto nestedLists = [](char last) {
            QByteArray list = "bplist00";
            QByteArray offsets;
            for (char index = 0; index < 8; ++index) {
                offsets += char(list.size());
                list += '\xAA' + QByteArray(10, index == 7 ? last : char(index + 1));
            }
            offsets += char(list.size());
            list += '\x08';
            const auto place = char(list.size());
            return list + offsets + QByteArray(6, '\0') + "\x01\x01" + QByteArray(7, '\0') + '\x09'
                + QByteArray(8, '\0') + QByteArray(7, '\0') + place;
        };
        for (const char last : { 0, 8 })
            QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::parse(nestedLists(last)));
    }

    void comparesNestedValuesOnce()
    {
        const auto nested = [](int innermost) {
            Value value = innermost;
            for (int level = 0; level < 100; ++level)
                value = level % 2 ? Value::list({ value }) : Value::dictionary({ { 1, value } });
            return value;
        };
        QVERIFY(nested(1) < nested(2));
        QVERIFY(!(nested(2) < nested(1)) && !(nested(1) < nested(1)));
    }

    void refusesDamagedPropertyLists()
    {
        const auto whole
            = PropertyList::bytes(Value::list({ "text", 1 }), PropertyList::Form::Binary);
        for (qsizetype length = 0; length < whole.size(); ++length)
            QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::parse(whole.left(length)));
        QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::parse("<plist><array>"));

        // The last character of a key becomes null.
        using Key = std::pair<QString, QByteArray>;
        for (const auto& [key, last] : { Key("key", "y"), Key("键子", "\x5B\x50") }) {
            auto list = PropertyList::bytes(
                Value::dictionary({ { key, true } }), PropertyList::Form::Binary);
            QVERIFY(list.contains(last));
            list.replace(last, QByteArray(last.size(), '\0'));
            QVERIFY_THROWS_EXCEPTION(AppError, PropertyList::parse(list));
        }
    }
};

QTEST_GUILESS_MAIN(ValueFormsTest)
#include "ValueFormsTest.moc"
