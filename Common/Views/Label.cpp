#include "Common/Views/Label.h"

#include "Platform/Desktop/Appearance.h"

Label::Label(const QString& text, double fontSize, QFont::Weight weight, SystemColor color)
    : QLabel(text)
    , m_textColor(color)
{
    setTextFormat(Qt::PlainText);
    setFont(Appearance::font(fontSize, weight));
    Appearance::shared()
        .schemes()
        .subscribe([this](ColorScheme) { applyTextColor(); })
        .disposedBy(m_disposeBag);
}

void Label::setTextColor(SystemColor color)
{
    m_textColor = color;
    applyTextColor();
}

void Label::applyTextColor()
{
    auto palette = this->palette();
    palette.setColor(QPalette::Active, QPalette::WindowText, m_textColor.color());
    palette.setColor(QPalette::Inactive, QPalette::WindowText, m_textColor.color());
    setPalette(palette);
}
