#pragma once

#include <QIcon>
#include <QWidget>

/// A picture, a title and a sentence in the middle, for places that have nothing else to show.
class MessageView : public QWidget {
    Q_OBJECT
public:
    MessageView(const QIcon& picture, const QString& title, const QString& sentence,
        QWidget* parent = nullptr);
};
