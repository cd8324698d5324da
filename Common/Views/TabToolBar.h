#pragma once

#include <QActionGroup>
#include <QToolBar>

/// The large toolbar of a window: entries that switch its tabs, and others at the far end.
class TabToolBar : public QToolBar {
    Q_OBJECT
public:
    explicit TabToolBar(int pictureSize, QWidget* parent = nullptr);

    void addTab(const QIcon& picture, const QString& label);
    /// An entry at the far end that leaves the chosen tab as it is.
    QAction* addFarEntry(const QIcon& picture, const QString& label);

    /// Marks the tab; nobody is told.
    void selectTab(int index);

Q_SIGNALS:
    void tabChosen(int index);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void widen(QAction* entry);

    QActionGroup m_tabs { nullptr };
    bool m_hasFarEntries = false;
    bool m_isMarking = false;
};
