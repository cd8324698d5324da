#pragma once

#include "Platform/Base/Queues/Disposable.h"

#include <QPointer>
#include <QWidget>

class SpinningProgressView;

/// A small spinner and a word that something is on its way.
class LoadingIndicatorView : public QWidget {
public:
    explicit LoadingIndicatorView(QWidget* parent = nullptr);

private:
    SpinningProgressView* m_spinner;
    DisposeBag m_disposeBag;
};

/// Shows a control, or in its place that its contents are still loading.
class FormFieldContainer : public QWidget {
public:
    explicit FormFieldContainer(QWidget* parent = nullptr);

    void setContent(QWidget* content);
    bool isLoading() const { return m_isLoading; }
    /// Keeps the keyboard focus for the control while that is hidden.
    void setLoading(bool isLoading);

private:
    LoadingIndicatorView* m_loadingView;
    QPointer<QWidget> m_contentView;
    bool m_isLoading = false;
};
