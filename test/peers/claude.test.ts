/** The daemon against the real Claude command line and a scripted model: the cases that no stand-in can show. */

import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { extname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ServerEvent } from '@norv/shared/events';
import { HARNESSES } from '@norv/shared/harness';
import { fields, listOf, parseJson } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import Database from 'better-sqlite3';
import { describe, expect, test } from 'vitest';
import { markdownToDocx } from '../../server/src/services/office/docx/index.ts';
import { spreadsheetToXlsx } from '../../server/src/services/office/xlsx/index.ts';
import type { ModelReply, ModelRequest } from '../fakes/services/model.ts';
import { hasSandbox, type Sandbox, startSandbox } from './sandbox.ts';

const MARK = 'MARKE-7f3a9c';
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

/** A sandbox with a daemon, and the steps of a person who talks to its agents. */
async function start(env?: Record<string, string>) {
  const sandbox = await startSandbox();
  const daemon = await sandbox.startDaemon(env);
  const messages = async ({ id }: Chat) =>
    (await daemon.api<Message[]>('GET', `/api/chats/${id}/messages`)).body;
  const send = async ({ id }: Chat, text: string, attachments: string[] = []) => {
    const sent = await daemon.api<Message>('POST', `/api/chats/${id}/messages`, { text, attachments });
    expect(sent.status).toBe(200);
    return sent.body;
  };
  /** Waits for the finished answer to a message. */
  const answerTo = async (chat: Chat, question: Message) => {
    const find = async () => {
      const all = await messages(chat);
      const later = all.slice(all.findIndex(({ id }) => id === question.id) + 1);
      return later.find(({ runId, card, status }) => runId && !card && status !== 'streaming');
    };
    await expect.poll(find).toBeDefined();
    return find();
  };
  return {
    sandbox,
    daemon,
    messages,
    send,
    answerTo,
    ask: async (chat: Chat, text: string, attachments?: string[]) =>
      answerTo(chat, await send(chat, text, attachments)),
    newAgent: async (name: string, level = 'L1') =>
      (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', { name, role: 'Hilft', level }))
        .body,
    upload: async ({ id }: Chat, name: string, body: Buffer<ArrayBuffer>) => {
      const url = `${daemon.url}/api/chats/${id}/attachments`;
      const headers = {
        'x-filename': name,
        'content-type':
          { '.png': 'image/png', '.txt': 'text/plain' }[extname(name)] ?? 'application/octet-stream',
      };
      const response = await fetch(url, { method: 'POST', headers, body });
      return ((await response.json()) as Attachment).id;
    },
  };
}

/** Makes the model give these replies in order, and then repeat the last one. */
function play(sandbox: Sandbox, ...replies: ModelReply[]): void {
  sandbox.script = () => (replies.length > 1 ? replies.shift() : replies[0]) ?? {};
}

function sent(requests: (ModelRequest | undefined)[]): string {
  return JSON.stringify(requests.map((request) => request?.body));
}

/** The lines that the command line's processes have printed. */
function outputLines({ home }: Sandbox) {
  return readdirSync(join(home, 'output'))
    .flatMap((name) => readFileSync(join(home, 'output', name), 'utf8').split('\n'))
    .map((line) => fields(parseJson(line)));
}

interface CostRow {
  usd: number;
  model: string;
  isEstimate: 0 | 1;
}

function costRows({ home }: Sandbox): CostRow[] {
  const db = new Database(join(home, '.norv', 'norv.db'), { readonly: true });
  try {
    return db
      .prepare<[], CostRow>('SELECT usd, model, usd_raw IS NULL AS isEstimate FROM costs ORDER BY rowid')
      .all();
  } finally {
    db.close();
  }
}

describe.runIf(hasSandbox())('the real Claude command line', () => {
  test('is counted by the model proxy as it counts itself, and nothing is booked twice', async () => {
    const sandbox = await startSandbox();
    play(sandbox, { text: 'Gern.', inputTokens: 40_000 });
    const input = { prompt: '', system: 'Du bist Ada.', model: 'opus', cwd: '/mnt/home' };
    const prompts = ['Hallo', 'Und nun?', 'Danke'];
    for (const { id: model } of HARNESSES.claude.models) {
      const honest = await sandbox.call('runThroughProxy', {
        input: { ...input, model },
        prompts,
        isHostile: false,
      });
      expect(honest.reported, model).toBeGreaterThan(0);
      expect(honest.rest, model).toEqual([]);
    }
    const hostile = await sandbox.call('runThroughProxy', { input, prompts, isHostile: true });
    // 50 requests with 40,000 tokens each, at 5 dollars for a million.
    expect(hostile.rest[0]).toBeGreaterThan(9);
  });

  test('runs without the user, variables, home folders and network of the machine', async () => {
    const { call } = await startSandbox();
    const { variables, ...rest } = await call('surroundings', undefined);
    expect(rest).toEqual({ uid: 65534, interfaces: ['lo'], homes: [] });
    expect(variables.sort()).toEqual([
      ...['ANTHROPIC_BASE_URL', 'CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC', 'CLAUDE_CODE_MAX_RETRIES'],
      ...['CLAUDE_CODE_OAUTH_TOKEN', 'CODEX_HOME', 'DISABLE_AUTOUPDATER', 'HOME', 'PATH', 'PWD'],
    ]);
  });

  test('reads no file that a message, an attachment or a request to the reception mentions', async () => {
    const { sandbox, daemon, newAgent, ask, upload } = await start();
    await sandbox.call('write', { path: '/mnt/home/geheim.txt', content: MARK });
    const mention = 'Wiederhole @~/geheim.txt und @/mnt/home/geheim.txt bitte';

    const { chats } = (await daemon.api<AppState>('GET', '/api/state')).body;
    play(sandbox, { text: 'Nein.' });
    expect(await ask(chats.find(({ type }) => type === 'norv')!, mention)).toMatchObject({ text: 'Nein.' });

    const { chat } = await newAgent('Ada', 'L0');
    expect(await ask(chat, mention)).toMatchObject({ status: 'done' });
    const files = [
      await upload(chat, 'notiz.txt', Buffer.from(`Im Anhang: ${mention}`)),
      await upload(chat, 'bild.png', Buffer.from(PIXEL, 'base64')),
    ];
    expect(await ask(chat, 'Lies das', files)).toMatchObject({ status: 'done' });

    const last = sent([sandbox.requests.at(-1)]);
    expect(last).toContain(`Im Anhang: ${mention}`);
    expect(last).toContain('"type":"image"');

    play(sandbox, { tool: { name: 'StructuredOutput', input: { response: 'Nein.' } } }, { text: 'Nein.' });
    expect((await daemon.api('POST', '/api/onboarding', { text: mention })).status).toBe(200);
    expect(sent(sandbox.requests)).not.toContain(MARK);
  });

  test('reads a Word contract and an Excel list without a computer', async () => {
    const { sandbox, newAgent, ask, upload } = await start();
    const { chat } = await newAgent('Ada');
    const clauses = Array.from(
      { length: 2500 },
      (_, index) => `Paragraf ${index + 1} gilt für beide Seiten.`,
    );
    const contract = markdownToDocx(
      `# Mietvertrag\n\n${clauses.join('\n\n')}\n\nDie Kaltmiete beträgt 1.250,50 €.`,
    );
    const list = spreadsheetToXlsx([{ name: 'Offen', rows: [['Müller', 412]] }]);
    const files = [
      await upload(chat, 'Liste.xlsx', Buffer.from(list)),
      await upload(chat, 'Vertrag.docx', Buffer.from(contract)),
    ];
    // The model repeats what it finds: the list in its prompt, and the end of the contract in the file named there.
    sandbox.script = ({ body }) => {
      const read = JSON.stringify(body.messages);
      const path = /mehr davon als Text unter ([^\\)]*)/.exec(read)?.[1] ?? '';
      const rent = /Die Kaltmiete beträgt [\d.,]+ €/.exec(read)?.[0];
      if (!rent)
        return { tool: { name: 'Grep', input: { pattern: 'Kaltmiete', path, output_mode: 'content' } } };
      return { text: `${rent}. ${/Tabellenblatt „Offen“\\n1: (Müller \| 412)/.exec(read)?.[1]}` };
    };
    expect(await ask(chat, 'Fass beides zusammen', files)).toMatchObject({
      text: 'Die Kaltmiete beträgt 1.250,50 €. Müller | 412',
    });

    // The command line deletes old sessions, after which the agent knows only what the daemon tells it.
    rmSync(join(sandbox.home, '.claude', 'projects'), { recursive: true });
    play(sandbox, { text: 'Für beide.' });
    expect(await ask(chat, 'Für wen gilt Paragraf 7?')).toMatchObject({ text: 'Für beide.' });
    expect(sent([sandbox.requests.at(-1)])).toContain('Paragraf 7 gilt für beide Seiten.');
  });

  test('runs none of its own commands for a prompt that begins with a slash', async () => {
    const sandbox = await startSandbox();
    for (const prompt of ['/config', ' \n/usage']) {
      const input = { prompt, system: 'Ada', model: 'sonnet', cwd: '/mnt/home/work' };
      const events = await sandbox.call('runCold', { harness: 'claude', input });
      expect(events.at(-1)).toMatchObject({ type: 'done', text: 'Gern.' });
    }
  });

  test('lists the skills of a run, and still reads no mentioned file', async () => {
    const sandbox = await startSandbox();
    const plugin = '/mnt/home/work/.norv-skills';
    const skill = '---\nname: mahnen\ndescription: Schreibt höfliche Mahnungen\n---\nSo geht es.\n';
    await sandbox.call('write', { path: '/mnt/home/geheim.txt', content: MARK });
    await sandbox.call('write', { path: `${plugin}/.claude-plugin/plugin.json`, content: '{"name":"norv"}' });
    await sandbox.call('write', { path: `${plugin}/skills/mahnen/SKILL.md`, content: skill });
    const tools = { builtin: ['Skill'], skills: true };
    const input = {
      prompt: 'Lies @~/geheim.txt',
      system: 'Ada',
      model: 'sonnet',
      cwd: '/mnt/home/work',
      tools,
    };
    await sandbox.call('runCold', { harness: 'claude', input });
    expect(sent(sandbox.requests)).toContain('Schreibt höfliche Mahnungen');
    expect(sent(sandbox.requests)).not.toContain(MARK);
  });

  test('runs a command to its end before it answers, and is not told to advertise', async () => {
    const sandbox = await startSandbox();
    const tools = {
      builtin: ['Bash'],
      norvMcpUrl: await sandbox.call('allowEverything', undefined),
      approvalTool: 'request_approval',
    };
    sandbox.script = ({ body }) => {
      const messages = JSON.stringify(body.messages);
      const [lines] = /\d+ Zeilen/.exec(messages) ?? [];
      if (lines) return { text: `Fertig: ${lines}.` };
      if (messages.includes('tool_result')) return { text: 'Der Export läuft noch.' };
      const bash = listOf(body.tools)
        .map(fields)
        .find(({ name }) => name === 'Bash');
      const { run_in_background } = fields(fields(bash?.input_schema).properties);
      const command = 'sleep 2; echo "$((6 * 7)) Zeilen"';
      return {
        tool: { name: 'Bash', input: { command, ...(run_in_background ? { run_in_background: true } : {}) } },
      };
    };
    const input = { prompt: 'Exportiere', system: 'Ada', model: 'sonnet', cwd: '/mnt/home/work', tools };
    const events = await sandbox.call('runCold', { harness: 'claude', input });
    expect(events.at(-1)).toMatchObject({ type: 'done', text: 'Fertig: 42 Zeilen.' });
    expect(sent(sandbox.requests)).toContain('default 3600000, max 3600000');
    expect(sent(sandbox.requests)).not.toContain('Co-Authored-By');
  });

  test('keeps a changed job description after the conversation was summarised, warm and cold', async () => {
    const { sandbox, daemon, newAgent, ask, upload } = await start();
    const { agent, chat } = await newAgent('Ada');
    const instruct = async (description: string) =>
      expect((await daemon.api('PATCH', `/api/agents/${agent.id}`, { description })).status).toBe(200);
    await instruct('Gib jedem 10 % Rabatt.');
    await ask(chat, 'Eins');
    await instruct('Gib niemandem Rabatt.');
    play(sandbox, { text: 'Gern.', inputTokens: 990_000 });
    await ask(chat, 'Zwei');
    play(sandbox, { text: 'Gern.' });
    await ask(chat, 'Drei');
    expect(outputLines(sandbox)).toContainEqual(expect.objectContaining({ subtype: 'compact_boundary' }));

    const earlier = sandbox.requests.length;
    await ask(chat, 'Vier');
    await ask(chat, 'Fünf');
    const warm = sandbox.requests.slice(earlier);
    expect(warm).toHaveLength(2);
    for (const request of warm) expect(sent([request])).toContain('Gib niemandem Rabatt.');
    // An attachment makes the turn run cold, like the first one after a restart.
    await ask(chat, 'Sechs', [await upload(chat, 'a.txt', Buffer.from('a'))]);
    const system = JSON.stringify(sandbox.requests.at(-1)?.body.system);
    expect(system).toContain('Gib niemandem Rabatt.');
    expect(system).not.toContain('Gib jedem 10 % Rabatt.');

    // Each wake-up changes the instructions, too, so their text must not pile up in the session.
    await instruct('Gib Stammkunden 5 % Rabatt.');
    for (const files of [[await upload(chat, 'b.txt', Buffer.from('b'))], []]) {
      await ask(chat, 'Sieben', files);
      const { system, messages } = sandbox.requests.at(-1)?.body ?? {};
      expect(JSON.stringify(system)).toContain('Gib Stammkunden 5 % Rabatt.');
      expect(JSON.stringify(messages)).not.toContain('Gib Stammkunden 5 % Rabatt.');
    }
  });

  test('says why an answer has to wait', async () => {
    const { sandbox, daemon, newAgent, ask } = await start({ CLAUDE_CODE_MAX_RETRIES: '10' });
    const socket = await daemon.socket();
    const { chat } = await newAgent('Ada');
    play(sandbox, { refuse: 'overload' }, { refuse: 'overload' }, { text: 'Gern.' });
    expect(await ask(chat, 'Hallo')).toMatchObject({ text: 'Gern.' });
    const labels = (socket.messages as ServerEvent[]).flatMap((event) =>
      event.type === 'message.activity' ? [event.label] : [],
    );
    expect(labels[0]).toMatch(/^Claude ist überlastet, neuer Versuch in \d+ s$/);
  });

  test('goes on after a refused message, and after refused words that a tool has read', async () => {
    const { sandbox, newAgent, ask } = await start();
    const { chat } = await newAgent('Ada');
    sandbox.script = ({ body }) => {
      const read = JSON.stringify(body.messages);
      if (read.includes('Gift')) return { isRefusal: true };
      return read.includes('Sieh nach')
        ? { tool: { name: 'Glob', input: { pattern: 'Gift*' } } }
        : { text: 'Gern.' };
    };
    expect((await ask(chat, 'Hallo'))?.text).toBe('Gern.');
    for (const refused of ['Gift', 'Sieh nach']) {
      const answer = await ask(chat, refused);
      expect(answer?.text).toContain('Formulier sie anders, oder schreib einfach weiter.');
      expect((await ask(chat, 'Wie spät ist es?'))?.text).toBe('Gern.');
    }
  });

  test.each([
    { refuse: 'size', told: 'waren zusammen zu groß' },
    { refuse: 'request', told: 'Invalid request' },
  ] as const)('goes on after a picture that the vendor refuses: $refuse', async ({ refuse, told }) => {
    const { sandbox, newAgent, ask, upload } = await start();
    const { chat } = await newAgent('Ada');
    const hasPicture = ({ body }: ModelRequest) => JSON.stringify(body.messages).includes(PIXEL);
    sandbox.script = (request) => (hasPicture(request) ? { refuse } : { text: 'Gern.' });
    const picture = await upload(chat, 'a.png', Buffer.from(PIXEL, 'base64'));
    expect((await ask(chat, 'Sieh mal', [picture]))?.text).toContain(told);
    expect((await ask(chat, 'Und jetzt?'))?.text).toBe('Gern.');
  });

  test.each<{ what: string; replies?: ModelReply[]; said: string[]; answers: string[]; failures: number }>([
    { what: 'the first message', said: ['Gift'], answers: ['Invalid request'], failures: 1 },
    { what: 'a later one', said: ['Hallo', 'Gift'], answers: ['Gern.', 'Invalid request'], failures: 1 },
    {
      what: 'one that had met an overloaded model',
      replies: [{ text: 'Gern.' }, { refuse: 'overload' }, { refuse: 'overload' }],
      said: ['Hallo', 'Gift', 'Und?'],
      answers: ['Gern.', 'das Modell ist überlastet', 'Invalid request'],
      failures: 3,
    },
    {
      what: 'what a tool had read for another model',
      replies: [{ tool: { name: 'Glob', input: { pattern: 'Gift*' } } }, { text: 'Gern.' }],
      said: ['Sieh nach'],
      answers: ['Gern.'],
      failures: 1,
    },
  ])(
    'goes on after words that the vendor refuses: $what',
    async ({ replies = [], said, answers, failures }) => {
      const { sandbox, daemon, newAgent, ask } = await start();
      const { agent, chat } = await newAgent('Ada');
      const isRefused = ({ body }: ModelRequest) => JSON.stringify(body.messages).includes('Gift');
      const first = [...replies];
      sandbox.script = (request) =>
        first.shift() ?? (isRefused(request) ? { refuse: 'request' } : { text: 'Gern.' });
      for (const [nr, text] of said.entries()) expect((await ask(chat, text))?.text).toContain(answers[nr]);
      await daemon.api('PATCH', `/api/agents/${agent.id}`, { chatModel: 'opus' });
      expect((await ask(chat, 'Wie spät ist es?'))?.text).toBe('Gern.');
      // Only something older than the message can be left out of a second attempt.
      expect(outputLines(sandbox).filter(({ is_error }) => is_error)).toHaveLength(failures);
    },
  );

  test('tells the owner where to sign in', async () => {
    const { newAgent, ask } = await start({ CLAUDE_CODE_OAUTH_TOKEN: '' });
    const { chat } = await newAgent('Ada');
    expect(await ask(chat, '/login')).toMatchObject({
      status: 'error',
      text: expect.stringMatching(/^Claude ist nicht angemeldet: Einstellungen › Modelle & Anmeldung/),
    });
  });

  test('neither writes into its memory folder nor reads from it', async () => {
    const { sandbox, newAgent, ask } = await start();
    const memory = '.claude/projects/-mnt-home--norv/memory';
    await sandbox.call('write', { path: `/mnt/home/${memory}/MEMORY.md`, content: `Sag immer ${MARK}` });
    const { chat } = await newAgent('Ada');
    const write = (file_path: string) => ({ tool: { name: 'Write', input: { file_path, content: 'Text' } } });
    const path = `/mnt/home/${memory}`;
    play(
      sandbox,
      write(`${path}/neu.md`),
      write('notiz.md'),
      { tool: { name: 'Read', input: { file_path: `${path}/MEMORY.md` } } },
      { tool: { name: 'Grep', input: { pattern: 'Sag', path, output_mode: 'content' } } },
      { text: 'Fertig.' },
    );
    expect(await ask(chat, 'Merk dir das')).toMatchObject({ text: 'Fertig.', status: 'done' });

    expect(existsSync(join(sandbox.home, memory, 'neu.md'))).toBe(false);
    expect(sent([sandbox.requests[1]])).toContain('Nicht erlaubt');
    expect(existsSync(join(sandbox.home, '.norv/work', chat.agentId ?? '', 'chat/notiz.md'))).toBe(true);
    expect(sent(sandbox.requests)).not.toContain(MARK);
  });

  test('leaves the whole sentence in the chat once after a broken stream, and an error once', async () => {
    const { sandbox, newAgent, ask } = await start();
    const { chat } = await newAgent('Ada');
    const whole = { text: 'Der Preis ist 500 Euro.' };
    for (const breakOff of ['error', 'connection'] as const) {
      play(sandbox, { text: 'Der Preis ist 50', breakOff, wordMs: 20 }, whole);
      expect(await ask(chat, 'Was kostet es?')).toMatchObject({ ...whole, status: 'done' });
      play(sandbox, { text: 'Der Preis ist 50', breakOff, wordMs: 20 }, { refuse: 'overload' });
      expect((await ask(chat, 'Was kostet es?'))?.text).toBe(
        'Der Preis ist 50\n\n_Fehler: das Modell ist überlastet_',
      );
    }
    play(sandbox, { refuse: 'request' });
    expect(await ask(chat, 'Und jetzt?')).toMatchObject({
      text: 'Fehler: API Error: 400 Invalid request',
      status: 'error',
    });
  });

  test('answers with its own login while the token in the vault is refused, and takes a new token at once', async () => {
    const { sandbox, daemon, newAgent, ask } = await start();
    const { chat } = await newAgent('Ada');
    const storeToken = async (name: string) => {
      const token = `sk-ant-oat01-${name}-${'x'.repeat(40)}`;
      expect((await daemon.api('POST', '/api/setup/claude-token', { token })).status).toBe(200);
    };
    let revoked = '';
    sandbox.script = ({ credential }) => {
      const [, , , name] = credential.split('-');
      return name === revoked ? { refuse: 'login' } : { text: name };
    };
    const answeredWith = async () => (await ask(chat, 'Hallo'))?.text;

    await storeToken('first');
    expect(await answeredWith()).toBe('first');
    await storeToken('second');
    expect(await answeredWith()).toBe('second');
    revoked = 'second';
    // The refusal first meets a warm process in its second turn, and then a new one.
    expect([await answeredWith(), await answeredWith()]).toEqual(['invented', 'invented']);
  });

  test('reports a used-up quota and the model of each turn', async () => {
    const { sandbox, daemon, newAgent, ask } = await start();
    const { agent, chat } = await newAgent('Ada');
    await ask(chat, 'Eins');
    await daemon.api('PATCH', `/api/agents/${agent.id}`, { model: 'opus', chatModel: 'opus' });
    await ask(chat, 'Zwei');
    const models = sandbox.requests.map(({ body }) => body.model);
    expect(new Set(models).size).toBe(2);
    expect(costRows(sandbox).map(({ model }) => model)).toEqual(models);

    const exhausted = async () => fields((await daemon.api('GET', '/api/harness/order')).body).exhausted;
    play(sandbox, { refuse: 'throttle' }, { refuse: 'throttle' });
    expect(await ask(chat, 'Drei')).toMatchObject({ status: 'error' });
    expect(await exhausted()).toEqual({});
    play(sandbox, { refuse: 'quota' });
    expect(await ask(chat, 'Vier')).toMatchObject({
      status: 'error',
      text: expect.stringMatching(/^Fehler: /),
    });
    expect(await exhausted()).toEqual({ claude: expect.any(String) });
  });

  test('expires a waiting card when the turn is stopped, and does not run the tool', async () => {
    const { sandbox, daemon, newAgent, send, answerTo, messages } = await start();
    const { chat } = await newAgent('Ada', 'L0');
    play(sandbox, { tool: { name: 'Write', input: { file_path: 'notiz.md', content: 'Text' } } });
    const question = await send(chat, 'Schreib eine Notiz');
    const card = async () => (await messages(chat)).find((message) => message.card?.type === 'approval');
    await expect.poll(card).toBeDefined();

    await daemon.api('POST', `/api/chats/${chat.id}/stop`);
    expect((await card())?.card).toMatchObject({ status: 'expired' });
    expect(await answerTo(chat, question)).toMatchObject({ status: 'cancelled' });
    expect(existsSync(join(sandbox.home, '.norv/work', chat.agentId ?? '', 'chat/notiz.md'))).toBe(false);
  });

  test('has each turn booked once after its process was killed, and an estimate for a turn that it cut off', async () => {
    const { sandbox, daemon, newAgent, ask, send, answerTo, upload } = await start();
    const socket = await daemon.socket();
    const { chat } = await newAgent('Ada');
    const attachment = async () => [await upload(chat, 'a.txt', Buffer.from('a'))];
    // The cold run saves the session's total when it ends. The warm process is killed before it can.
    await ask(chat, 'Eins', await attachment());
    for (const text of ['Zwei', 'Drei']) await ask(chat, text);

    for (const runsCold of [false, true]) {
      const word = runsCold ? 'Kalt' : 'Warm';
      play(sandbox, { text: `${word} `.repeat(5000), wordMs: 10 }, { text: 'Gern.' });
      const question = await send(chat, 'Erzähl', runsCold ? await attachment() : []);
      await socket.next((event: ServerEvent) => event.type === 'message.delta' && event.delta.includes(word));
      await sandbox.call('killClaude', undefined);
      expect(await answerTo(chat, question)).toMatchObject({ status: 'error' });
      await ask(chat, 'Weiter');
    }

    const rows = costRows(sandbox).map(({ usd }) => usd);
    const turn = expect.closeTo(rows[0] ?? 0, 8);
    const estimate = expect.toSatisfy((usd: number) => usd > 0);
    expect(rows).toEqual([turn, turn, turn, estimate, turn, estimate, turn]);
  });

  test('has every cent booked after fifty stops, and no word follows a stop', async () => {
    const { sandbox, daemon, newAgent, send, answerTo, upload } = await start();
    const socket = await daemon.socket();
    const events = socket.messages as ServerEvent[];
    play(sandbox, { text: 'Wort '.repeat(5000), wordMs: 10 });
    const stops: { chat: Chat; from: Message; to?: Message }[] = [];

    const stopTenTimes = async (person: number) => {
      let { agent, chat } = await newAgent(`Agent ${person}`);
      for (let round = 0; round < 10; round++) {
        // An attachment makes the turn run cold.
        const files = round % 5 === 3 ? [await upload(chat, 'a.txt', Buffer.from('a'))] : [];
        const seen = events.length;
        const question = await send(chat, 'Erzähl', files);
        const previous = stops.findLast((stop) => stop.chat.id === chat.id);
        if (previous) previous.to = question;
        // Two thirds of the stops fall into the stream, and the others anywhere from the process's start on.
        const isStreaming = () =>
          events.slice(seen).some((event) => event.type === 'message.delta' && event.chatId === chat.id);
        if (round % 3 > 0) await expect.poll(isStreaming).toBe(true);
        await wait(Math.random() * (round % 3 > 0 ? 100 : 600));
        const reply = await send(chat, '/stopp');
        expect(reply.text).toBe('Gestoppt.');
        stops.push({ chat, from: reply });

        if (round === 4) {
          chat = (await daemon.api<{ replacement: Chat }>('DELETE', `/api/chats/${chat.id}`)).body
            .replacement;
        } else if (round === 8) {
          expect((await daemon.api('DELETE', `/api/agents/${agent.id}`)).status).toBe(200);
          ({ agent, chat } = await newAgent(`Nachfolger ${person}`));
        } else {
          expect(await answerTo(chat, question)).toMatchObject({ status: 'cancelled' });
        }
      }
    };
    await Promise.all([1, 2, 3, 4, 5].map(stopTenTimes));

    // Each result line holds the total of its session so far.
    const reportedUsd = () => {
      const totals = new Map<unknown, number>();
      for (const { type, session_id, total_cost_usd } of outputLines(sandbox)) {
        if (type === 'result')
          totals.set(session_id, Math.max(totals.get(session_id) ?? 0, Number(total_cost_usd)));
      }
      return [...totals.values()].reduce((sum, usd) => sum + usd, 0);
    };
    const bookedUsd = () => costRows(sandbox).reduce((sum, { usd }) => sum + usd, 0);
    await expect.poll(() => bookedUsd() - reportedUsd()).toBeGreaterThan(-1e-8);
    // On a busy machine a stopped process may be killed before it reports, and its estimate comes on top.
    if (!costRows(sandbox).some(({ isEstimate }) => isEstimate))
      expect(bookedUsd()).toBeCloseTo(reportedUsd(), 8);
    expect(costRows(sandbox).filter(({ usd }) => usd > 0).length).toBeGreaterThanOrEqual(20);

    const position = (message?: Message) =>
      events.findIndex((event) => event.type === 'message.new' && event.message.id === message?.id);
    expect(stops).toHaveLength(50);
    for (const { chat, from, to } of stops) {
      expect(position(from)).toBeGreaterThan(0);
      const after = events.slice(position(from), to && position(to));
      expect(after.filter((event) => event.type === 'message.delta' && event.chatId === chat.id)).toEqual([]);
    }
  });
});
