#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <QWidget>

class HelpButton;
class Label;
class QCheckBox;
class QLineEdit;
class QPushButton;
class SeparatorLine;

/// Base of the editors' views, with a factory for each control they use. A subclass's own
/// constructor calls `setupUI()` and then `setupBindings()`.
class BaseView : public QWidget {
    Q_OBJECT
public:
    enum class Bezel { Rounded, Inline };

    explicit BaseView(QWidget* parent = nullptr);

protected:
    virtual void setupUI() { }
    virtual void setupBindings() { }

    virtual Label* makeLabel(
        const QString& text, double fontSize = 12, QFont::Weight weight = QFont::Normal);
    virtual QLineEdit* makeTextField(const QString& placeholder = {}, double fontSize = 12);
    virtual QCheckBox* makeCheckbox(const QString& title, double fontSize = 12);
    virtual QPushButton* makeButton(
        const QString& title, Bezel bezel = Bezel::Rounded, double fontSize = 12);
    virtual SeparatorLine* makeSeparator();
    virtual HelpButton* makeHelpButton(const QString& message);
    virtual Label* makeSectionHeader(const QString& text);

    /// What the view follows for as long as it lives.
    DisposeBag disposeBag;
};
