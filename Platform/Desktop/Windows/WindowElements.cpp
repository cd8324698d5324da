/*
 * Finds the elements of a window through AT-SPI on D-Bus, and reads, sets and presses them.
 * ofWindow() matches the server's window with one that the program tells of; its facts lead to the
 * children, and theirs to values and actions. Questions go out in batches and the answers are
 * collected in the same order, which spares a wait for each. Reading mostly takes a refusal as a
 * missing answer, while acting goes through require(), which throws. Once a program is silent,
 * m_isSilent makes further questions through ask() fail at once. Written values are read back
 * before they count, except in password fields.
 */
#include "Platform/Desktop/Windows/WindowElements.h"

#include "Platform/Base/AppError.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Queues/WaitUntil.h"
#include "Platform/Base/Values/UniqueId.h"
#include "Platform/Base/Values/WrittenText.h"
#include "Platform/Desktop/Windows/ElementKinds.h"

#include <atspi/atspi-constants.h>
#include <mutex>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCall>
#include <QDBusVariant>
#include <QMap>
#include <QRegularExpression>
#include <QScopeGuard>

using namespace ElementKinds;

namespace {

using Element = WindowElements::Element;
using Facts = WindowElements::Facts;

const auto accessible = QStringLiteral("org.a11y.atspi.Accessible");
const auto textInterface = QStringLiteral("org.a11y.atspi.Text");
const auto valueInterface = QStringLiteral("org.a11y.atspi.Value");
const auto actionInterface = QStringLiteral("org.a11y.atspi.Action");
const auto propertiesInterface = QStringLiteral("org.freedesktop.DBus.Properties");

// In milliseconds, for a single question. Questions of one batch run at the same time, so their
// waits overlap.
constexpr int longestAnswer = 5000;

/// What counts for an element whose program can't count its children.
constexpr int some = 1;

// Text is tried first, so "42" counts as the number 42. What isn't a number as text is left to the
// value itself.
std::optional<double> numberIn(const Value& value)
{
    bool isNumber = false;
    const auto number = value.text().value_or(QString()).toDouble(&isNumber);
    return isNumber ? number : value.number();
}

/// What dates written in the same way have in common: "0 a 0" for "31 Jan 2030".
QString shapeOf(QString text)
{
    // "31.01.2030" becomes "0.0.0" and "12:30" becomes "0:0", so a time isn't taken for a date.
    // The optional full stop makes "Jan." and "May" the same.
    static const QRegularExpression digits("\\d+");
    static const QRegularExpression words("\\p{L}+\\.?");
    return text.replace(words, "a").replace(digits, "0");
}

/// The same for "1 Feb 2030" and "01 feb 2030".
QString plainForm(const QString& text)
{
    // The digit that must follow keeps a lone zero: "00:05" becomes "0:5". The zero in "10" stays
    // because no word starts there.
    static const QRegularExpression leadingZeros("\\b0+(?=\\d)");
    return text.toCaseFolded().remove(leadingZeros);
}

AppError failure(WindowElements::Failure code) { return { "WindowElements", code }; }

/// Some programs answer "done" and stay as they are, others follow a moment later.
void requireChange(const std::function<bool()>& hasChanged)
{
    constexpr auto longest = std::chrono::seconds(1);
    constexpr auto pause = std::chrono::milliseconds(20);
    // Set by the condition itself, so that it tells the outcome of the last look.
    bool isDone = false;
    waitUntil(
        longest, [&] { return isDone = hasChanged(); }, pause);
    if (!isDone)
        throw failure(WindowElements::NotSettable);
}

QDBusMessage question(const QString& service, const QString& path, const QString& interface,
    const QString& method, const QVariantList& arguments)
{
    auto message = QDBusMessage::createMethodCall(service, path, interface, method);
    message.setArguments(arguments);
    return message;
}

/// Programs with Qt tell of their elements only when somebody wanted them as the program started.
/// False when this has been done before.
bool switchOnAccessibility()
{
    static std::atomic<bool> isDone = false;
    // The exchange lets just one caller in the whole process through, even when several threads
    // come at once. The message is sent without waiting for an answer, so true means asked, not
    // switched on.
    if (isDone.exchange(true))
        return false;
    Log::info("[WindowElements] Asking programs to tell of their elements");
    QDBusConnection::sessionBus().send(
        question("org.a11y.Bus", "/org/a11y/bus", propertiesInterface, "Set",
            { "org.a11y.Status", "IsEnabled", QVariant::fromValue(QDBusVariant(true)) }));
    return true;
}

QDBusConnection accessibilityBus()
{
    const auto name = QStringLiteral("tevolta-accessibility");
    // Looking for the connection and making it must be one step, or two threads could both find
    // none and replace each other's.
    static std::mutex mutex;
    std::scoped_lock lock(mutex);
    if (const QDBusConnection known(name); known.isConnected())
        return known;
    // A connection that has broken keeps its name. Without this, connectToBus() would hand out the
    // broken one again.
    QDBusConnection::disconnectFromBus(name);
    const auto address = QDBusConnection::sessionBus().call(
        question("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress", {}), QDBus::Block,
        longestAnswer);
    return QDBusConnection::connectToBus(address.arguments().value(0).toString(), name);
}

// An element is a pair of bus name and object path. Reading moves the argument on, so elementsIn()
// can call this repeatedly on one list and get the next pair.
Element elementIn(const QDBusArgument& answer)
{
    QString service;
    QDBusObjectPath path;
    answer.beginStructure();
    answer >> service >> path;
    answer.endStructure();
    return { service, path.path() };
}

QList<Element> elementsIn(const QVariant& answer)
{
    QList<Element> elements;
    const auto list = answer.value<QDBusArgument>();
    list.beginArray();
    while (!list.atEnd())
        elements.append(elementIn(list));
    list.endArray();
    return elements;
}

QPoint positionIn(const QVariant& answer)
{
    // The answer holds x, y, width and height. The last two are left unread.
    int x = 0;
    int y = 0;
    const auto rect = answer.value<QDBusArgument>();
    rect.beginStructure();
    rect >> x >> y;
    rect.endStructure();
    return { x, y };
}

/// The bus keeps only so many open questions, and a large table has more cells.
template <class Item, class Work> auto inParts(const QList<Item>& items, Work work)
{
    constexpr qsizetype atOnce = 500;
    // Takes the type from the work, which has to return a list. The parts are joined in order, so
    // 1200 items go as 500, 500 and 200 and each result keeps the place of its item, as long as
    // the work returns one for each.
    decltype(work(items)) results;
    for (qsizetype start = 0; start < items.size(); start += atOnce)
        results += work(items.mid(start, atOnce));
    return results;
}

class BusElements : public WindowElements {
public:
    BusElements()
        : m_bus(accessibilityBus())
    {
    }

    Facts ofWindow(const WindowControl::Window& window, const WindowControl::Facts& facts) override;
    QList<Facts> children(const Facts& parent, qsizetype limit) override;
    QList<Value> values(const QList<Facts>& elements) override;
    Value value(const Element& element) override;
    void setValue(const Element& element, const Value& value) override;
    void press(const Element& element) override;

private:
    using Call = QDBusPendingCall;

    Call ask(const Element& element, const QString& interface, const QString& method,
        const QVariantList& arguments = {}) const;
    Call askProperty(const Element& element, const QString& interface, const QString& name) const;
    /// Nothing when the program refuses or is silent.
    std::optional<QVariant> answer(Call& call);
    /// The same, but throws.
    QVariant require(Call call, Failure refusal);
    Facts factsOf(const Element& element);
    QList<Facts> factsOf(const QList<Element>& elements);
    QList<Facts> factsOfPart(const QList<Element>& elements);
    QList<Element> childrenOf(
        const Facts& parent, qsizetype limit = std::numeric_limits<qsizetype>::max());
    QList<Element> applications(qint64 process);
    std::optional<Facts> find(
        const WindowControl::Window& window, const WindowControl::Facts& facts);
    Call askValue(const Facts& facts) const;
    std::optional<QString> textOf(const Element& element);
    /// From the lowest number to the highest. Fields for dates and times have the same for both.
    std::pair<double, double> range(const Element& element);
    bool isDate(const Facts& facts);
    QVariant perform(const Element& element, int action);
    void chooseTab(const Element& element);
    void setNumber(const Element& element, double number);
    void setText(const Facts& facts, const QString& text);
    bool isRead(
        const Facts& facts, const QString& before, const QString& text, const Value& earlier);
    QList<Value> valuesOfPart(const QList<Facts>& elements);

    QDBusConnection m_bus;
    // Goes from false to true in answer() and isn't set back. Without it, a hanging program would
    // cost the full five seconds for question after question.
    bool m_isSilent = false;
};

Facts BusElements::ofWindow(const WindowControl::Window& window, const WindowControl::Facts& facts)
{
    // Programs need a moment when nobody has asked them before.
    const auto longestStart = std::chrono::seconds(switchOnAccessibility() ? 1 : 0);
    // Lies outside the condition because the last search's find is needed after the wait.
    std::optional<Facts> found;
    constexpr auto pause = std::chrono::milliseconds(50);
    waitUntil(
        longestStart,
        [&] {
            found = find(window, facts);
            return found.has_value();
        },
        pause);
    // Silence is told apart from a window that merely isn't known to the bus. The latter gets bare
    // facts without an element, for which ask() sends nothing, so it has no children.
    if (!found && m_isSilent)
        throw AppError("WindowElements", NoAnswer, "The program doesn't answer");
    return found.value_or(Facts { .role = "AXWindow", .title = facts.title });
}

std::optional<Facts> BusElements::find(
    const WindowControl::Window& window, const WindowControl::Facts& facts)
{
    // Between a window's corner and that of its contents or shadow.
    constexpr int longestBorder = 100;
    // A window with the right title counts at any distance, an alert only close by. Of those that
    // count, the nearest wins, and of two equally near ones the first.
    std::optional<Facts> nearest;
    int shortest = 0;
    for (const auto& application : applications(window.process)) {
        for (const auto& candidate : factsOf(childrenOf({ .element = application }))) {
            // GTK calls a question "Question", whatever its window's title.
            const bool isNamed = candidate.title == facts.title;
            if (!isNamed && candidate.roleNumber != ATSPI_ROLE_ALERT)
                continue;
            constexpr quint32 onScreen = ATSPI_COORD_TYPE_SCREEN;
            auto call
                = ask(candidate.element, "org.a11y.atspi.Component", "GetExtents", { onScreen });
            const auto place = answer(call);
            // With the window at (200, 100) and the candidate at (210, 137) this is 10 + 37 = 47,
            // below the border. Without a place the distance is the largest number: an alert then
            // drops out, while a window with the right title can still be chosen.
            const auto distance = place
                ? (positionIn(*place) - facts.bounds.topLeft()).manhattanLength()
                : std::numeric_limits<int>::max();
            if ((isNamed || distance < longestBorder) && (!nearest || distance < shortest)) {
                nearest = candidate;
                shortest = distance;
            }
        }
    }
    return nearest;
}

QList<Facts> BusElements::children(const Facts& parent, qsizetype limit)
{
    return factsOf(childrenOf(parent, limit));
}

QList<Value> BusElements::values(const QList<Facts>& elements)
{
    return inParts(elements, [&](const QList<Facts>& part) { return valuesOfPart(part); });
}

QList<Value> BusElements::valuesOfPart(const QList<Facts>& elements)
{
    // Everything is asked before the first answer is awaited. The list has one entry for each
    // element, also for those without a value, so that the index fits both.
    QList<Call> calls;
    for (const auto& facts : elements)
        calls.append(askValue(facts));
    QList<Value> values;
    for (qsizetype index = 0; index < elements.size(); ++index) {
        const auto& facts = elements[index];
        values.append(valueOf(facts, answer(calls[index])));
        // The number of a date field says nothing useful, so its text takes the place. The further
        // questions this needs are sent for spin buttons only.
        if (const auto text = isDate(facts) ? textOf(facts.element) : std::nullopt)
            values.last() = *text;
    }
    return values;
}

std::optional<QString> BusElements::textOf(const Element& element)
{
    // From the first character to the end, which -1 stands for. A refusal gives nothing, while an
    // empty field gives an empty text.
    auto call = ask(element, textInterface, "GetText", { 0, -1 });
    const auto text = answer(call);
    return text ? std::optional(text->toString()) : std::nullopt;
}

std::pair<double, double> BusElements::range(const Element& element)
{
    // A missing answer becomes 0. When both are missing the range is 0 to 0, which callers treat
    // as no range.
    const auto end = [&](const char* name) {
        auto call = askProperty(element, valueInterface, name);
        return answer(call).value_or(QVariant()).toDouble();
    };
    return { end("MinimumValue"), end("MaximumValue") };
}

bool BusElements::isDate(const Facts& facts)
{
    if (facts.roleNumber != ATSPI_ROLE_SPIN_BUTTON)
        return false;
    // "31 Jan 2030" with a range of 0 to 0 is a date, "42" with the same range is a number. When
    // the text can't be read, "0" stands in and makes it a number.
    const auto [lowest, highest] = range(facts.element);
    // Web pages have fields for any number, too.
    return lowest >= highest && !numberIn(textOf(facts.element).value_or("0"));
}

Value BusElements::value(const Element& element)
{
    const auto facts = factsOf(element);
    // One element in gives one value out, so first() has something to take.
    const auto value = values({ facts }).first();
    // Has to come before the look at the value, because silence leaves that empty, too.
    if (m_isSilent)
        throw failure(NoAnswer);
    if (value.isNull())
        throw failure(NoValue);
    return value;
}

// Chooses by the kind of element: what can be checked is pressed, a number goes to setNumber(),
// the rest is written as text. A field for numbers that gets something else also ends in
// setText(), which checks the shape.
void BusElements::setValue(const Element& element, const Value& value)
{
    const auto facts = factsOf(element);
    if (isCheckable(facts.roleNumber)) {
        const auto wanted = value.boolean() ? value.boolean() : value.number();
        if (!wanted)
            throw failure(NotSettable);
        // Any number but 0 means checked, so 5 is compared as 1.
        const auto hasValue = [&](const Facts& facts) {
            return valueOf(facts, {}).number() == double(*wanted != 0);
        };
        // A press switches to the other state, so an element that already has the wanted one must
        // not be pressed.
        if (!hasValue(facts)) {
            press(element);
            requireChange([&] { return hasValue(factsOf(element)); });
        }
        return;
    }
    const auto number
        = isNumber(facts.roleNumber) && !isDate(facts) ? numberIn(value) : std::nullopt;
    if (number)
        setNumber(element, *number);
    else if (const auto text = writtenText(value))
        setText(facts, *text);
    else
        throw failure(NotSettable);
}

void BusElements::setNumber(const Element& element, double number)
{
    const auto [lowest, highest] = range(element);
    // Checked before anything is written: 150 in a range of 0 to 100 is refused. The negated form
    // also refuses a value that is no number at all. Without a real range there is nothing to
    // check against.
    if (lowest < highest && !(number >= lowest && number <= highest))
        throw failure(NotSettable);
    const auto before = value(element);
    require(ask(element, propertiesInterface, "Set",
                { valueInterface, "CurrentValue", QVariant::fromValue(QDBusVariant(number)) }),
        NotSettable);
    requireChange([&] {
        const auto after = value(element);
        // A program may round to its own steps, so a change to another number counts. The
        // comparison with the wanted one is for a field that held it before.
        return after != before || after.number() == number;
    });
}

void BusElements::setText(const Facts& facts, const QString& text)
{
    // Shadows nothing that matters outside: it reads the field anew at each call and throws when
    // that fails, so the comparisons below have a real text on both sides.
    const auto contents = [&] {
        const auto text = textOf(facts.element);
        if (!text)
            throw failure(m_isSilent ? NoAnswer : NotSettable);
        return *text;
    };
    // Needed for the shape, for noticing a change and for putting the old text back.
    const auto before = contents();
    // A field for numbers or dates shows any text, and forgets what it can't read when it is left.
    if (isNumber(facts.roleNumber) && shapeOf(before) != shapeOf(text))
        throw failure(NotSettable);
    // The number behind the text is noted before writing, because isRead() looks at whether it has
    // moved. Other fields don't need it.
    const auto earlier = isNumber(facts.roleNumber) ? value(facts.element) : Value();
    const auto write = [&](const QString& text) {
        const auto call
            = ask(facts.element, "org.a11y.atspi.EditableText", "SetTextContents", { text });
        if (!require(call, NotSettable).toBool())
            throw failure(NotSettable);
    };
    write(text);
    // Of a password only its length can be read.
    if (facts.roleNumber == ATSPI_ROLE_PASSWORD_TEXT)
        return;
    requireChange([&] {
        const auto after = contents();
        // "Hel" on the way to "Hello" is a text still coming in, so the wait goes on. A field that
        // keeps just the beginning ends in NotSettable.
        const bool isCut = after != text && text.startsWith(after);
        // Another text than the one wanted is accepted when it differs from before, since programs
        // may write it in their own way.
        return !isCut && (after != before || after == text);
    });
    if (isNumber(facts.roleNumber) && !isRead(facts, before, text, earlier)) {
        // The field would otherwise go on showing a text that the program hasn't taken over.
        write(before);
        throw failure(NotSettable);
    }
}

/// Fields for dates and numbers show any text until they are left.
bool BusElements::isRead(
    const Facts& facts, const QString& before, const QString& text, const Value& earlier)
{
    // Either the text means the same as before, so no change is to be expected, or the number
    // behind it must have moved.
    if (!isDate(facts))
        return plainForm(before) == plainForm(text) || value(facts.element) != earlier;
    // A date is read when the caret goes to another part of it.
    for (const auto place : { 0, int(text.size()) }) {
        auto call = ask(facts.element, textInterface, "SetCaretOffset", { place });
        // Waits until the caret has moved, so both moves are over before the text is read. A
        // refusal is ignored, since the comparison below decides.
        answer(call);
    }
    // The program may have written the date anew: "01 Feb 2030" still counts for "1 feb 2030".
    return plainForm(textOf(facts.element).value_or(QString())) == plainForm(text);
}

// Looks for an action by name, then for a button inside the button, and at last tries to choose a
// tab. An action that is found but answers no ends in NotPressable, without trying the next name.
void BusElements::press(const Element& element)
{
    auto question = askProperty(element, actionInterface, "NActions");
    const int count = answer(question).value_or(0).toInt();
    // From the name to the index that DoAction wants. Of two actions with the same name the later
    // one stays.
    QMap<QString, int> actions;
    for (int index = 0; index < count; ++index) {
        auto call = ask(element, actionInterface, "GetName", { index });
        actions.insert(answer(call).value_or(QVariant()).toString(), index);
    }
    // The second half are the words of browsers.
    for (const auto* name : { "click", "press", "Press", "Toggle", "toggle", "activate", "ShowMenu",
             "jump", "check", "uncheck", "select", "switch", "open", "clickAncestor" }) {
        const auto action = actions.constFind(name);
        if (action == actions.constEnd())
            continue;
        if (!perform(element, *action).toBool())
            throw failure(NotPressable);
        return;
    }
    // The buttons for menus of GTK 4 hold the one that can be clicked.
    const auto isButton
        = [](const Facts& facts) { return facts.roleNumber == ATSPI_ROLE_PUSH_BUTTON; };
    // Only a button is searched this way, and only among its direct children. The inner one goes
    // through the same steps from the start.
    if (const auto facts = factsOf(element); isButton(facts)) {
        const auto parts = factsOf(childrenOf(facts));
        const auto inner = std::ranges::find_if(parts, isButton);
        if (inner != parts.end())
            return press(inner->element);
    }
    chooseTab(element);
}

/// Those of GTK have no action.
void BusElements::chooseTab(const Element& element)
{
    // Keeps other elements without a known action from being selected in their parent.
    if (factsOf(element).roleNumber != ATSPI_ROLE_PAGE_TAB)
        throw failure(NotPressable);
    // A tab is chosen by its group, which wants to know the place among its children.
    const auto parent = require(askProperty(element, accessible, "Parent"), NotPressable);
    const auto group = elementIn(parent.value<QDBusArgument>());
    const auto place = require(ask(element, accessible, "GetIndexInParent"), NotPressable);
    const auto choice = ask(group, "org.a11y.atspi.Selection", "SelectChild", { place.toInt() });
    if (!require(choice, NotPressable).toBool())
        throw failure(NotPressable);
}

/// Programs with GTK 3 answer nothing more on the line that an action has come from until the
/// dialog that it opens has closed. So each gets a line of its own.
QVariant BusElements::perform(const Element& element, int action)
{
    auto call = ask({ element.service, "/org/a11y/atspi/accessible/root" },
        "org.a11y.atspi.Application", "GetApplicationBusAddress");
    // Connections are kept by name, so a fresh one keeps two actions apart.
    const auto name = uniqueId();
    const auto own
        = QDBusConnection::connectToPeer(answer(call).value_or(QVariant()).toString(), name);
    // Closes the line on every way out, also when require() throws.
    const auto end = qScopeGuard([&] { QDBusConnection::disconnectFromPeer(name); });
    // Programs with other toolkits have none to offer.
    const auto& line = own.isConnected() ? own : m_bus;
    // On a direct line there is no bus that could deliver by name, so the service stays empty.
    const auto message = question(own.isConnected() ? QString() : element.service, element.path,
        actionInterface, "DoAction", { action });
    return require(line.asyncCall(message, longestAnswer), NotPressable);
}

BusElements::Call BusElements::ask(const Element& element, const QString& interface,
    const QString& method, const QVariantList& arguments) const
{
    // The made-up error is of a kind that answer() doesn't take for silence, so an element without
    // a service doesn't mark the program as silent.
    if (m_isSilent || element.service.isEmpty())
        return Call::fromError(QDBusError(QDBusError::Failed, {}));
    return m_bus.asyncCall(
        question(element.service, element.path, interface, method, arguments), longestAnswer);
}

BusElements::Call BusElements::askProperty(
    const Element& element, const QString& interface, const QString& name) const
{
    return ask(element, propertiesInterface, "Get", { interface, name });
}

// Waits for the answer and notes when none came. A refusal leaves m_isSilent as it is, because a
// program that refuses is still there.
std::optional<QVariant> BusElements::answer(Call& call)
{
    call.waitForFinished();
    if (call.isError()) {
        const auto kind = call.error().type();
        m_isSilent = m_isSilent || kind == QDBusError::NoReply || kind == QDBusError::Timeout;
        return std::nullopt;
    }
    const auto value = call.reply().arguments().value(0);
    // Properties come wrapped in a variant, results of methods don't. Unwrapping here lets callers
    // treat both alike.
    return value.canConvert<QDBusVariant>() ? value.value<QDBusVariant>().variant() : value;
}

QVariant BusElements::require(Call call, Failure refusal)
{
    if (const auto value = answer(call))
        return *value;
    // Comes before the kinds of error: once the program is silent, ask() makes errors that would
    // look like an ordinary refusal.
    if (m_isSilent)
        throw failure(NoAnswer);
    switch (call.error().type()) {
    case QDBusError::ServiceUnknown:
    case QDBusError::UnknownObject: throw failure(Gone);
    case QDBusError::AccessDenied: throw failure(Refused);
    default: throw failure(refusal);
    }
}

Facts BusElements::factsOf(const Element& element)
{
    // The version for lists fills in blanks for an element that has gone. Asking for the role with
    // require() first makes that an error here.
    const auto role = require(ask(element, accessible, "GetRole"), NoValue).toUInt();
    auto facts = factsOf(QList<Element> { element }).first();
    facts.roleNumber = role;
    return facts;
}

QList<Facts> BusElements::factsOf(const QList<Element>& elements)
{
    return inParts(elements, [&](const QList<Element>& part) { return factsOfPart(part); });
}

QList<Facts> BusElements::factsOfPart(const QList<Element>& elements)
{
    struct Questions {
        Call role;
        Call title;
        Call identifier;
        Call state;
        Call childCount;
    };
    std::vector<Questions> questions;
    for (const auto& element : elements) {
        // Five questions for each element, sent before an answer is awaited. A full part of 500
        // elements therefore has 2500 open at once.
        questions.push_back({ ask(element, accessible, "GetRole"),
            askProperty(element, accessible, "Name"),
            askProperty(element, accessible, "AccessibleId"), ask(element, accessible, "GetState"),
            askProperty(element, accessible, "ChildCount") });
    }
    QList<Facts> all;
    for (size_t index = 0; index < questions.size(); ++index) {
        // The names follow the order of the fields in Questions, which has to fit the order in
        // which they are asked above.
        auto& [role, title, identifier, state, childCount] = questions[index];
        Facts facts { .element = elements[qsizetype(index)] };
        facts.roleNumber = answer(role).value_or(QVariant()).toUInt();
        facts.title = answer(title).value_or(QVariant()).toString();
        facts.identifier = answer(identifier).value_or(QVariant()).toString();
        const auto states = qdbus_cast<QList<uint>>(answer(state).value_or(QVariant()));
        // The states come as two words of 32 bits, the lower first: bit 8 of the second becomes
        // bit 40. The cast must come before the shift, or the upper half would be lost.
        facts.state = states.value(0) | quint64(states.value(1)) << 32;
        // Has to follow the lines above, because roleOf() gets the facts as filled in so far.
        facts.role = roleOf(facts);
        // A missing count must not become 0, or childrenOf() would take the element for empty
        // without asking.
        facts.childCount = answer(childCount).value_or(some).toInt();
        all.append(facts);
    }
    return all;
}

// Asks for the whole list when the count is modest, otherwise for the first children one by one.
// Refusals shorten the list or leave it empty, but don't throw.
QList<Element> BusElements::childrenOf(const Facts& parent, qsizetype limit)
{
    const auto& element = parent.element;
    auto count = parent.childCount;
    // Facts that haven't come from factsOf(), such as those made up from an element alone, may
    // lack a count.
    if (!count) {
        auto question = askProperty(element, accessible, "ChildCount");
        count = answer(question).value_or(some).toInt();
    }
    // A list of thousands has ten times as many cells, and each question takes its time.
    if (count == 0)
        return {};
    // A program makes all that it tells of. The billions of a spreadsheet fill the memory, and of a
    // long list only the beginning may be wanted.
    constexpr int most = 100'000;
    constexpr int many = 1000;
    constexpr qsizetype first = 500;
    // With a limit of 200, a parent of 800 is asked for its list, which is then cut, and one of
    // 5000 for 200 single children. Without a limit the 5000 come as a list, while of two million
    // just the first 500 are asked for.
    if (*count <= (limit <= first ? many : most)) {
        auto call = ask(element, accessible, "GetChildren");
        const auto children = answer(call);
        return children ? elementsIn(*children).mid(0, limit) : QList<Element>();
    }
    QList<Call> calls;
    for (int index = 0; index < std::min(limit, first); ++index)
        calls.append(ask(element, accessible, "GetChildAtIndex", { index }));
    QList<Element> children;
    for (auto& call : calls) {
        // A child that isn't answered is left out, so a place in the result needn't be the index
        // in the parent.
        if (const auto child = answer(call))
            children.append(elementIn(child->value<QDBusArgument>()));
    }
    return children;
}

QList<Element> BusElements::applications(qint64 process)
{
    // The registry's root has the running applications as its children.
    const auto all = childrenOf(
        { .element = { "org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root" } });
    QList<Call> processes;
    for (const auto& application : all) {
        // The bus itself knows which process is behind a name. It has to be the accessibility bus,
        // because the names are valid there.
        processes.append(m_bus.asyncCall(question("org.freedesktop.DBus", "/org/freedesktop/DBus",
            "org.freedesktop.DBus", "GetConnectionUnixProcessID", { application.service })));
    }
    QList<Element> found;
    for (qsizetype index = 0; index < all.size(); ++index) {
        // No answer gives 0, which doesn't fit the process of a window. Several applications of
        // one process are all kept.
        if (answer(processes[index]).value_or(QVariant()).toLongLong() == process)
            found.append(all[index]);
    }
    return found;
}

BusElements::Call BusElements::askValue(const Facts& facts) const
{
    if (isNumber(facts.roleNumber))
        return askProperty(facts.element, valueInterface, "CurrentValue");
    if (isText(facts.roleNumber))
        return ask(facts.element, textInterface, "GetText", { 0, -1 });
    // For other kinds no question is sent. The error becomes a missing answer, and valueOf() then
    // has the facts alone to go by.
    return Call::fromError(QDBusError(QDBusError::Failed, {}));
}

}

QList<Facts> WindowElements::shownChildren(const Facts& parent, qsizetype limit)
{
    // Comes before children(), so that a covered tab costs no questions.
    if (isCoveredTab(parent))
        return {};
    const auto all = children(parent, limit);
    // What can be chosen in a closed list counts, too.
    return parent.roleNumber == ATSPI_ROLE_COMBO_BOX ? all : withoutHidden(all);
}

// A new object starts without the mark of silence, so a program that hung before gets another
// chance. The connection to the bus is shared while it lasts.
std::unique_ptr<WindowElements> WindowElements::open() { return std::make_unique<BusElements>(); }
