#pragma once

#include <QString>

/// Puts the helper of one bundle into its place on this machine and starts it. Needs root; the
/// first failing step throws an AppError.
class HelperInstallation {
public:
    /// `programs` is the folder that the helper lies in.
    explicit HelperInstallation(QString programs);

    void run();

private:
    void checkBundle() const;
    /// This very helper runs, and only has to know the caller.
    bool servesOthers() const;
    void installProgram() const;
    void permitClient() const;
    void startJob() const;
    void installLaunchdList() const;

    QString m_programs;
    QString m_contents;
    QString m_application;
};
