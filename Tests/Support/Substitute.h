#pragma once

#include "Platform/Base/Service.h"

/// Puts a double in the place of a service's `shared()`, until the end of this object's scope.
template <class Interface> class Substitute {
public:
    explicit Substitute(Interface& substitute)
        : m_previous(Service<Interface>::s_substitute.exchange(&substitute))
    {
    }
    ~Substitute() { Service<Interface>::s_substitute = m_previous; }
    Substitute(const Substitute&) = delete;
    Substitute& operator=(const Substitute&) = delete;

private:
    Interface* m_previous;
};
