/*
 * Sets Appearance against a settings portal on a session bus made for the test and checks that the
 * color scheme follows it. Portal offers the value in two ways, through Read() for whoever asks
 * and through the SettingChanged signal for whoever listens, so both the start and later changes
 * can be tried.
 */
#include "Platform/Desktop/Look/Appearance.h"
#include "Tests/Support/Patience.h"
#include "Tests/Support/SessionBus.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QTemporaryDir>
#include <QTest>

/// Plays the desktop's service for settings.
class Portal : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.portal.Settings")

public:
    explicit Portal(uint colorScheme)
        : m_colorScheme(colorScheme)
        , m_bus(QDBusConnection::connectToBus(QDBusConnection::SessionBus, "portal"))
    {
        m_bus.registerObject(path, this, QDBusConnection::ExportScriptableContents);
        m_bus.registerService("org.freedesktop.portal.Desktop");
    }

    void setColorScheme(uint colorScheme)
    {
        m_colorScheme = colorScheme;
        auto change
            = QDBusMessage::createSignal(path, "org.freedesktop.portal.Settings", "SettingChanged");
        change << "org.freedesktop.appearance"
               << "color-scheme" << QVariant::fromValue(QDBusVariant(m_colorScheme));
        m_bus.send(change);
    }

public Q_SLOTS:
    Q_SCRIPTABLE QDBusVariant Read(const QString&, const QString&)
    {
        // A variant inside a variant, as the real portal's Read() answers. The signal above
        // carries only one.
        return QDBusVariant(QVariant::fromValue(QDBusVariant(m_colorScheme)));
    }

private:
    static constexpr auto path = "/org/freedesktop/portal/desktop";

    uint m_colorScheme;
    QDBusConnection m_bus;
};

/// The windows are as light or dark as the desktop, from the start and whenever that changes.
class DesktopColorSchemeTest : public QObject {
    Q_OBJECT

private Q_SLOTS:
    void followsThePortal()
    {
        const QTemporaryDir data;
        // The bus must run before Portal, whose constructor connects to it. Declared earlier, it
        // also outlasts it.
        const SessionBus bus(data.path());
        Portal portal(1);

        auto& appearance = Appearance::shared();
        appearance.install();
        // 1 stands for dark and 2 for light. The value travels over the bus, hence the waiting.
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Dark);
        portal.setColorScheme(2);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Light);
        portal.setColorScheme(1);
        QTRY_COMPARE(appearance.scheme(), ColorScheme::Dark);
    }
};

QTEST_MAIN(DesktopColorSchemeTest)
#include "DesktopColorSchemeTest.moc"
