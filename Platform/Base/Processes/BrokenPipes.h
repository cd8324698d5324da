#pragma once

/// From now on, who writes to a program that has ended gets an error; otherwise the system ends the
/// writing process. May be called more than once.
void surviveBrokenPipes();
