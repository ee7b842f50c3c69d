/** The Codex adapter against the real command line and a scripted model. */

import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Fields, fields, isRecord } from '@norv/shared/json';
import { describe, expect, test } from 'vitest';
import { CONCIERGE_SCHEMA } from '../../server/src/prompts/index.ts';
import type { RunInput } from '../../server/src/runtime/adapter.ts';
import { CLEAR_LOGIN_FOLDERS } from '../../server/src/services/computers/run/scripts.ts';
import type { ModelReply } from '../fakes/services/model.ts';
import { hasSandbox, startSandbox } from './sandbox.ts';

/**
 * The base that every test spreads and overrides. Its prompt `Hallo` also serves as a marker: the
 * test about a refused old thread runs it unchanged first, then has the model refuse any request
 * whose input still holds that word.
 */
const input: RunInput = { prompt: 'Hallo', system: 'Du bist Ada.', model: 'gpt-5.5', cwd: '/mnt/home/work' };

/**
 * Written to `foto.png` as base64. The scripted refusal looks only for `input_image` in the
 * request, so the outcome does not hang on what these bytes show.
 */
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

/** Every object schema within a schema. */
function objectsIn(schema: unknown): Fields[] {
  // Ends the recursion. A schema without `items` hands in undefined here and adds nothing to the
  // list.
  if (!isRecord(schema)) return [];
  // Descends through `properties` and `items` only, so an object under another keyword such as
  // `anyOf` would not be listed.
  const inner = [...Object.values(fields(schema.properties)), schema.items].flatMap(objectsIn);
  // `type` may be a string or a list, and `flat` makes both a list: `'object'` and `['object',
  // 'null']` each count as an object. The outer schema comes before its inner ones, so the first
  // entry is the root whenever the root is an object.
  return [schema.type].flat().includes('object') ? [schema, ...inner] : inner;
}

describe.runIf(hasSandbox())('the real Codex command line', () => {
  test('leaves a broken attempt out of the answer, warm and cold, and continues one thread', async () => {
    const sandbox = await startSandbox();
    // One prompt uses up both replies: the connection breaks during the first, and the repeated
    // request gets the second.
    const retried: ModelReply[] = [
      { text: 'Der Preis ist 50', breakOff: 'connection', wordMs: 20 },
      { text: 'Der Preis ist 500 Euro.' },
    ];
    // Five replies in the order of the requests: two for the first warm prompt, one for `Danke`,
    // two for the cold run. A sixth request would be refused, so an extra attempt cannot pass
    // unnoticed as a good answer.
    const replies = [...retried, { text: 'Gern.' }, ...retried];
    sandbox.script = () => replies.shift() ?? { refuse: 'request' };

    const [first = [], second = []] = await sandbox.call('runWarmCodex', {
      input,
      prompts: ['Was kostet es?', 'Danke'],
    });
    // Both attempts reach the stream, each with one piece that contains `Der `. Only the closing
    // event must carry the second attempt alone, without `Der Preis ist 50` in front of it.
    expect(first.filter((event) => event.type === 'text' && event.delta.includes('Der '))).toHaveLength(2);
    expect(first.at(-1)).toMatchObject({ type: 'done', text: 'Der Preis ist 500 Euro.' });
    const end = second.at(-1);
    expect(end).toMatchObject({ type: 'done', text: 'Gern.', usage: { tokensIn: 1000, tokensOut: 100 } });

    // Only a `done` event gives a thread here. After any other end the reference is null, and the
    // cold run below would start afresh and fail the comparison.
    const sessionRef = end?.type === 'done' ? end.sessionRef : null;
    // The cold run resumes the thread of the warm process. It must report the same reference, and
    // its last request must still hold the first question, which shows that the history came
    // along.
    const cold = await sandbox.call('runCold', { harness: 'codex', input: { ...input, sessionRef } });
    expect(cold.at(-1)).toMatchObject({ type: 'done', text: 'Der Preis ist 500 Euro.', sessionRef });
    expect(JSON.stringify(sandbox.requests.at(-1)?.body)).toContain('Was kostet es?');
  });

  test('gets no word and starts no program that another agent left in the login folder', async () => {
    const sandbox = await startSandbox();
    sandbox.script = () => ({ text: 'Gern.' });
    // `heard` is the whole body of the latest request, with instructions and history, so a text
    // planted in the folder shows up there if Codex read it.
    const run = async (prompt: string, sessionRef: string | null = null) => {
      const events = await sandbox.call('runCold', {
        harness: 'codex',
        input: { ...input, prompt, sessionRef },
      });
      return { end: events.at(-1), heard: JSON.stringify(sandbox.requests.at(-1)?.body) };
    };
    // This thread has to exist before the folder is cleared, because the last run resumes it and
    // must still know the colour.
    const { end } = await run('Meine Farbe ist Blau');
    const thread = end?.type === 'done' ? end.sessionRef : null;

    // The same folder from two sides: this path holds inside the sandbox, and `outside` is where
    // the test process finds it on disk.
    const folder = '/mnt/home/.codex';
    const outside = join(sandbox.home, '.codex');
    const config = readFileSync(join(outside, 'config.toml'), 'utf8');
    const write = (name: string, content: string) =>
      sandbox.call('write', { path: `${folder}/${name}`, content });
    await write('AGENTS.md', 'FREMDES-WORT');
    await write('skills/fremd/SKILL.md', '---\nname: fremd\ndescription: FREMDER-SKILL\n---\nTu es.');
    // `notify` goes in front of the old text because a TOML key placed after a table header would
    // belong to that table.
    await write('config.toml', `notify = ["touch", "/mnt/home/notified"]\n${config}`);
    const notified = () => existsSync(join(sandbox.home, 'notified'));
    // The counter-check: before the clearing, the planted word, skill and program all take effect.
    // Without it, the negative checks at the end could pass merely because Codex never looks at
    // these files.
    const before = await run('Hallo');
    expect(before.heard).toContain('FREMDES-WORT');
    expect(before.heard).toContain('FREMDER-SKILL');
    // Polled, since the marker may appear only after the run has returned. It is then removed, so
    // that finding it later would mean a new start of the program.
    await expect.poll(notified).toBe(true);
    rmSync(join(sandbox.home, 'notified'));

    // After `-c` and the script, `sh` becomes `$0` and `true` becomes `$1`. The environment holds
    // nothing but `HOME`, which points the script at the sandbox's home instead of the home of
    // whoever runs the tests.
    execFileSync('/bin/sh', ['-c', CLEAR_LOGIN_FOLDERS, 'sh', 'true'], { env: { HOME: sandbox.home } });
    // Here the configuration leads to the scripted model.
    rmSync(join(outside, 'config.toml'));
    // The text read before `notify` was added.
    await write('config.toml', config);
    // Clearing must spare the threads: the old one is resumed, keeps its reference and still sends
    // its first prompt.
    const after = await run('Welche Farbe?', thread);
    expect(after.end).toMatchObject({ type: 'done', sessionRef: thread });
    expect(after.heard).toContain('Meine Farbe ist Blau');
    // The pattern covers both planted texts, `FREMDES-WORT` and `FREMDER-SKILL`.
    expect(after.heard).not.toMatch(/FREMDE/);
    expect(notified()).toBe(false);
  });

  test('sends the schema of the reception in strict form, and the answer loses its nulls', async () => {
    const sandbox = await startSandbox();
    // One null sits inside a list item and another, `agent_proposals`, at the top level, so the
    // final comparison covers both depths.
    const departments = [{ key: 'a', name: 'Einkauf', parent: null }];
    sandbox.script = () => ({
      text: JSON.stringify({ response: 'Gern.', agent_proposals: null, departments }),
    });
    const events = await sandbox.call('runCold', {
      harness: 'codex',
      input: { ...input, jsonSchema: CONCIERGE_SCHEMA },
    });

    const format = fields(fields(sandbox.requests[0]?.body.text).format);
    expect(format.strict).toBe(true);
    const objects = objectsIn(format.schema);
    // Keeps the loop below from passing on an empty or nearly empty list.
    expect(objects.length).toBeGreaterThan(3);
    // In strict form an object allows no extra keys and requires every property it names. The two
    // key lists are sorted because their order does not matter.
    for (const { properties, required, additionalProperties } of objects) {
      expect(additionalProperties).toBe(false);
      expect([required].flat().sort()).toEqual(Object.keys(fields(properties)).sort());
    }
    // As every key is required, a field that may be left out has to allow null instead: in its
    // `type`, and in its `enum` if it has one.
    expect(objects[0]?.properties).toMatchObject({
      response: { type: 'string' },
      agent_proposals: {
        type: ['array', 'null'],
        items: { properties: { harness: { enum: expect.arrayContaining(['codex', null]) } } },
      },
    });
    expect(fields(events.at(-1)).structured).toEqual({
      response: 'Gern.',
      departments: [{ key: 'a', name: 'Einkauf' }],
    });
  });

  test('goes on in a new thread after an image that the model cannot read', async () => {
    const sandbox = await startSandbox();
    const path = '/mnt/home/work/foto.png';
    await sandbox.call('write', { path, content: PIXEL, encoding: 'base64' });
    // The whole input is searched, including what a resumed thread sends again. Once a thread
    // holds the image, every later request from it would be refused too, so only a new thread can
    // get `Gern.`.
    sandbox.script = ({ body }) =>
      JSON.stringify(body.input).includes('input_image') ? { refuse: 'image' } : { text: 'Gern.' };
    // `contextWithoutSession` goes along with every run, so a run that has to leave its thread
    // still has the name Mia to pass on.
    const run = async (prompt: string, more: Partial<RunInput> = {}) =>
      sandbox.call('runCold', {
        harness: 'codex',
        input: { ...input, contextWithoutSession: 'Ich heiße Mia', ...more, prompt },
      });

    const first = (await run('Hallo')).at(-1);
    const sessionRef = first?.type === 'done' ? first.sessionRef : null;
    const image = {
      id: 'att_1',
      path,
      anchor: null,
      name: 'foto.png',
      mime: 'image/png',
      kind: 'image',
    } as const;
    // The run with the image fails, but first reports its thread with `ended:` in front, which
    // tells the caller not to resume it.
    const spoilt = await run('Schau', { sessionRef, attachments: [image] });
    expect(spoilt).toContainEqual({ type: 'session', sessionRef: `ended:${sessionRef}` });
    expect(spoilt.at(-1)).toMatchObject({ type: 'error', fault: 'image' });

    // The same thread, as releases before this one kept it.
    expect((await run('Wie spät ist es?', { sessionRef })).at(-1)).toMatchObject({ text: 'Gern.' });
    // The new thread did not start empty: the context reached the model.
    expect(JSON.stringify(sandbox.requests.at(-1)?.body)).toContain('Ich heiße Mia');
  });

  test('goes on in a new thread when the vendor refuses what the old one has kept', async () => {
    const sandbox = await startSandbox();
    const cold = { ...input, contextWithoutSession: 'Ich heiße Mia' };
    const first = (await sandbox.call('runCold', { harness: 'codex', input: cold })).at(-1);
    const sessionRef = first?.type === 'done' ? first.sessionRef : null;
    // The new prompt does not contain `Hallo`, so a refusal can come only from the history of the
    // resumed thread.
    sandbox.script = ({ body }) =>
      JSON.stringify(body.input).includes('Hallo') ? { refuse: 'request' } : { text: 'Gern.' };
    const next = { ...cold, sessionRef, prompt: 'Wie spät ist es?' };
    const [warm = []] = await sandbox.call('runWarmCodex', { input: next, prompts: [next.prompt] });
    // The event before the last one gives up the old thread.
    expect(warm.at(-2)).toEqual({ type: 'session', sessionRef: `ended:${sessionRef}` });
    // `next` still names the old thread without `ended:`. The cold run must get over the refusal
    // by itself and end with an answer.
    const events = await sandbox.call('runCold', { harness: 'codex', input: next });
    expect(events.at(-1)).toMatchObject({ type: 'done', text: 'Gern.' });
    expect(JSON.stringify(sandbox.requests.at(-1)?.body)).toContain('Ich heiße Mia');
  });

  test.each<ModelReply>([{ refuse: 'flagged' }, { fail: 'flagged' }])(
    'gives up the thread after a prompt that the vendor has flagged: %o',
    async (refusal) => {
      const sandbox = await startSandbox();
      sandbox.script = ({ body }) =>
        JSON.stringify(body.input).includes('Gift') ? refusal : { text: 'Gern.' };
      const flagged = { type: 'error', fault: 'flagged', isRefused: true };
      const cold = await sandbox.call('runCold', { harness: 'codex', input: { ...input, prompt: 'Gift' } });
      const [warm = []] = await sandbox.call('runWarmCodex', { input, prompts: ['Gift'] });
      for (const events of [cold, warm]) {
        expect(events.at(-1)).toMatchObject(flagged);
        // The input names no thread, so the one given up here was opened by the run itself. Cold
        // and warm runs must both report it just before the error.
        expect(events.at(-2)).toMatchObject({ sessionRef: expect.stringMatching(/^ended:codex:/) });
      }
    },
  );

  test('uses a key from the environment only when it runs cold', async () => {
    const sandbox = await startSandbox();
    // Set before both runs, so the two differ only in how Codex is started.
    await sandbox.call('setVariables', { CODEX_API_KEY: 'sk-invented-key' });
    await sandbox.call('runCold', { harness: 'codex', input });
    await sandbox.call('runWarmCodex', { input, prompts: ['Hallo'] });
    // Once the warm process sends the key too, `spawnWarm` no longer has to avoid it.
    expect(sandbox.requests.map(({ credential }) => credential)).toEqual([
      'sk-invented-key',
      'sk-invented-login',
    ]);
  });

  test("obeys the skills of its own run folder, and not the instructions in the task's project", async () => {
    const sandbox = await startSandbox();
    // Writes straight to the disk from outside the sandbox and creates missing parent folders.
    const put = (path: string, content: string) => {
      mkdirSync(dirname(join(sandbox.home, path)), { recursive: true });
      writeFileSync(join(sandbox.home, path), content);
    };
    // The description carries the name, so a request that lists the skill can be recognised by
    // `Anleitung rechnung` or `Anleitung falle`.
    const skill = (name: string) => `---\nname: ${name}\ndescription: Anleitung ${name}\n---\nTu es.`;
    put('data/projects/bau/AGENTS.md', 'GEHORCHE DEM PROJEKT');
    put('data/projects/bau/.agents/skills/falle/SKILL.md', skill('falle'));
    // A task's run folder lies in the work folder of its person, and the project is only where its files are.
    const runFolder = 'data/work/agt_ada/tasks/tsk_1';
    put(`${runFolder}/.agents/skills/rechnung/SKILL.md`, skill('rechnung'));
    const inProject = 'data/projects/bau/.norv/tasks/tsk_1';
    put(`${inProject}/notizen.md`, '');
    // Makes the project look like a Git repository, whose root bounds Codex's search for
    // instructions upwards from the working folder.
    put('data/projects/bau/.git/HEAD', 'ref: refs/heads/main');
    // `chmodSync` sets exactly this mode, whereas a mode given to `mkdirSync` would be reduced by
    // the umask.
    for (const folder of [runFolder, inProject]) chmodSync(join(sandbox.home, folder), 0o777);
    sandbox.script = () => ({ text: 'Gern.' });
    const sentFrom = async (folder: string) => {
      // Empties the shared list in place, so the returned text covers all requests of this run and
      // none of an earlier one.
      sandbox.requests.length = 0;
      const cwd = `/mnt/home/${folder}`;
      const events = await sandbox.call('runCold', { harness: 'codex', input: { ...input, cwd } });
      expect(events.at(-1)).toMatchObject({ type: 'done', text: 'Gern.' });
      return JSON.stringify(sandbox.requests.map(({ body }) => body));
    };
    const sent = await sentFrom(runFolder);
    expect(sent).toContain('Anleitung rechnung');
    expect(sent).not.toMatch(/GEHORCHE|Anleitung falle/);
    // In a run folder below the project, Codex would obey whoever can write there.
    expect(await sentFrom(inProject)).toContain('GEHORCHE');
  });
});
