/*
 * Checks the rules of the move without a dialog or desktop app, by replaying actions through
 * moveReducer and asking canRun and pairingToUndo about the resulting state.
 */
import type { MigrationCheck, PairedServer } from '@norv/shared/installation/desktop-bridge';
import { expect, test } from 'vitest';
import { canRun, type Move, type MoveAction, moveReducer, NEW_MOVE, pairingToUndo } from './move-steps.ts';

const server: PairedServer = {
  id: 'srv_1',
  name: 'norv.example',
  route: 'direct',
  address: 'https://norv.example',
  serverVersion: '0.39.0',
};
/**
 * The strictest upload without blockers: the server has data and wants a code, so both inputs are
 * required.
 */
const check: MigrationCheck = {
  mode: 'upload',
  cli: [],
  serverVersion: '0.39.0',
  localVersion: '0.39.0',
  empty: false,
  counts: {},
  needsCode: true,
  needsUpdate: false,
  masterKeyFromEnv: false,
  blockers: [],
};

/**
 * Without actions this is NEW_MOVE itself.
 */
const after = (...actions: MoveAction[]): Move => actions.reduce(moveReducer, NEW_MOVE);
const paired: MoveAction = { type: 'paired', server };
const takesData: MoveAction = { type: 'edit', changes: { takesData: true } };
const confirmed: MoveAction = { type: 'edit', changes: { code: ' ABC123 ', isReplaceConfirmed: true } };

test('data moves to a server with existing data only with the code and a confirmation', () => {
  // Without taking data along, a paired server is enough and no check is needed.
  expect(canRun(after(paired))).toBe(true);
  expect(canRun(after(paired, takesData))).toBe(false);
  const checked = after(paired, takesData, { type: 'checked', check });
  expect(canRun(checked)).toBe(false);
  // Each input alone must not be enough, so both are tried separately on the same checked state.
  expect(canRun(moveReducer(checked, { type: 'edit', changes: { isReplaceConfirmed: true } }))).toBe(false);
  expect(canRun(moveReducer(checked, { type: 'edit', changes: { code: 'ABC123' } }))).toBe(false);
  expect(canRun(moveReducer(checked, confirmed))).toBe(true);
});

test.each<[string, MigrationCheck]>([
  ['has blockers', { ...check, blockers: ['Der Server ist älter.'] }],
  ['is moved to in a terminal', { mode: 'cli', reason: 'Kein Web-Zugang', cli: [] }],
])('nothing moves to a server that %s', (_, answer) => {
  // The code and confirmation are given here, so only the server's answer can be what prevents the
  // move.
  expect(canRun(after(paired, takesData, { type: 'checked', check: answer }, confirmed))).toBe(false);
});

test('cancelling undoes the pairing until data has begun to move', () => {
  const failed: MoveAction = { type: 'failed', error: 'Abgebrochen.' };
  expect(pairingToUndo(after())).toBeNull();
  expect(pairingToUndo(after(paired))).toBe(server);
  expect(pairingToUndo(after(paired, { type: 'running' }, failed))).toBe(server);
  // Differs from the line above only in takesData: a failed run then keeps the pairing, as data
  // may already be on the server.
  expect(pairingToUndo(after(paired, takesData, { type: 'running' }, failed))).toBeNull();
});
