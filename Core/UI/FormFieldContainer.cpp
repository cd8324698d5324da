#include "Core/UI/FormFieldContainer.h"

#include "Common/Views/Label.h"
#include "Common/Views/ProgressIndicators.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/Appearance.h"

#include <QAccessible>
#include <QGridLayout>

LoadingIndicatorView::LoadingIndicatorView(QWidget* parent)
    : QWidget(parent)
    , m_spinner(new SpinningProgressView({ 16, 16 }))
{
    m_spinner->setFixedSize(16, 16);
    Appearance::shared()
        .schemes()
        .subscribe([this](ColorScheme scheme) {
            m_spinner->setColor(SystemColor(SystemColor::SecondaryLabel).color(scheme));
        })
        .disposedBy(m_disposeBag);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(6);
    layout->addWidget(m_spinner);
    layout->addWidget(
        new Label(localized("加载中..."), 12, QFont::Normal, SystemColor::SecondaryLabel));
    layout->addStretch();
    m_spinner->startAnimation();
}

FormFieldContainer::FormFieldContainer(QWidget* parent)
    : QWidget(parent)
    , m_loadingView(new LoadingIndicatorView)
{
    // It has the keys only while it loads.
    setProperty(accessibleRoleProperty, QAccessible::StaticText);
    setAccessibleName(localized("加载中..."));
    auto* layout = new QGridLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_loadingView, 0, 0);
    m_loadingView->hide();
}

void FormFieldContainer::setContent(QWidget* content)
{
    delete m_contentView;
    m_contentView = content;
    // The row stays as high as it is while the control is hidden.
    auto policy = content->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    content->setSizePolicy(policy);
    static_cast<QGridLayout*>(layout())->addWidget(content, 0, 0);
    content->setHidden(m_isLoading);
}

void FormFieldContainer::setLoading(bool isLoading)
{
    m_isLoading = isLoading;
    // Otherwise Qt would move on, and the next keys would land in another field.
    if (isLoading && m_contentView && window()->focusWidget() == m_contentView) {
        setFocusPolicy(Qt::StrongFocus);
        setFocus();
    }
    m_loadingView->setVisible(isLoading);
    if (!m_contentView)
        return;
    m_contentView->setHidden(isLoading);
    if (isLoading)
        return;
    if (window()->focusWidget() == this)
        m_contentView->setFocus();
    setFocusPolicy(Qt::NoFocus);
}
