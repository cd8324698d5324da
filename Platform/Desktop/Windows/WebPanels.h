#pragma once

#include "Platform/Base/Queues/Outcome.h"
#include "Platform/Base/Service.h"

#include <functional>
#include <memory>
#include <QString>

/// Windows with a web page. They belong to a program of their own, which runs while there are any.
/// On the main thread.
class WebPanels : public Service<WebPanels> {
public:
    struct Options {
        QString title = {};
        /// Of the page, in logical pixels.
        double width = 800;
        double height = 600;
        /// The lower left corner, counted from that of the primary screen. The window lies in the
        /// middle unless both are given.
        std::optional<double> x = {};
        std::optional<double> y = {};
        bool isResizable = true;
        bool isClosable = true;
        /// The address comes before the HTML text; without both the page is empty.
        std::optional<QString> url = {};
        std::optional<QString> html = {};
        /// The folder for what its pages keep. Panels with another one don't see it, and without
        /// one nothing is kept.
        QString storage = {};
    };
    struct Events {
        std::function<void()> opened;
        /// A load has ended, well or not.
        std::function<void()> loaded;
        /// By its user, or with the program. Nothing follows.
        std::function<void()> closed;
        /// Its user has begun to write something in the page that was loaded last.
        std::function<void()> written = [] {};
    };

    /// One window; it closes with this object.
    class Panel {
    public:
        /// The script's value as text; nothing for none.
        using Done = std::function<void(const Outcome<std::optional<QString>>&)>;

        virtual ~Panel() = default;
        virtual void load(const QString& url) = 0;
        virtual void show(const QString& html) = 0;
        /// After the load that is under way. Calls back once, at the latest when the panel closes.
        virtual void evaluate(const QString& script, Done done) = 0;
        /// Closes it, or leaves that to its user when they have used it.
        virtual void leaveToUser() = 0;
        /// Leaves it open, with a button that closes it.
        virtual void letUserClose() = 0;
    };

    /// Throws when there is no program for it.
    virtual std::unique_ptr<Panel> open(const Options& options, Events events) = 0;
    virtual bool isAnyOpen() const = 0;

    static WebPanels& real();

    /// Does this program show our panels?
    static bool isProgram(const QString& executable);
    /// A whole address with its scheme.
    static bool isAddress(const QString& text);
};
