#pragma once

#include <atomic>

/// A service of the platform that a test can put its own in place of.
///
/// ```
/// class Pasteboard : public Service<Pasteboard> {
/// public:
///     virtual QString text() const = 0;
///     static Pasteboard& real();      // made on first use, never destroyed
/// };
/// Pasteboard::shared().text();
/// ```
template <class Interface> class Service {
public:
    static Interface& shared()
    {
        auto* substitute = s_substitute.load();
        return substitute ? *substitute : Interface::real();
    }

    virtual ~Service() = default;

private:
    template <class> friend class Substitute;

    inline static std::atomic<Interface*> s_substitute = nullptr;
};
