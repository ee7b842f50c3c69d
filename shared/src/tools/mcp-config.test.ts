/*
 * Runs the loose JSON parser, the search for the server list and the word splitter on literal
 * texts and objects, with no shared state.
 */
import { expect, it } from 'vitest';
import { McpConfigError, parseJsonLoose, serverCollection, words } from './mcp-config.ts';

it('removes comments and trailing commas only outside strings', () => {
  const text = String.raw`{ // Kommentar
    "args": ["^\\d{3,}$", "pw,]", "https://a.example/*x*/", /* weg */ ],
  }`;
  expect(parseJsonLoose(text)).toEqual({ args: ['^\\d{3,}$', 'pw,]', 'https://a.example/*x*/'] });
});

// In the first case the parser stops at `"b"`: two line breaks precede it, and it is the third
// character of its line. The last case quotes "at position 7" from the input, and a position
// counts only at the end of the message.
it.each([
  ['{\n  "a": "geheim"\n  "b": 1}', 'Kein gültiges JSON (Zeile 3, Spalte 3).'],
  ['{"a": geheim}', 'Kein gültiges JSON.'],
  ['x at position 7', 'Kein gültiges JSON.'],
])('refuses %j without quoting it', (text, message) => {
  expect(() => parseJsonLoose(text)).toThrow(new McpConfigError(message));
});

it.each([
  [{ mcpServers: null, servers: { a: 1 }, context_servers: { b: 1 } }, { a: 1 }],
  [{ mcp: { servers: { a: 1 } } }, { a: 1 }],
  [{ context_servers: { b: 1 } }, { b: 1 }],
  [{ mcpServers: 'x', servers: { a: 1 } }, null],
])('finds the server list of %j', (config, servers) => {
  expect(serverCollection(config)).toEqual(servers);
});

it('splits shell words', () => {
  const line = String.raw` a\ b 'c\"d' "e\"'f" g'h'"i" '' $HOME j${'\\'}`;
  expect(words(line)).toEqual(['a b', 'c\\"d', `e"'f`, 'ghi', '', '$HOME', 'j\\']);
  expect(() => words('a "b')).toThrow('Anführungszeichen nicht geschlossen.');
});
