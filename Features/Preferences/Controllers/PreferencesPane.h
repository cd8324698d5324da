#pragma once

#include "Common/Views/Label.h"
#include "Common/Views/ViewController.h"

#include <QHash>

class QBoxLayout;
class QCheckBox;
class QPushButton;

/// A pane of the settings window: a column of controls, in which each stands below the one before.
/// It shows the stored settings, anew after a backup has been restored.
class PreferencesPane : public ViewController {
    Q_OBJECT
public:
    /// The height that the whole column takes in the window.
    int height();
    static constexpr int width = 480;

protected:
    QWidget* makeView() override;
    void viewDidLoad() override;

    /// Fills the column.
    virtual void setupUI() = 0;
    /// Never counts as an act of the user.
    virtual void loadSettings() { }
    /// For settings beside the database: tells when they can't be stored.
    bool store(const std::function<void()>& setting);

    // The first number is the distance from what stands above.
    void add(int distance, QWidget* control, int indent = 0);
    /// Next to each other from the left; a null pointer takes the room that is left.
    void addRow(int distance, int spacing, const QList<QWidget*>& controls);
    Label* addText(int distance, const QString& text,
        SystemColor color = SystemColor::SecondaryLabel, int indent = 0);
    QCheckBox* addCheckBox(int distance, const QString& title, const QString& help, int indent = 0,
        SystemColor helpColor = SystemColor::SecondaryLabel);
    void setHelp(QCheckBox* checkBox, const QString& help);
    void addSeparator();

    static Label* makeTitle(const QString& text);
    static QPushButton* makeButton(const QString& title);

    DisposeBag disposeBag;

private:
    /// Then shows what holds now.
    void tellNotStored(const QString& reason);

    QBoxLayout* m_column = nullptr;
    QHash<QCheckBox*, Label*> m_helps;
    bool m_isTelling = false;
};
