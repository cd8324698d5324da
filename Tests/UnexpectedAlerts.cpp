#include "Tests/Support/ScriptedAlerts.h"

// Part of each test program: an alert in a test that expects none would wait for a person.
static const ScriptedAlerts unexpectedAlerts;
