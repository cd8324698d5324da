#pragma once

#include <memory>
#include <QString>

/// A path that one copy or move has for itself as long as this lives: a second one neither chooses
/// the same name nor takes the same item away.
class PathClaim {
public:
    explicit PathClaim(const QString& path);
    ~PathClaim();
    PathClaim(const PathClaim&) = delete;
    PathClaim& operator=(const PathClaim&) = delete;

    /// False when another one has it.
    bool isGranted() const { return m_isGranted; }
    const QString& path() const { return m_path; }

    /// The wanted path, or one with a number where something lies or another copy will. The item is
    /// what comes there.
    static std::unique_ptr<PathClaim> ofFreeName(const QString& wanted, const QString& item = {});

private:
    const QString m_path;
    const bool m_isGranted;
};
