/*
 * Tests how vault values are masked in tool calls, approval cards and streamed answers, without
 * masking or changing more than intended. One daemon serves the whole file, with five values in
 * its vault. The table of cases sends a single tool call through a new agent, approves its card if
 * one is expected, and compares what reached the file or the connector. The last test streams an
 * answer that contains a vault value in pieces, and reads it as a member while it is still being
 * written.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { pauseAt } from '../fakes/steps.ts';
import { type Caller, startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

/**
 * The leading slash belongs to the value, so it can be appended to a folder as a complete path
 * segment.
 */
const PATH = '/k3Jx9QpLm2';
/**
 * The vault stores this as text while the tool call has it as a JSON number, and it must come
 * through as a number.
 */
const NUMBER = 4711081512;
const CONNECTOR = 'postgres';
const TEXT = 'geheim-4711-wort';
/**
 * A vault value that arrives in three pieces: the stand-in streams word by word, and a tool call ends a paragraph.
 */
const IN_PIECES = 'korrektes pferd\n\nbatterieklammer';

let daemon: TestDaemon;
let scratch: string;
/**
 * Shared by both tests to give each agent and member a name of its own on the common daemon.
 */
let agents = 0;

beforeAll(async () => {
  scratch = await mkdtemp(join(tmpdir(), 'norv-gate-'));
  daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, FAKE_CONNECTOR_LOG: join(scratch, 'sent') } });
  for (const [index, value] of [PATH, String(NUMBER), CONNECTOR, TEXT, IN_PIECES].entries()) {
    expect((await daemon.api('POST', '/api/vault', { key: `WERT_${index}`, value })).status).toBe(200);
  }
});
afterAll(() => rm(scratch, { recursive: true, force: true, maxRetries: 10 }));

/**
 * One tool call and its expected fate. `card` and `ran` are independent: a call may run without a
 * card, or be stopped without one.
 */
interface Case {
  name: string;
  level: Agent['level'];
  tool: string;
  /** `$WORK` stands for the agent's folder and `$OUT` for a folder outside it. */
  input: object;
  /** The expected part of the approval card. Without it, no card may appear. */
  card?: object;
  /** An edit that the daemon must refuse before the card is approved. */
  refusedEdit?: object;
  /**
   * Fields that the person changes on the card. They replace those of the shown input when it is
   * approved.
   */
  edit?: object;
  /** The input that reached the connector, or the content of the file; null if nothing may run. */
  ran: object | string | null;
}

const MAIL = 'mcp__claude_ai_Mail__send';
const ENV = { file_path: '$WORK/.env', content: `TOKEN=${TEXT}\nPORT=1` };
const ENV_CARD = { preview: { content: 'TOKEN=•••\nPORT=1' } };
const mail = (body: string) => ({ type: 'image', to: 'ada@example.com', body });

/**
 * In the first two cases the path looks as if it began in a folder named by the vault value, but
 * `..` cancels that segment: `${PATH}/..$OUT/victim` leads to `$OUT/victim`. In the third, the
 * slash is masked with the rest of the value, so the title ends in `chat•••`.
 */
const CASES: Case[] = [
  {
    name: 'a vault value does not carry a path out of the work folder',
    level: 'L1',
    tool: 'Write',
    input: { file_path: `${PATH}/..$OUT/victim`, content: 'x' },
    ran: null,
  },
  {
    name: "a vault value does not carry a path into the harness's settings",
    level: 'L1',
    tool: 'Write',
    input: { file_path: `${PATH}/..$WORK/.claude/settings.json`, content: 'x' },
    ran: null,
  },
  {
    name: 'a file is written under its real name, which the card does not show',
    level: 'L0',
    tool: 'Write',
    input: { file_path: `$WORK${PATH}`, content: 'x' },
    card: { title: 'Datei schreiben: chat•••' },
    ran: 'x',
  },
  {
    name: 'a file keeps its secret when the card is approved unchanged after a refused edit',
    level: 'L0',
    tool: 'Write',
    input: ENV,
    card: ENV_CARD,
    refusedEdit: { content: 'TOKEN=•••\nPORT=2' },
    ran: ENV.content,
  },
  {
    name: 'a secret that the person types reaches the file',
    level: 'L0',
    tool: 'Write',
    input: ENV,
    card: ENV_CARD,
    edit: { content: `TOKEN=${TEXT}\nPORT=2` },
    ran: `TOKEN=${TEXT}\nPORT=2`,
  },
  {
    name: 'a mail goes out masked as on its card, even if it calls itself an image',
    level: 'L1',
    tool: MAIL,
    input: mail(`pw ${TEXT}`),
    card: { preview: { text: 'pw •••' } },
    ran: mail('pw •••'),
  },
  {
    name: 'a secret that the person types into a mail goes out',
    level: 'L1',
    tool: MAIL,
    input: mail('pw folgt'),
    card: { preview: { text: 'pw folgt' } },
    edit: { body: `pw ${TEXT}` },
    ran: mail(`pw ${TEXT}`),
  },
  {
    name: 'an edited call keeps a number that is a vault value',
    level: 'L1',
    tool: 'mcp__claude_ai_Funk__send_message',
    input: { chat_id: NUMBER, text: 'Hallo' },
    card: { input: { chat_id: NUMBER, text: 'Hallo' } },
    edit: { text: 'Guten Tag' },
    ran: { chat_id: NUMBER, text: 'Guten Tag' },
  },
  {
    name: 'a connector works although its name is a vault value',
    level: 'L1',
    tool: `mcp__claude_ai_${CONNECTOR}__query`,
    input: { sql: 'SELECT 1' },
    ran: { sql: 'SELECT 1' },
  },
];

test.each(CASES)('$name', async ({ level, tool, input, card, refusedEdit, edit, ran }) => {
  const { agent, chat } = await hire(level);
  const json = JSON.stringify(input)
    .replace('$WORK', join(daemon.dataDir, 'work', agent.id, 'chat'))
    .replace('$OUT', scratch);
  const sent = join(scratch, 'sent');
  // The connector's log is shared by the cases, so one left by an earlier case would look like a
  // call of this one.
  rmSync(sent, { force: true });
  // Opened before the message is sent, so that no event of the answer is missed.
  const socket = await daemon.socket();
  const next = async (fits: (message: Message) => boolean) => {
    const event = await socket.next<ServerEventOf<'message.new'>>(
      (event: ServerEvent) => 'message' in event && event.type.startsWith('message.') && fits(event.message),
    );
    return event.message;
  };
  await say(daemon, chat, `#tool ${tool} ${json}`, '#say fertig');

  // Waiting for either outcome lets a missing card fail in the next line, rather than leave the
  // test waiting for it.
  const first = await next((message) => message.card?.type === 'approval' || isFinished(message));
  // Without an expected card, both sides must be `undefined`.
  expect(first.card ?? undefined).toEqual(card && expect.objectContaining({ status: 'open' }));
  if (first.card?.type === 'approval') {
    expect(first.card).toMatchObject(card ?? {});
    const shown = first.card.input;
    // An edit goes back together with the rest of the input as the card showed it, masks included.
    // An approval without changes sends no input, and the secret in `.env` then reaches the file.
    const approve = (changes?: object) =>
      daemon.api(
        'POST',
        `/api/messages/${first.id}/approve`,
        changes ? { input: { ...shown, ...changes } } : {},
      );
    // A masked text can't be saved as an edit, since `•••` would replace the secret in the file.
    // The refusal leaves the card open, and the approval below still works.
    if (refusedEdit) {
      const error = expect.stringContaining('steht noch •••');
      expect(await approve(refusedEdit)).toMatchObject({ status: 400, body: { error } });
    }
    expect((await approve(edit)).status).toBe(200);
    await next(isFinished);
  }

  const file: string | undefined = JSON.parse(json).file_path;
  // `join` resolves the `..` in a path, so the test looks where the write would really have
  // landed.
  const target = file ? join(file) : sent;
  const content = existsSync(target) ? readFileSync(target, 'utf8') : null;
  // A file is compared by its text, a connector call by the `input` in its log. A second logged
  // call would make the log invalid as one JSON value.
  expect(file || content === null ? content : JSON.parse(content).input).toEqual(ran);
  const { body: messages } = await daemon.api<Message[]>('GET', `/api/chats/${chat.id}/messages`);
  // The person's own message contains the script with the plain secrets, so it is left out.
  const byAgent = JSON.stringify(messages.filter(({ author }) => author !== 'human'));
  for (const secret of [TEXT, PATH.slice(1)]) expect(byAgent).not.toContain(secret);
  await socket.close();
});

test.each([
  { end: 'finishes', text: 'Es heißt •••, sagt Kurt zu k' },
  { end: 'is stopped', text: 'Es heißt •••' },
])('a member sees no part of a vault value in an answer that $end', async ({ end, text }) => {
  const name = `Mia ${++agents}`;
  const member = await daemon.pair(
    (await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name })).body.code,
  );
  const values = { name: `Ben ${agents}`, role: 'Erzählt' };
  const { chat } = (await member.api<{ chat: Chat }>('POST', '/api/agents', values)).body;
  const socket = await member.socket();
  const pause = pauseAt(join(scratch, `hold-${agents}`));
  // The answer pauses in the middle of the vault value: `korrektes pferd` has been said,
  // `batterieklammer` follows after the tool call and the pause.
  const steps = ['#say Es heißt korrektes pferd', '#tool Glob {}', pause.step];
  await say(member, chat, ...steps, '#say batterieklammer, sagt Kurt zu k');

  await socket.next(
    (event: ServerEvent) => event.type === 'message.activity' && event.label === 'liest Dateien',
  );
  const page = await member.api<Message[]>('GET', `/api/chats/${chat.id}/messages?last=10`);
  // The text that may be the start of a vault value is held back, also when the chat is loaded
  // anew.
  expect(page.body.at(-1)).toMatchObject({ status: 'streaming', text: 'Es heißt ' });

  if (end === 'finishes') pause.release();
  else await member.api('POST', `/api/chats/${chat.id}/messages`, { text: '/stopp' });
  const { message } = await socket.next<ServerEventOf<'message.updated'>>(
    (event: ServerEvent) => event.type === 'message.updated' && isFinished(event.message),
  );
  expect(message.text).toBe(text);
  // The deltas must join without gap or overlap: `at` is the length of what came before. After a
  // stop they end at `Es heißt `, and the mask arrives only with the finished message. The final
  // `k` of the other answer could begin the value again, so it must still be delivered at the end.
  let streamed = '';
  for (const event of socket.messages as ServerEvent[]) {
    if (event.type !== 'message.delta') continue;
    expect(event.at).toBe(streamed.length);
    streamed += event.delta;
  }
  expect(streamed).toBe(end === 'finishes' ? text : 'Es heißt ');
  await socket.close();
});

async function hire(level: Agent['level']): Promise<{ agent: Agent; chat: Chat }> {
  const values = { name: `Ada ${++agents}`, role: 'Arbeitet', level };
  const { body } = await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values);
  // The connectors that the cases call by name, including the one whose name is a vault value.
  const connectors = ['Mail', 'Funk', CONNECTOR];
  expect((await daemon.api('PATCH', `/api/agents/${body.agent.id}`, { connectors })).status).toBe(200);
  return body;
}

/**
 * The lines after `---` are the script that the agent plays, one step each.
 */
async function say(person: Caller, chat: Chat, ...steps: string[]): Promise<void> {
  const text = ['Los', '---', ...steps].join('\n');
  expect((await person.api('POST', `/api/chats/${chat.id}/messages`, { text })).status).toBeLessThan(300);
}

/**
 * A message with a card is no answer yet, even if the agent wrote it. A stopped answer counts as
 * finished.
 */
function isFinished({ author, card, status }: Message): boolean {
  return author === 'agent' && !card && status !== 'streaming';
}
