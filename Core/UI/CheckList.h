#pragma once

#include <functional>
#include <QListWidget>

/// A list with a check mark for each item. A click anywhere in a row or Space changes it.
class CheckList : public QListWidget {
public:
    CheckList(const QStringList& items, const QList<int>& checked);

    /// High enough for all rows, but not higher than this.
    int heightFor(int greatest) const;

    /// Gets the positions of all checked items, in their order.
    std::function<void(const QList<int>& positions)> onChange;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void toggle(int position);
};
