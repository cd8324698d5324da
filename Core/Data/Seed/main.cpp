#include "Core/Data/AppDatabase.h"

#include <cstdio>

/// Part of the build: writes the database that new users begin with.
int main(int argumentCount, char** arguments)
{
    if (argumentCount != 2) {
        std::fputs("Usage: SeedWriter FILE\n", stderr);
        return 2;
    }
    try {
        AppDatabase::createSeed(QString::fromLocal8Bit(arguments[1]));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
