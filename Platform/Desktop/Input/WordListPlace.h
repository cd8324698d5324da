#pragma once

#include <QObject>
#include <QTransform>

/// Keeps the list of words that IBus offers beside the text, also in enlarged windows. Qt 6.4 tells
/// IBus where the text would be without the enlargement.
class WordListPlace : public QObject {
    Q_OBJECT
public:
    WordListPlace();

private:
    void correct();

    /// From the field to its window, as Qt has set it.
    QTransform m_inWindow;
    QTransform m_corrected;
};
