#pragma once

#include <QWidget>

/// The program's icon, name, version and build.
class AboutView : public QWidget {
    Q_OBJECT
public:
    explicit AboutView(QWidget* parent = nullptr);
};
