/*
 * Feeds failure texts to the decoders as they arrive from the main process, and walks `ReloadGate`
 * through its calls by hand, without a component.
 */
import { expect, test } from 'vitest';
import { decodeIpcError, errorLine, errorMessage, ReloadGate } from './requests.ts';

/**
 * Must keep the shape that `SHELL_PREFIX` matches, including the second "Error: ".
 */
const SHELL = "Error invoking remote method 'matches.get': Error: ";
const coded = { code: 'error.unexpected', params: { detail: 'no such table' }, text: 'no such table' };
const wire = `orvane-error:${JSON.stringify(coded)}`;

test.each([
  ['the coded message behind the words of the shell', SHELL + wire, coded],
  ['without those words', wire, coded],
  ['nothing in a text that is no JSON', `${SHELL}orvane-error:{`, null],
  ['nothing in another record', `orvane-error:${JSON.stringify({ ...coded, params: [] })}`, null],
  ['nothing without the mark', 'Error: no', null],
])('a refusal carries %s', (_, message, expected) => {
  expect(decodeIpcError(message)).toEqual(expected);
});

test('a failure is worded whatever was thrown', () => {
  expect(errorMessage(new Error(SHELL + wire))).toBe('no such table');
  // Decoding fails, so the text is shown with only the shell's words cut off; the mark stays.
  expect(errorMessage(new Error(`${SHELL}orvane-error:{`))).toBe('orvane-error:{');
  expect(errorLine(new Error(`${SHELL}the disk is full`))).toBe('the disk is full');
  expect(errorMessage('plain')).toBe('plain');
});

test('however many reloads are asked for during a load, one follows it', () => {
  const gate = new ReloadGate();
  expect(gate.request()).toBe(true);
  gate.started();
  // The entries run in order: two requests leave one queued load, the first `settled` reports and
  // clears it, the second finds none.
  expect([gate.request(), gate.request(), gate.settled(), gate.settled()]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  gate.started();
  // The next `started` clears this request, since the load that begins then already serves it.
  gate.request();
  gate.started();
  expect(gate.settled()).toBe(false);
});
