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
    m_loadingView->setProperty(accessibleRoleProperty, QAccessible::StaticText);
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
    // Several fields may load at the same time.
    if (m_contentView)
        m_loadingView->setAccessibleName(
            m_contentView->accessibleName() + ": " + localized("加载中..."));
    auto* hidden = isLoading ? m_contentView.get() : m_loadingView;
    auto* shown = isLoading ? m_loadingView : m_contentView.get();
    const auto hasKeys = hidden && window()->focusWidget() == hidden;
    // Tab passes it by: what is typed there would be lost.
    m_loadingView->setFocusPolicy(isLoading ? Qt::ClickFocus : Qt::NoFocus);
    if (shown)
        shown->show();
    // Otherwise Qt would move on, and the next keys would land in another field. The page stays
    // where the user may have scrolled meanwhile.
    if (shown && hasKeys)
        shown->setFocus(Qt::NoFocusReason);
    if (hidden)
        hidden->hide();
}
