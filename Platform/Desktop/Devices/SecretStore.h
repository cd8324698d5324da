#pragma once

#include "Platform/Base/AppError.h"
#include "Platform/Base/Service.h"

#include <optional>

/// Why the user's keyring gave or took nothing. The code is the number that callers tell.
class SecretStoreError : public AppError {
public:
    enum Code { Unavailable = -25291, Locked = -25308 };

    explicit SecretStoreError(Code code);
};

/// The user's keyring, which keeps texts encrypted. Each has a service and an account. A locked
/// keyring asks for its password first. From any thread but the main one, since it may wait for the
/// user; failures are thrown as SecretStoreError.
class SecretStore : public Service<SecretStore> {
public:
    /// Replaces an earlier text.
    virtual void set(const QString& service, const QString& account, const QString& secret) = 0;
    virtual std::optional<QString> get(const QString& service, const QString& account) = 0;
    /// Nothing happens when there is none.
    virtual void remove(const QString& service, const QString& account) = 0;
    /// Those of all accounts.
    virtual void removeAll(const QString& service) = 0;
    /// Never asks for a password.
    virtual bool has(const QString& service, const QString& account) = 0;

    static SecretStore& real();
};
