"""Plays GeoClue: each client that starts hears of one place in Paris."""

import dbus

from dbusmock import mockobject

BUS_NAME = 'org.freedesktop.GeoClue2'
MAIN_OBJ = '/org/freedesktop/GeoClue2/Manager'
MAIN_IFACE = 'org.freedesktop.GeoClue2.Manager'
SYSTEM_BUS = True

CLIENT = 'org.freedesktop.GeoClue2.Client'
LOCATION = 'org.freedesktop.GeoClue2.Location'
PLACE = '/org/freedesktop/GeoClue2/Location/0'

START = f'self.EmitSignal("{CLIENT}", "LocationUpdated", "oo", ["/", "{PLACE}"])'


def load(mock, _parameters):
    mock.clients = 0
    mock.refuses = False
    mock.AddObject(PLACE, LOCATION, {
        'Latitude': dbus.Double(48.85),
        'Longitude': dbus.Double(2.35),
        'Accuracy': dbus.Double(25),
        'Altitude': dbus.Double(-1.7976931348623157e308),
        'Timestamp': dbus.Struct((dbus.UInt64(1700000000), dbus.UInt64(500000)), signature='tt'),
    }, [])


@dbus.service.method(MAIN_IFACE, in_signature='', out_signature='o')
def CreateClient(self):
    if self.refuses:
        raise dbus.exceptions.DBusException(
            'Not allowed', name='org.freedesktop.DBus.Error.AccessDenied')
    self.clients += 1
    path = f'/org/freedesktop/GeoClue2/Client/{self.clients}'
    self.AddObject(path, CLIENT, {
        'DesktopId': dbus.String(''),
        'RequestedAccuracyLevel': dbus.UInt32(0),
    }, [('Start', '', '', START), ('Stop', '', '', '')])
    return path


@dbus.service.method('org.freedesktop.GeoClue2.Mock', in_signature='b', out_signature='')
def Refuse(self, refuses):
    self.refuses = refuses


@dbus.service.method(MAIN_IFACE, in_signature='o', out_signature='')
def DeleteClient(self, path):
    if path in mockobject.objects:
        self.RemoveObject(path)
