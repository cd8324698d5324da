#pragma once

#include "Common/Views/ViewController.h"

class QTextEdit;

/// The names and licences of the libraries in the program.
class AcknowledgmentsViewController : public ViewController {
    Q_OBJECT
protected:
    QWidget* makeView() override;
    void viewDidLoad() override;

private:
    void loadAcknowledgments();

    QTextEdit* m_text = nullptr;
};
