/*
 * Answers file and colour panels without showing them. Prepared file answers wait in a queue, from
 * which each panel takes the oldest, and the completion runs before present() returns. A mutex
 * guards the queue and the record of file panels, so threads can share them.
 */
#pragma once

#include "Platform/Desktop/Dialogs/ColorPanel.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Tests/Support/Substitute.h"

#include <deque>
#include <mutex>
#include <QList>

/// Chooses in file panels in the user's place, and keeps what was asked. A panel without a prepared
/// answer is cancelled.
class ScriptedFilePanels : public FilePanelPresenter {
public:
    void chooseNext(const QStringList& paths)
    {
        std::scoped_lock lock(m_mutex);
        m_answers.push_back(paths);
    }
    QList<FilePanel> asked() const
    {
        std::scoped_lock lock(m_mutex);
        return m_asked;
    }

    void present(const FilePanel& panel, QWidget*, FilePanel::Completion completion) override
    {
        QStringList paths;
        {
            std::scoped_lock lock(m_mutex);
            m_asked << panel;
            if (!m_answers.empty()) {
                paths = m_answers.front();
                m_answers.pop_front();
            }
        }
        // Called without the lock, since the completion may present the next panel or prepare an
        // answer, and both lock the same mutex.
        completion(paths);
    }

private:
    mutable std::mutex m_mutex;
    std::deque<QStringList> m_answers;
    QList<FilePanel> m_asked;
    // Declared last, so it is built after the members that a panel needs and destroyed before
    // them.
    Substitute<FilePanelPresenter> m_substitute { *this };
};

/// Picks this colour in every colour panel.
class ScriptedColorPanels : public ColorPanelPresenter {
public:
    explicit ScriptedColorPanels(const QColor& color)
        : m_color(color)
    {
    }

    void present(const ColorPanel&, QWidget*, ColorPanel::Completion completion) override
    {
        completion(m_color);
    }

private:
    const QColor m_color;
    Substitute<ColorPanelPresenter> m_substitute { *this };
};
