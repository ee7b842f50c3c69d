/*
 * Checks how Grok's tool calls and error texts are translated into the daemon's tool names and end
 * events. The tables pair raw input with the expected result, so a new wording or tool name needs
 * only a new row.
 */
import { expect, it } from 'vitest';
import { grokFailure, grokTool } from './tools.ts';

// An expected null means that the call is swallowed. A `use_tool` call without a `tool_name`
// passes through unchanged, and `norv__` gets no prefix because at least one character must follow
// the double underscore.
it.each<[string, unknown, unknown]>([
  ['search_tool', { query: 'x' }, null],
  [
    'use_tool',
    { tool_name: 'norv__create_task', tool_input: { a: 1 } },
    ['mcp__norv__create_task', { a: 1 }],
  ],
  ['use_tool', { tool_name: 'norv__note' }, ['mcp__norv__note', {}]],
  ['use_tool', { b: 2 }, ['use_tool', { b: 2 }]],
  ['apps__mail__send', { a: 1 }, ['mcp__apps__mail__send', { a: 1 }]],
  ['computer_use__click', {}, ['mcp__computer_use__click', {}]],
  ['mcp__norv__note', {}, ['mcp__norv__note', {}]],
  ['run_terminal_cmd', {}, ['Bash', {}]],
  ['list_dir', {}, ['Glob', {}]],
  ['x.ai__tool', {}, ['x.ai__tool', {}]],
  ['norv__', {}, ['norv__', {}]],
  ['neu', {}, ['neu', {}]],
])('converts the call %s %j to %j', (name, input, expected) => {
  const tool = grokTool(name, input);
  expect(tool && [tool.name, tool.input]).toEqual(expected);
});

// A null kind means an ordinary error without `limit`. The match is case-sensitive, so the
// lower-case "you hit your weekly limit." is no quota signal. A matched final full stop is dropped
// from the kind, while `message` keeps the whole text.
it.each<[string, string | null]>([
  ['Error: You hit your free usage limit. Upgrade now.', 'You hit your free usage limit'],
  ['You’ve reached your free Grok Build usage limit', 'You’ve reached your free Grok Build usage limit'],
  ['403: out of credits or over your spending limit', 'out of credits or over your spending limit'],
  ['Purchase credits to keep using Grok Build', 'Purchase credits to keep using Grok Build'],
  ["You've hit the rate limit for your plan.", "You've hit the rate limit for your plan"],
  ['Agent-message quota exceeded', null],
  ['Disk quota exceeded', null],
  ['you hit your weekly limit.', null],
])('recognises an exhausted quota only by its exact messages: %s', (text, kind) => {
  expect(grokFailure(text)).toEqual({
    type: 'error',
    message: text,
    ...(kind && { limit: { resetAt: null, kind } }),
  });
});

it('tells a refused request from an unreachable model', () => {
  expect(grokFailure('API error: 400 Bad Request')).toMatchObject({ isRefused: true });
  expect(grokFailure('API error: 503 Service Unavailable')).toMatchObject({ isUnreachable: true });
});

it.each(['HTTP 401', 'Unauthorised', 'You are not signed in', 'Please sign in', 'Invalid API key'])(
  'says where to sign in after: %s',
  (text) => {
    expect(grokFailure(text).message).toBe(
      `Grok ist nicht angemeldet: ${text} — im Profil unter KI-Programm anmelden.`,
    );
  },
);
