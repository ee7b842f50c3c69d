/*
 * Builds the system prompts for chats, tasks, the CEO and the reception from shared fixtures and
 * checks the finished texts. Each entry of `PROMPTS` is compared with a stored snapshot and also
 * checked for gaps, repeated lines and values that were inserted by mistake. The tests after that
 * cover single rules that a snapshot alone wouldn't explain: trust levels, incognito agents, other
 * harnesses and the limit on listed folders. A changed fixture changes several snapshots at once.
 */
import { LEVEL_INFO } from '@norv/shared/approvals/levels';
import type { Project } from '@norv/shared/records/project';
import { describe, expect, test } from 'vitest';
import {
  agentSystem,
  type ChatToolsInfo,
  ceoSystemAddon,
  conciergeSystem,
  type PromptContext,
  type TaskRunInfo,
  workSystem,
} from './index.ts';
import type { ProjectContext } from './project-context.ts';

/**
 * `as const` keeps values such as `'L1'` and `'claude'` as literal types instead of widening them
 * to strings. The description contains headings and blank lines, so the snapshots show how a job
 * description in Markdown fits into the prompt.
 */
const MIA = {
  id: 'agt_mia',
  name: 'Mia',
  role: 'Schreibt die Angebote der Tischlerei Brandt.',
  description:
    '## Rolle & Auftrag\nDu schreibst Angebote, die Kunden verstehen.\n\n## Ton\nFreundlich und knapp.',
  level: 'L1',
  model: 'sonnet',
  harness: 'claude',
  departmentId: null,
  heartbeat: null,
  incognito: false,
} as const;

/**
 * The department id matches `dep_finance` in the prompts of the CEO and the reception. The CEO's
 * prompt also names Tom as the lead of that department.
 */
const TOM = {
  ...MIA,
  id: 'agt_tom',
  name: 'Tom',
  role: 'Führt die Bücher.',
  description: 'Du buchst jeden Beleg.',
  departmentId: 'dep_finance',
};

/**
 * Each memory contains a word that occurs in no other fixture text, such as "Gesellen" or "Tee".
 * The incognito test searches for these words, so if they change here, its pattern has to change
 * too, or it passes without checking anything.
 */
const CONTEXT: PromptContext = {
  norvInstructions: 'Preise immer netto nennen.',
  norvMemory: '- Die Tischlerei hat vier Gesellen.',
  memory: '- Angebote gehen als PDF hinaus.',
  personMemory: '- Trinkt Tee.',
  owner: 'Jonas',
};

const APPS = '- Postfach (Konto jonas@brandt.example, mcp__apps__postfach__…, 12 Werkzeuge)';

/**
 * Has nearly everything switched on, so that the optional parts of the chat rules appear in the
 * snapshots. The project is tested separately, with `MIRROR`.
 */
const TOOLS: ChatToolsInfo = {
  folder: '/data/work/mia/chat',
  shell: true,
  macFolders: [{ label: 'Downloads', mount: '/home/norv/Mac-Downloads' }],
  macPending: ['Dokumente'],
  project: null,
  browser: true,
  pdf: true,
  apps: true,
  connectors: ['Kalender'],
};

/**
 * `project` is declared at the end of the file, which works because function declarations are
 * hoisted. The path is the one on the user's device, while the second argument is the folder in
 * which the run works.
 */
const MIRROR = project(
  { name: 'Website', location: 'external', deviceId: 'dev_mac', path: '/Users/jonas/website' },
  '/data/device-projects/prj_1/mirror',
);
/**
 * Unlike in `MIRROR`, the project belongs to no device, and its path is relative.
 */
const FAIR = project(
  { name: 'Messe', location: 'norv', deviceId: null, path: 'messe' },
  '/data/projects/messe',
);

/** When the tasks were ordered. */
const ORDERED = '2031-01-24T15:30:00.000Z';

/**
 * The run directory is the same path that the prompt `task-from-outside` passes as its work
 * folder. The project lies outside of it.
 */
const OUTSIDE_RUN: TaskRunInfo = {
  project: FAIR,
  runDir: '/data/outside/mia/tasks/tsk_1',
  inContainer: true,
  outsideProject: 'read',
};

/**
 * The keys are also the file names of the snapshots, so renaming one requires renaming its file.
 * The values are functions, so a prompt that throws fails only its own tests instead of the
 * loading of the file. The variants differ in what is missing as well as in what is there: the
 * round has no owner and an empty personal memory, and one task has an empty description.
 */
const PROMPTS: Record<string, () => string> = {
  'chat-with-tools': () => agentSystem(MIA, CONTEXT, [MIA, TOM], APPS, null, TOOLS),
  'chat-without-tools': () => agentSystem(MIA, CONTEXT, [MIA, TOM], APPS),
  'chat-in-a-round': () =>
    agentSystem(
      MIA,
      {
        ...CONTEXT,
        owner: null,
        hasOtherPeople: true,
        personMemory: '',
        groupMemory: '- Der Stand ist 12 m² groß.',
        roundPeople: 'Jonas und Petra',
      },
      [MIA, TOM],
    ),
  'chat-incognito': () => agentSystem({ ...MIA, incognito: true }, CONTEXT, [MIA, TOM]),
  'chat-in-a-mirrored-project': () =>
    agentSystem(MIA, CONTEXT, [MIA, TOM], null, MIRROR, {
      folder: '/data/work/mia/chat',
      shell: false,
      macFolders: [],
      project: { folder: MIRROR.folder, writable: false, external: true },
    }),
  'task-on-claude': () =>
    workSystem(
      MIA,
      { title: 'Angebot für Familie Öz', description: 'Küche aus Eiche, 14 Fronten.', created: ORDERED },
      '/data/work/mia/tasks/tsk_1',
      ['Kalender'],
      { browser: true, downloads: '/data/work/mia/Downloads' },
      CONTEXT,
      {
        apps: APPS,
        appFiles: true,
        skills: ['Angebot (Aufruf `norv:angebot`)'],
        harness: 'claude',
        runDir: '/data/work/mia/tasks/tsk_1',
        inContainer: true,
        shell: true,
        pdfTool: true,
        readFolders: [
          { name: 'Mia', folder: '/data/work/mia', own: true },
          { name: 'Tom', folder: '/data/work/tom', own: false },
        ],
      },
    ),
  'task-on-codex': () =>
    workSystem(
      MIA,
      { title: 'Website aktualisieren', description: '', created: ORDERED },
      MIRROR.folder,
      [],
      { browser: false, withoutComputer: 'Docker läuft nicht' },
      CONTEXT,
      {
        skills: ['angebot'],
        harness: 'codex',
        project: MIRROR,
        runDir: '/data/device-projects/prj_1/tasks/tsk_1',
        inContainer: true,
        readFolders: [{ name: 'Tom', folder: '/data/rounds/cht_1/tom', own: false }],
        readScope: 'round',
      },
    ),
  'task-from-outside': () =>
    workSystem(
      MIA,
      { title: 'Anfrage vom Formular', description: 'Sie steht im Webhook.', created: ORDERED },
      '/data/outside/mia/tasks/tsk_1',
      [],
      { browser: false },
      CONTEXT,
      OUTSIDE_RUN,
    ),
  'ceo-add-on': () =>
    ceoSystemAddon(
      [
        { id: 'dep_finance', name: 'Finanzen', parentId: 'dep_office', leadId: TOM.id },
        { id: 'dep_office', name: 'Büro', parentId: null },
      ],
      [MIA, TOM],
      'claude',
      TOOLS,
    ),
  // Tom gets another harness, another model and a heartbeat here, so that the two agents differ in
  // the list. The departments are given with the parent first, while the CEO's prompt gets the
  // child first.
  reception: () =>
    conciergeSystem(
      [MIA, { ...TOM, harness: 'codex', model: 'gpt-6-sol', heartbeat: 'täglich 08:00' }],
      'Jonas',
      [
        { id: 'dep_office', name: 'Büro', parentId: null },
        { id: 'dep_finance', name: 'Finanzen', parentId: 'dep_office' },
      ],
      CONTEXT,
      ['agt_mia'],
    ),
};

describe.each(Object.entries(PROMPTS))('the prompt %s', (name, build) => {
  test('matches its snapshot', async () => {
    // The path is relative to this test file. The comparison is asynchronous, so without `await` a
    // mismatch could be missed. After an intended change, the snapshots are rewritten with
    // Vitest's update option.
    await expect(build()).toMatchFileSnapshot(`./snapshots/${name}.md`);
  });

  test('has no large gaps, repeated lines or missing values', () => {
    const prompt = build();
    // Rejects two blank lines in a row, double spaces after text, spaces at the end of a line, and
    // values that a template has turned into words. Indentation is allowed, because the double
    // spaces have to follow a character that is neither a space nor a line break.
    expect(prompt).not.toMatch(/\n\n\n|[^\n ] {2,}|[ \t]\n|\bundefined\b|\bnull\b|\bfalse\b|\[object/);
    // Lines of up to three characters may repeat, above all blank ones. From four characters on, a
    // repeated line makes the set smaller than the list, so fixture texts mustn't share a line
    // either.
    const rules = prompt.split('\n').filter((line) => line.length > 3);
    expect(new Set(rules).size).toBe(rules.length);
  });
});

test.each(LEVEL_INFO)(
  'an agent at $id knows what needs a card there, and shows drafts in the chat',
  ({ id, text }) => {
    // The rules have to be there both with and without tools.
    for (const tools of [null, TOOLS]) {
      const prompt = agentSystem({ ...MIA, level: id }, CONTEXT, [], APPS, null, tools);
      // The expected text has no closing quotation mark, so the prompt may continue after the
      // explanation. That explanation comes from `LEVEL_INFO`, which keeps the agent's version the
      // same as the one in the shared list.
      expect(prompt).toContain(`- Vertrauensstufe ${id}. So ist sie dem Nutzer erklärt: „${text}`);
      expect(prompt).toContain('Will er einen Text vorher sehen, zeigst du ihn im Chat.');
    }
  },
);

test('an incognito agent gets the instructions for all agents, but no memories', () => {
  const incognito = { ...MIA, incognito: true };
  const task = { title: 'Angebot', description: '', created: ORDERED };
  // `CONTEXT` has no memory of a round. With it added, the context holds each of the four kinds of
  // memory, and the pattern below looks for one phrase from each.
  const remembered = { ...CONTEXT, groupMemory: 'Der Stand ist groß.' };
  for (const prompt of [
    agentSystem(incognito, remembered),
    workSystem(incognito, task, '/w', [], { browser: false }, remembered),
  ]) {
    // Without this check, a prompt that drops the whole knowledge section would pass as well.
    expect(prompt).toContain('Anweisungen für alle (NORV.md):\nPreise immer netto nennen.');
    expect(prompt).not.toMatch(/Gesellen|PDF hinaus|Tee|Stand ist groß/);
  }
});

test("the prompts for other harnesses name none of Claude's tools", () => {
  const task = { title: 'Angebot', description: '', created: ORDERED };
  const run: TaskRunInfo = { harness: 'grok', inContainer: true, skills: ['angebot'], runDir: '/w' };
  const prompt = workSystem(MIA, task, '/w', [], { browser: true }, CONTEXT, run);
  // The short names are matched only as whole words and with a capital letter, so "README" or a
  // lowercase "read" is allowed.
  expect(prompt).not.toMatch(/WebSearch|WebFetch|\b(Bash|Read|Write|Edit|Glob|Grep)\b|Werkzeug Skill/);
  expect(prompt).toContain('(unter .grok/skills/<name>/ im Arbeitsordner)');
});

test('a run lists at most thirty readable folders', () => {
  // One folder more than the limit: A0 to A29 are the thirty that are listed, and A30 is the first
  // to be left out.
  const readFolders = Array.from({ length: 31 }, (_, i) => ({
    name: `A${i}`,
    folder: `/f${i}/`,
    own: false,
  }));
  const task = { title: 'Angebot', description: '', created: ORDERED };
  const prompt = workSystem(MIA, task, '/w', [], { browser: false }, CONTEXT, { readFolders });
  expect(prompt).toContain('- A29: /f29/\n');
  // The slashes on both sides make the path unambiguous, so a folder such as `/f3/` can't be
  // mistaken for it.
  expect(prompt).not.toContain('/f30/');
});

/**
 * Builds a project context with only the four given fields. The cast hides the missing ones from
 * the compiler, so a prompt that starts to use another field of the project gets `undefined` here
 * until the fixture is extended.
 */
function project(
  values: Pick<Project, 'name' | 'location' | 'deviceId' | 'path'>,
  folder: string,
): ProjectContext {
  const text = `Projekt: ${values.name}\n\n<project_briefing project="${values.name}">\nAlles auf Deutsch.\n</project_briefing>`;
  return { project: values as Project, folder, chain: [], text };
}
