/*
 * Checks that `powerEvent` turns the lines printed by the Linux watcher into the right events, and
 * ignores changes of other properties.
 */
import { expect, test } from 'vitest';
import { powerEvent } from './power.ts';

const SESSION = '/org/freedesktop/login1/session/_32';
/**
 * Wraps the given values as a property change of the session, the form in which desktops report
 * `LockedHint`.
 */
const changed = (values: string) =>
  `${SESSION}: org.freedesktop.DBus.Properties.PropertiesChanged ('org.freedesktop.login1.Session', {${values}}, @as [])`;

test.each([
  ['/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)', 'suspend'],
  [`${SESSION}: org.freedesktop.login1.Session.Lock ()`, 'lock-screen'],
  [changed("'LockedHint': <true>"), 'lock-screen'],
  [changed("'LockedHint': <false>"), 'unlock-screen'],
  [changed("'IdleHint': <true>"), undefined],
])('%s is the event %s', (line, event) => {
  expect(powerEvent(line)).toBe(event);
});
