#pragma once

#include "Platform/Base/Values/Value.h"
#include "Tests/Support/HttpServer.h"

#include <chrono>

/// A plugin store on this machine. It offers the plugins that lie in a folder, signed with the key
/// of this build, and reads them anew for each request. A file `store.json` beside them holds
/// members by plugin id, which add to a listing, replace its members or make one.
class StoreServer {
public:
    enum class Fault { None, Status, Code, Data, Entry, Text, Silence, Cut };
    struct Options {
        int port = 0;
        /// For each package.
        std::chrono::milliseconds packageTime { 0 };
        Fault fault = Fault::None;
        bool isSigning = true;
        /// Gets a line for each request.
        std::function<void(const QString&)> log = {};
    };

    explicit StoreServer(QString folder)
        : StoreServer(std::move(folder), Options())
    {
    }
    StoreServer(QString folder, Options options);

    /// What the client needs.
    QString address() const { return m_server.url("/store"); }

private:
    using Request = HttpServer::Request;
    using Answer = HttpServer::Answer;

    Answer answer(const Request& request) const;
    Answer dataFor(const Request& request) const;
    Answer fileFor(const QString& path) const;
    Value::List listings(const QString& language) const;
    Value::List updates(const Value& installed, const QString& language) const;

    const QString m_folder;
    const Options m_options;
    HttpServer m_server;
};
