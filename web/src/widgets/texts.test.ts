/*
 * Checks the wording helpers of the widgets with one table. Each row calls a helper while the
 * table is built and pairs its result with the expected value, so a helper that throws stops the
 * whole table and not just its row.
 */
import { expect, test } from 'vitest';
import { agentNames, formatRate, formatSeconds, prettyJson } from './format.ts';
import { approvalTargetText, trustLevelName } from './records/approvals.ts';
import { computerStatusText } from './records/computers.ts';
import { skillShellNote } from './records/tools.tsx';
import { languageName, voiceLanguagesText } from './voices/voice-texts.ts';

// Many rows pin edges: 9999 ms still gets a decimal while 10,000 ms doesn't, unknown codes come
// back unchanged, and "constructor" must not find a property that objects inherit.
test.each([
  [formatRate(0.5), '4× pro Woche'],
  [formatRate(0.01), '1× pro Woche'],
  [formatRate(1500), '1.500× am Tag'],
  [formatSeconds(9999), '10.0 s'],
  [formatSeconds(10_000), '10 s'],
  [formatSeconds(null), '–'],
  [agentNames([]), 'den Agenten'],
  [agentNames([{ name: 'A' }, { name: 'B' }, { name: 'C' }]), 'A, B und C'],
  [prettyJson('{"a":1}'), '{\n  "a": 1\n}'],
  [prettyJson('kein JSON'), 'kein JSON'],
  [trustLevelName('L2'), 'Kollege'],
  [trustLevelName('X'), 'X'],
  [approvalTargetText({ kind: 'file', path: 'docs/' }), null],
  [approvalTargetText({ kind: 'mail', to: ['a@x.de', 'b@y.de'], subject: '', text: '' }), 'a@x.de, b@y.de'],
  [languageName('sv'), 'Schwedisch'],
  [languageName('constructor'), 'constructor'],
  [voiceLanguagesText(['de', 'en']), 'DE/EN'],
  [voiceLanguagesText(['de', 'multilingual']), 'mehrsprachig'],
  [voiceLanguagesText([]), undefined],
  [computerStatusText({ status: 'running', control: 'human' }, true, null), 'läuft · du steuerst'],
  [computerStatusText({ status: 'running', control: 'human' }, false, null), 'nicht verfügbar'],
  [skillShellNote([{ name: 'Paula' }], true), 'Paula hat damit jetzt eine Shell im eigenen Computer'],
])('%s', (text, expected) => {
  // `toBe` compares by identity, so a row that expects null fails on undefined.
  expect(text).toBe(expected);
});
