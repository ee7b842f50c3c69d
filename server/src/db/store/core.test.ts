/*
 * Exercises the shared base of the store: start-up and recovery after a restart, redaction of URL
 * signatures, masking of vault values, the key-value table with its day counters, Berlin months
 * and device paths. Tests that need a database build their own store, fill it through helpers or
 * raw SQL, call the store and then compare the rows or return values. The signature, month and
 * path tests call plain functions without a store. Some tests change the clock or the time zone,
 * which is undone after each test.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { statement, valueStatement } from '../statements.ts';
import {
  dayCount,
  devicePath,
  hasRedactedSignature,
  monthKey,
  monthOf,
  redactSignatures,
  restoreSignatures,
  setDayCount,
} from './core.ts';
import type { Store } from './index.ts';
import { putMessage, testAgent, testRound, testStore, testTask, testVault } from './testing.ts';

afterEach(() => {
  vi.useRealTimers();
});

/**
 * 64 hex digits, the exact length that the signature pattern demands. It is lower case because
 * `redactSignatures` lowers a signature before it asks `own`.
 */
const SIGNATURE = '0123456789abcdef'.repeat(4);

function auditData(store: Store): unknown[] {
  return valueStatement<string | null>(store.db, 'SELECT data FROM audit ORDER BY rowid').all();
}

describe('start-up', () => {
  test('sets up a fresh database once', () => {
    const store = testStore();
    const first = store.bootstrap();
    // The second call must find the existing workspace and main chat instead of drawing new ids,
    // and its insert of the owner must run into the conflict clause.
    expect(store.bootstrap()).toEqual(first);
    expect(first.workspace.name).toBe('Privat');
    expect(first.norvChat).toMatchObject({
      type: 'norv',
      title: 'Norvd',
      agentId: null,
      userId: OWNER_ID,
      lastMessage: null,
    });
    expect(store.users()).toHaveLength(1);
  });

  test('marks the work of a killed process as interrupted', () => {
    const store = testStore();
    const { agent, chat } = testAgent(store);
    const blocked = testAgent(store, { name: 'Bo' }).agent;
    store.setAgentStatus(agent.id, 'working');
    store.setAgentStatus(blocked.id, 'blocked');
    const waiting = testAgent(store, { name: 'Cleo' });
    testTask(store, waiting.agent.id, waiting.chat.id, { status: 'waiting' });
    store.setAgentStatus(waiting.agent.id, 'waiting');
    const answer = putMessage(store, chat.id, { text: 'halb', author: 'agent' });
    const stopped = putMessage(store, chat.id, { text: 'gestoppt', author: 'agent' });
    // The order matters: the first UPDATE has no condition and makes both answers stream, then the
    // second takes `stopped` out again. Of the three runs, only run_1 is still running. run_3 was
    // cancelled earlier and has no error, so its answer must not count as cut off by the restart.
    store.db.exec(`
      UPDATE messages SET status = 'streaming', run_id = 'run_1';
      UPDATE messages SET status = 'cancelled', run_id = 'run_3' WHERE id = '${stopped}';
      INSERT INTO runs (id, kind, runtime, status, start) VALUES
        ('run_1', 'work', 'mock', 'running', '1'), ('run_2', 'work', 'mock', 'done', '1'),
        ('run_3', 'work', 'mock', 'cancelled', '1');
    `);
    // The status doubles as the id of the routine and of its run, so the rows expected below show
    // which case they belong to.
    for (const status of ['active', 'paused']) {
      statement(
        store.db,
        `INSERT INTO routines (id, workspace_id, agent_id, chat_id, title, kind, text, schedule, status, created)
         SELECT ?, id, ?, ?, '', 'agent', '', '', ?, '1' FROM workspaces`,
      ).run(status, agent.id, chat.id, status);
      statement(
        store.db,
        "INSERT INTO routine_runs (id, routine_id, slot, planned, status) VALUES (?, ?, '1', '1', 'running')",
      ).run(status, status);
    }

    // The result counts changed rows in `runs`, here run_1 alone. The second call finds nothing
    // running there, although the run of the active routine is still open in `routine_runs`.
    expect(store.recoverAfterRestart()).toBe(1);
    expect(store.recoverAfterRestart()).toBe(0);

    const rows = (sql: string): unknown[] => statement(store.db, sql).all();
    expect(rows('SELECT status, error FROM runs')).toEqual([
      { status: 'cancelled', error: 'Neustart von norvd' },
      { status: 'done', error: null },
      { status: 'cancelled', error: null },
    ]);
    expect(rows('SELECT id, status, incidental FROM routine_runs')).toEqual([
      { id: 'active', status: 'running', incidental: 0 },
      { id: 'paused', status: 'error', incidental: 1 },
    ]);
    expect(store.message(answer)).toMatchObject({ status: 'cancelled', text: 'halb', cutByRestart: true });
    expect(store.message(stopped)).not.toHaveProperty('cutByRestart');
    // The daemon answers the message now, so nobody is told to write it again.
    const order = {
      cause: 'message',
      ref: stopped,
      agentId: agent.id,
      chatId: chat.id,
      created: '1',
    } as const;
    store.updateWaitingTurn(store.addWaitingTurn(order).nr, { answerId: answer });
    expect(store.message(answer)).not.toHaveProperty('cutByRestart');
    expect(store.agent(agent.id)?.status).toBe('sleeping');
    // Recovery resets only agents that are 'working' or 'waiting', so a blocked one keeps its
    // status.
    expect(store.agent(blocked.id)?.status).toBe('blocked');
    expect(store.agent(waiting.agent.id)?.status).toBe('waiting');
  });

  test.each([
    ['complete while its card is open', 'open', 'done'],
    ['cut off if the agent went on after the decision', 'approved', 'cancelled'],
  ])('an answer is %s', (_case, cardStatus, status) => {
    const store = testStore();
    const { agent, chat } = testAgent(store);
    const said = { author: 'agent', agentId: agent.id } as const;
    const answer = putMessage(store, chat.id, { ...said, text: 'Ich schreibe Huber.' });
    // Must run before the card is added, because it has no condition and would turn the card into
    // a streaming message too. Recovery then looks for an open card by the same agent in the same
    // chat, created no earlier than the answer.
    store.db.exec("UPDATE messages SET status = 'streaming'");
    putMessage(store, chat.id, { ...said, card: { type: 'approval', status: cardStatus } });
    store.recoverAfterRestart();
    expect(store.message(answer)?.status).toBe(status);
  });
});

describe('signatures', () => {
  const own = (signature: string): boolean => signature === SIGNATURE;

  // One case for each way of writing the equals sign that the pattern knows. In the last, the text
  // holds three backslashes before `u003d`, and the quote after the signature must survive.
  test.each([
    ['plain', `X-Amz-Signature=${SIGNATURE}&x=1`, 'X-Amz-Signature=…&x=1'],
    ['upper case', `x-amz-signature=${SIGNATURE.toUpperCase()}`, 'x-amz-signature=…'],
    ['encoded', `X-Amz-Signature%3d${SIGNATURE}`, 'X-Amz-Signature%3d…'],
    ['encoded twice', `X-Amz-Signature%253D${SIGNATURE}`, 'X-Amz-Signature%253D…'],
    ['JSON in JSON', `X-Amz-Signature\\\\\\u003d${SIGNATURE}"`, 'X-Amz-Signature\\\\\\u003d…"'],
  ])("redacts the daemon's own: %s", (_case, text, redacted) => {
    expect(redactSignatures(text, own)).toBe(redacted);
    expect(hasRedactedSignature(redacted)).toBe(true);
    expect(hasRedactedSignature(text)).toBe(false);
  });

  // Each case fails at a different point: `own` rejects the first, the lookahead refuses a 65th
  // hex digit in the second, and the third has no parameter name in front.
  test.each([
    ['of another service', `X-Amz-Signature=${'f'.repeat(64)}`],
    ['with a digit too many', `X-Amz-Signature=${SIGNATURE}0`],
    ['a plain hash', SIGNATURE],
  ])('keeps those of other services: %s', (_case, text) => {
    expect(redactSignatures(text, own)).toBe(text);
  });

  test('returns them to thousands of links at once', () => {
    // Every signature is different, for example 255 becomes 62 zeros and "ff", so a signature
    // returned to the wrong link would show.
    const signatures = Array.from({ length: 8000 }, (_, nr) => nr.toString(16).padStart(64, '0'));
    const text = signatures.map((one, nr) => `https://x/${nr}?X-Amz-Signature=${one}`).join('\n');
    const redacted = redactSignatures(text, () => true);
    // Links are matched from their last "http" up to the signature, so the added "Neu: " does not
    // prevent a match. The search for "http" starts after the previous signature, which keeps the
    // work per link small however long the text is.
    expect(restoreSignatures([`Neu: ${redacted}`], [text])).toEqual([`Neu: ${text}`]);
  });
});

describe('masking', () => {
  test('leaves valid JSON', () => {
    const store = testStore();
    testVault(store, { '': '1234567890' });
    store.ownSignature = (signature) => signature === SIGNATURE;
    // The secret also appears as a number and as a field name; both must stay, since only text
    // values are masked. In the expected JSON that field comes first because JavaScript lists
    // integer-like keys before the others.
    const data = {
      chat_id: 1234567890,
      '1234567890': null,
      texts: ['Code: 1234567890', { url: `https://x/?X-Amz-Signature=${SIGNATURE}` }],
      z: true,
      a: 1.5,
    };
    store.audit('human', 'test.done', null, data);
    expect(auditData(store)).toEqual([
      '{"1234567890":null,"chat_id":1234567890,"texts":["Code: •••",{"url":"https://x/?X-Amz-Signature=…"}],"z":true,"a":1.5}',
    ]);
  });

  test('keeps fields with names such as __proto__', () => {
    const store = testStore();
    // `JSON.parse` creates `__proto__` as an ordinary field, while an object literal would set the
    // prototype. Masking has to copy it as a field too, or it would be missing from the output.
    const json = '{"__proto__":{"a":1},"constructor":"x"}';
    expect(store.maskedJson(JSON.parse(json), '')).toBe(json);
  });

  test('covers the secrets of the person whom the audit data name', () => {
    const store = testStore();
    testVault(store, { '': 'firmengeheimnis', usr_mia: 'miasgeheimnis' });
    store.audit('human', 'a', null, { user: 'usr_mia', text: 'firmengeheimnis miasgeheimnis' });
    store.audit('human', 'a', null, { text: 'firmengeheimnis miasgeheimnis' });
    // Null data is stored as the JSON text "null", whereas a call without data leaves the column
    // NULL.
    store.audit('human', 'a', null, null);
    store.audit('human', 'a', null);
    expect(auditData(store)).toEqual([
      '{"user":"usr_mia","text":"••• •••"}',
      '{"text":"••• miasgeheimnis"}',
      'null',
      null,
    ]);
  });

  test('uses the secrets of the right person', () => {
    const store = testStore();
    const mia = store.addUser('Mia');
    const { agent } = testAgent(store);
    const miasChat = store.chatForAgent(agent.id, mia)!.id;
    // Without a chat, `maskUser` can find the person only through the owner of the task.
    const ownersTask = testTask(store, agent.id, null);
    const miasTask = testTask(store, agent.id, miasChat);
    statement(
      store.db,
      "INSERT INTO runs (id, chat_id, kind, runtime, status, start) VALUES ('run_1', ?, 'short', 'mock', 'done', '1')",
    ).run(miasChat);
    const shared = testRound(store, OWNER_ID, [mia]);
    const alone = testRound(store, mia);

    expect(store.maskUser({ chatId: miasChat })).toBe(mia);
    expect(store.maskUser({ runId: 'run_1' })).toBe(mia);
    expect(store.maskUser({ taskId: miasTask })).toBe(mia);
    expect(store.maskUser({ taskId: ownersTask })).toBe(OWNER_ID);
    expect(store.maskUser({ chatId: alone })).toBe(mia);
    // Masking one person's secrets in a shared round would let the others test guesses.
    expect(store.maskUser({ chatId: shared, taskId: miasTask })).toBe('');
    expect(store.maskUser({ chatId: 'chat_none' })).toBe('');
    expect(store.maskUser({})).toBe('');
  });
});

test('the key-value table tells a missing key from one without a value', () => {
  const store = testStore();
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00Z') });
  expect(store.readSetting('flag')).toBeNull();
  store.writeSetting('flag');
  // An entry without a value is still an object, so callers can use its existence as a flag.
  // Writing again replaces both value and time.
  expect(store.readSetting('flag')).toEqual({ value: null, time: '2026-03-01T10:00:00.000Z' });
  store.writeSetting('flag', 'x', '2026-04-01T00:00:00.000Z');
  expect(store.readSetting('flag')).toEqual({ value: 'x', time: '2026-04-01T00:00:00.000Z' });
});

test('a day counter starts at zero each day and tolerates an unreadable entry', () => {
  const store = testStore();
  setDayCount(store, 'calls', '2026-03-01', 7);
  expect(dayCount(store, 'calls', '2026-03-01')).toBe(7);
  // The key holds a single record with its day, so asking for another day gives 0 and not the
  // stored 7.
  expect(dayCount(store, 'calls', '2026-03-02')).toBe(0);
  // The last entry has the right day, but its count becomes NaN and is caught by the check for a
  // finite number.
  for (const broken of [null, 'kein JSON', '[]', '{"day":"2026-03-02","count":"viele"}']) {
    store.writeSetting('calls', broken);
    expect(dayCount(store, 'calls', '2026-03-02')).toBe(0);
  }
});

test('months begin and end at midnight in Berlin', () => {
  // With the process in UTC, the right bounds can only come from the conversion to Berlin time.
  // Midnight there is 23:00 UTC in winter.
  vi.stubEnv('TZ', 'UTC');
  onTestFinished(() => void vi.unstubAllEnvs());
  const december = { since: '2026-11-30T23:00:00.000Z', until: '2026-12-31T23:00:00.000Z' };
  // The first and the last millisecond of December. Its upper bound is built from month 13, which
  // has to roll over into January.
  for (const at of [december.since, '2026-12-31T22:59:59.999Z']) {
    expect([monthKey(new Date(at)), monthOf(new Date(at))]).toEqual(['2026-12', december]);
  }
  // `until` is exclusive: that moment already belongs to the next month.
  expect(monthKey(new Date(december.until))).toBe('2027-01');
});

test("a device's path is returned without the prefix of the device", () => {
  // Only the leading device id and its colon are cut off; a later colon belongs to the path.
  expect(devicePath({ device_id: 'dev_1', path: 'dev_1:/a:b' })).toBe('/a:b');
  expect(devicePath({ device_id: 'dev_1', path: 'dev_2:/a' })).toBe('dev_2:/a');
  // A null id would give the prefix "null:", which this path happens to start with. The check of
  // `device_id` keeps it whole.
  expect(devicePath({ device_id: null, path: 'null:/a' })).toBe('null:/a');
});
