/*
 * Checks the phrases for tool names with and without a server prefix, for null or absent input,
 * and for names that must fall back to the general phrase.
 */
import { expect, test } from 'vitest';
import { toolLabel } from './tool-label.ts';

test.each([
  ['mcp__norv__artifact_data', { name: 'umsatz' }, 'aktualisiert umsatz'],
  ['artifact_data', null, 'aktualisiert Daten'],
  ['artifact', { id: 'art_1', read: true }, 'liest das Artefakt'],
  ['artifact', { id: 'art_1' }, 'überarbeitet die Seite'],
  ['artifact', undefined, 'arbeitet an einer Seite'],
  ['mcp__norv__commit', {}, 'merkt sich eine Zusage'],
  ['mcp__apps__linear__show', {}, 'arbeitet'],
  ['mcp__my_server__show', {}, 'arbeitet'],
])('%s with %j reads "%s"', (name, input, label) => {
  expect(toolLabel(name, input)).toBe(label);
});
