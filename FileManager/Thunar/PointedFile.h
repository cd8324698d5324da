#pragma once

/// Other programs can have the file under a point selected, as Thunar's own right click does before
/// its menu opens.
namespace PointedFile {

/// Offers this to the session, under the names that Thunar has on the bus.
void serve();

}
