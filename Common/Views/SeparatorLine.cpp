#include "Common/Views/SeparatorLine.h"

#include "Platform/Desktop/Look/SystemColor.h"

#include <QPainter>

void SeparatorLine::paintEvent(QPaintEvent*)
{
    QPainter(this).fillRect(rect(), SystemColor(SystemColor::Separator).color());
}
