/*
 * Gives out privacy states that a test sets by hand. Each getter returns a projection of a public
 * state, so the test writes to the state and the code under test reads through the interface.
 */
#pragma once

#include "Platform/Desktop/Devices/PrivacyState.h"
#include "Tests/Support/Substitute.h"

/// What the desktop allows, as a test sets it.
class ScriptedPrivacy : public PrivacyState {
public:
    RxStateProjection<bool> accessibility() override { return isAccessible.projection(); }
    RxStateProjection<bool> screenRecording() override { return isRecorded.projection(); }
    RxStateProjection<LocationAuthorization> location() override { return place.projection(); }
    RxStateProjection<BluetoothState> bluetooth() override { return radio.projection(); }

    RxState<bool> isAccessible { true };
    RxState<bool> isRecorded { false };
    // This and the next start with whatever their types have as default.
    RxState<LocationAuthorization> place;
    RxState<BluetoothState> radio;

private:
    Substitute<PrivacyState> m_substitute { *this };
};

/// The same, allowing everything at first.
class GrantedPrivacy : public ScriptedPrivacy {
public:
    // Accessibility isn't set here because the base starts with it allowed. The base is complete
    // by now, so these are changes to existing states.
    GrantedPrivacy()
    {
        isRecorded.setValue(true);
        place.setValue(LocationAuthorization::Always);
        radio.setValue(BluetoothState::PoweredOn);
    }
};
