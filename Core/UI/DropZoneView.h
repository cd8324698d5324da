#pragma once

#include <functional>
#include <QStringList>
#include <QWidget>

class IconView;
class Label;

/// Takes files that are dropped on it, or chosen after a click.
class DropZoneView : public QWidget {
public:
    struct Options {
        QString placeholder;
        /// File-name extensions in any case; none takes every file.
        QStringList allowedTypes = {};
        bool allowMultiple = false;
        int height = 80;
    };
    explicit DropZoneView(const Options& options, QWidget* parent = nullptr);

    /// In the order chosen.
    const QStringList& files() const { return m_files; }
    void setFiles(const QStringList& files);
    /// While it holds no files: grows where its hint needs more height at this width.
    void fitHint(int width);

    /// Those of the paths that a drop would take.
    QStringList acceptedPaths(const QStringList& paths) const;
    void clickToSelect();

    std::function<void(const QStringList& files)> onFilesChanged;

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    /// Joins the others or takes their place.
    void takeFiles(const QStringList& files);
    void tellOfOthers(const QStringList& dropped, const QStringList& accepted);
    void updateFileList();
    void showFileNames();
    void setHighlighted(bool isHighlighted);

    const Options m_options;
    QStringList m_files;
    bool m_isHighlighted = false;

    IconView* m_iconView;
    Label* m_messageLabel;
    Label* m_fileListLabel;
};
