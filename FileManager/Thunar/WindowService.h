#pragma once

/// What the application may ask of Thunar's windows, beyond what Thunar itself offers.
namespace WindowService {

/// Offers it to the session, under the names that Thunar has on the bus.
void serve();

}
