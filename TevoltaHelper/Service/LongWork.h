#pragma once

#include <atomic>
#include <QString>

/// A copy, move or deletion that can be called off, as long as this lives. Who asks for that names
/// the path as it was given: the target, or the item that is deleted.
class LongWork {
public:
    explicit LongWork(const QString& path);
    ~LongWork();
    LongWork(const LongWork&) = delete;
    LongWork& operator=(const LongWork&) = delete;

    bool goesOn() const { return !m_isCalledOff; }
    static void callOff(const QString& path);

private:
    const QString m_path;
    std::atomic<bool> m_isCalledOff = false;
};
