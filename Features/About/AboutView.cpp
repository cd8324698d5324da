#include "Features/About/AboutView.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Bundle.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Images/Pictures.h"

#include <QVBoxLayout>

AboutView::AboutView(QWidget* parent)
    : QWidget(parent)
{
    const auto entry
        = [](const char* key) { return Bundle::main().setting(key).value_or(QString()); };
    auto* version = new Label(localized("版本 %1$@ (%2$@)", entry("CFBundleShortVersionString"),
                                  entry("CFBundleVersion")),
        13, QFont::Normal, SystemColor::SecondaryLabel);
    version->setTextInteractionFlags(Qt::TextSelectableByMouse);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(40, 28, 40, 28);
    layout->setSpacing(0);
    layout->addStretch();
    layout->addWidget(new IconView(Pictures::icon("AppIcon"), 96), 0, Qt::AlignHCenter);
    layout->addSpacing(14);
    layout->addWidget(new Label(entry("CFBundleName"), 18, QFont::DemiBold), 0, Qt::AlignHCenter);
    layout->addSpacing(4);
    layout->addWidget(version, 0, Qt::AlignHCenter);
    layout->addStretch();
}
