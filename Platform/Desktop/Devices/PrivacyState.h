#pragma once

#include "Platform/Base/Queues/Rx.h"
#include "Platform/Base/Service.h"

enum class LocationAuthorization { NotDetermined, Restricted, Denied, WhenInUse, Always };
enum class BluetoothState { Unknown, Resetting, Unsupported, Unauthorized, PoweredOff, PoweredOn };

/// What the desktop lets the application do: a thing is granted when the service behind it works.
/// From any thread; changes arrive on the main thread.
class PrivacyState : public Service<PrivacyState> {
public:
    /// Reading and sending the keys and clicks of other programs.
    virtual RxStateProjection<bool> accessibility() = 0;
    virtual RxStateProjection<bool> screenRecording() = 0;
    virtual RxStateProjection<LocationAuthorization> location() = 0;
    /// Unknown until the Bluetooth service has answered.
    virtual RxStateProjection<BluetoothState> bluetooth() = 0;

    static PrivacyState& real();
};
