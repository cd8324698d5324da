#include "Platform/Desktop/Input/TextTyping.h"

#include "Platform/Base/Processes/ProcessFacts.h"
#include "Platform/Base/Values/Characters.h"
#include "Platform/Desktop/Input/XKeyboard.h"
#include "Platform/Desktop/Windows/WindowReader.h"

#include <array>
#include <mutex>
#include <QMap>
#include <thread>
#include <unistd.h>
#include <xcb/xtest.h>

namespace {

constexpr xcb_keysym_t returnKey = 0xff0d;
constexpr xcb_keysym_t tabKey = 0xff09;
constexpr xcb_keysym_t shiftKey = 0xffe1;
constexpr xcb_keysym_t capsLockKey = 0xffe5;

/// Nothing for control characters, which no key writes.
std::optional<xcb_keysym_t> symbolOf(char32_t character)
{
    if (character == '\n')
        return returnKey;
    if (character == '\t')
        return tabKey;
    if (character < ' ' || (character >= 0x7f && character < 0xa0))
        return std::nullopt;
    constexpr xcb_keysym_t unicode = 0x01000000;
    return character <= 0xff ? character : unicode + character;
}

/// Tells which process has borrowed which keys. A killed one can't give them back, so the next that
/// types does.
class BorrowedKeys {
public:
    explicit BorrowedKeys(const XDisplay& display)
        : m_display(display)
    {
        const auto note = display.property(display.root(), name);
        if (note.isEmpty() || ProcessFacts::startTime(note.first()))
            return;
        for (const auto key : note.sliced(1))
            setSymbol(xcb_keycode_t(key), XCB_NO_SYMBOL);
        write({});
    }

    bool isEmpty() const { return m_keys.isEmpty(); }
    qsizetype count() const { return m_keys.size(); }
    std::optional<xcb_keycode_t> keyFor(xcb_keysym_t symbol) const
    {
        const auto key = m_keys.constFind(symbol);
        return key == m_keys.constEnd() ? std::nullopt : std::optional(*key);
    }

    void borrow(xcb_keycode_t key, xcb_keysym_t symbol)
    {
        m_keys.insert(symbol, key);
        QList<quint32> note { quint32(getpid()) };
        for (const auto borrowed : std::as_const(m_keys))
            note.append(borrowed);
        write(note);
        setSymbol(key, symbol);
    }

    void giveBack()
    {
        for (const auto key : std::as_const(m_keys))
            setSymbol(key, XCB_NO_SYMBOL);
        m_keys.clear();
        write({});
    }

private:
    static constexpr auto name = "_TEVOLTA_BORROWED_KEYS";

    void setSymbol(xcb_keycode_t key, xcb_keysym_t symbol) const
    {
        // With one alone a capital would want Shift.
        const std::array withAndWithoutShift { symbol, symbol };
        xcb_change_keyboard_mapping(m_display.connection(), 1, key, 2, withAndWithoutShift.data());
    }

    void write(const QList<quint32>& note) const
    {
        xcb_change_property(m_display.connection(), XCB_PROP_MODE_REPLACE, m_display.root(),
            m_display.atom(name), XCB_ATOM_CARDINAL, 32, quint32(note.size()), note.constData());
    }

    const XDisplay& m_display;
    /// By what they give.
    QMap<xcb_keysym_t, xcb_keycode_t> m_keys;
};

/// Types one text. Keys that give nothing are borrowed for what the layout lacks.
class Typist {
public:
    explicit Typist(const XDisplay& display)
        : m_display(display)
        , m_hasInputMethod(!display.property(display.root(), "XIM_SERVERS").isEmpty())
        , m_borrowed(display)
        , m_keyboard(display)
        , m_shift(m_keyboard.keyCode(shiftKey).value_or(0))
        , m_free(m_keyboard.freeKeys())
        , m_capsLock(isCapsLockOn() ? m_keyboard.keyCode(capsLockKey) : std::nullopt)
    {
        if (m_capsLock)
            tap(*m_capsLock);
    }

    ~Typist()
    {
        if (!m_borrowed.isEmpty())
            giveBack();
        if (m_capsLock)
            tap(*m_capsLock);
        // What the server hasn't heard when the connection closes is lost, and a key stays
        // borrowed.
        m_display.pointer();
    }

    void type(const QString& character)
    {
        // The line break of Windows is one character, and one press.
        const auto text = character == "\r\n" || character == "\r" ? "\n" : character;
        // As if nobody held Shift, Ctrl, Alt or Super.
        // They are likelier let go in the middle of a text than of a single press.
        constexpr auto longestShortcut = std::chrono::seconds(1);
        const auto held = m_keyboard.modifiersAfterShortcut(longestShortcut);
        for (const auto key : held)
            fake(XCB_KEY_RELEASE, key);
        for (const auto codePoint : text.toUcs4()) {
            const auto symbol = symbolOf(codePoint);
            const auto press = symbol ? pressFor(*symbol) : std::nullopt;
            if (press)
                this->press(*press);
        }
        for (const auto key : held)
            fake(XCB_KEY_PRESS, key);
        xcb_flush(m_display.connection());
        // A key that comes while the window still asks an input method about the one before can
        // overtake it.
        std::this_thread::sleep_for(std::chrono::milliseconds(m_hasInputMethod ? 30 : 10));
    }

private:
    using Press = XKeyboard::Press;

    std::optional<Press> pressFor(xcb_keysym_t symbol)
    {
        if (const auto press = m_keyboard.press(symbol))
            return press;
        if (const auto key = m_borrowed.keyFor(symbol))
            return Press { *key, false };
        if (m_free.isEmpty())
            return std::nullopt;
        // A window looks a key up when it gets round to it, so no key changes its meaning before.
        if (m_borrowed.count() == m_free.size())
            giveBack();
        const auto key = m_free[m_borrowed.count()];
        m_borrowed.borrow(key, symbol);
        return Press { key, false };
    }

    void press(const Press& press) const
    {
        if (press.needsShift)
            fake(XCB_KEY_PRESS, m_shift);
        tap(press.key);
        if (press.needsShift)
            fake(XCB_KEY_RELEASE, m_shift);
    }

    void tap(xcb_keycode_t key) const
    {
        // The key of the shortcut that was just used may still be down, and another press of it
        // would be lost.
        fake(XCB_KEY_RELEASE, key);
        fake(XCB_KEY_PRESS, key);
        fake(XCB_KEY_RELEASE, key);
    }

    bool isCapsLockOn() const
    {
        const auto pointer = m_display.pointer();
        return pointer && pointer->mask & XCB_MOD_MASK_LOCK;
    }

    void fake(quint8 type, xcb_keycode_t key) const
    {
        xcb_test_fake_input(
            m_display.connection(), type, key, XCB_CURRENT_TIME, m_display.root(), 0, 0, 0);
    }

    void giveBack()
    {
        waitForReader();
        m_borrowed.giveBack();
    }

    /// Until the window in use has read all that was typed so far.
    void waitForReader() const
    {
        xcb_flush(m_display.connection());
        const auto window = m_display.activeWindow();
        if (!window || !WindowReader::hasReadAll(m_display, window, TextTyping::longestReading))
            std::this_thread::sleep_for(TextTyping::longestReading);
        // An input method gets the keys from the window, and gives back those it has no use for.
        constexpr auto wayBack = std::chrono::milliseconds(100);
        if (m_hasInputMethod)
            std::this_thread::sleep_for(wayBack);
    }

    const XDisplay& m_display;
    const bool m_hasInputMethod;
    BorrowedKeys m_borrowed;
    const XKeyboard m_keyboard;
    const xcb_keycode_t m_shift;
    const QList<xcb_keycode_t> m_free;
    /// Switched off meanwhile.
    const std::optional<xcb_keycode_t> m_capsLock;
};

}

bool TextTyping::type(const QString& text, const std::function<bool()>& goesOn)
{
    if (text.isEmpty())
        return true;
    // Two texts at once would borrow the same keys.
    static std::timed_mutex mutex;
    std::unique_lock lock(mutex, std::defer_lock);
    while (!lock.try_lock_for(std::chrono::milliseconds(100))) {
        if (!goesOn())
            return true;
    }
    const auto display = XDisplay::open();
    if (!display || !display->has(xcb_test_id))
        return false;
    Typist typist(*display);
    const Characters characters(text);
    for (qsizetype number = 0; number < characters.count() && goesOn(); ++number)
        typist.type(characters.at(number));
    return true;
}
