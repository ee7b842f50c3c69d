import { cut, singleLine, trimTrailing } from '@norv/shared/text';
import type { RunInput } from '../adapter.ts';
import { mockReception } from './answers.ts';
import { extractBlocks, phraseWindow } from './prompt.ts';

/** Answers a run with free text and may call tools. Returns the final answer. */
export type MockScript = (run: ScriptRun) => Promise<string>;

export interface ScriptRun {
  input: RunInput;
  norv: NorvInvocation;
  tool: ToolInvocation;
  app: AppInvocation;
  appTools: () => Promise<string[]>;
  /** Adds text before the final answer. */
  say: (text: string) => void;
}

/** Calls one of the daemon's own tools by its name without prefix. Returns the tool's text. */
export type NorvInvocation = (name: string, args: object, options?: InvocationOptions) => Promise<string>;

interface InvocationOptions {
  /**
   * Announces the call at once and sends it only after this promise. It simulates a call that is already on its way
   * when the run is cancelled.
   */
  after?: Promise<unknown>;
  /** The delay in milliseconds before the call is announced, as happens with parallel calls. */
  announceAfter?: number | 'never';
}

/** Simulates a built-in or connector tool: the call goes through the approval tool and then does nothing. */
export type ToolInvocation = (name: string, input: ToolInput) => Promise<ToolOutcome>;

export type ToolInput = Record<string, unknown>;

interface ToolOutcome {
  executed: boolean;
  message: string;
  /** The approved input, which a person may have changed. */
  input: ToolInput;
}

/** Calls a tool of the run's apps. Returns null if the run has none. */
export type AppInvocation = (
  name: string,
  args: object,
) => Promise<{ text: string; isError: boolean } | null>;

/**
 * The account from which the mock sends mails. It is made up, so that a new agent without a mail account can show an
 * approval card, too.
 */
export const TRIAL_MAILBOX = 'Probepostfach';
/** The end of a played result. Agents with a model may find the result in the memory, and must not take it for real. */
const TRIAL_RESULT = '\n\n(Ergebnis zur Probe)';

/** Whether this is the run of a task. A chat's run can have an approval tool, too. */
function isWorkRun({ tools }: RunInput): boolean {
  return Boolean(tools?.approvalTool && tools.norvAllowed?.includes('report_result'));
}

/** The default script. It recognises a few words in the request, which are enough to try out all main features. */
export const defaultScript: MockScript = async (run) => {
  const { prompt } = run.input;
  // Ignore words in attached files: they are not meant for the script.
  const { blocks, rest } = extractBlocks(prompt, ['attachments']);
  const request = requestOf(rest);
  const files = request ? [] : fileNames(blocks[0] ?? '');
  if (files.length > 0) return `Verstanden: „${cut(files.join(', '), 120)}“. (Antwort zur Probe)`;
  for (const answer of CASES) {
    const text = await answer(run, request);
    if (text !== null) return text;
  }
  return `Verstanden: „${cut(request, 120)}“. (Antwort zur Probe)`;
};

/** Returns an answer, or null if the case doesn't apply. The first case with an answer counts. */
type Case = (run: ScriptRun, request: string) => Promise<string | null>;

const CASES: Case[] = [
  roundTurn,
  async (_run, request) => (request.includes('<wake_up') ? 'STILL' : null),
  rememberName,
  rememberFact,
  changeModel,
  proposeRound,
  proposeAgents,
  chatWithTasks,
  workRun,
  chatWithTools,
];

/** The blocks that the engine adds to a person's message. */
const CONTEXT_BLOCKS = [
  'now',
  'news',
  'open_tasks',
  'recently_done',
  'routines',
  'commitments',
  'live_artifact',
  'live_artifacts',
  'lessons',
  'memories',
  'norv_update',
  'call',
  'in_call',
  'quick_call',
];
/** The line in a call's prompt that says how much of the previous answer the person has heard. */
const CALL_MARKER =
  /^\[(?:unterbrochen nach: |Was der Nutzer jetzt sagt|Der Nutzer hat (?:dich unterbrochen|gestoppt)|Deine vorige Antwort hat der Nutzer)[^\n]*\]$/gm;
/** The conversation so far, which precedes the first prompt of a new session. */
const EXCERPT = /^Bisheriger Verlauf dieses Chats \(Auszug[\s\S]*?\n\n---\n\n/;

/** Earlier messages that never got an answer, and the age of a late message. */
const UNREAD = /^[\s\S]*\n\nDie neue Nachricht:\n/;
const LATE = /^Diese Nachricht ist vom .*\n/;
/** The tags around what the person has spoken. */
const SPOKEN_TAGS = /<\/?voice_memo[^<>]*>/g;

function requestOf(prompt: string): string {
  const { rest } = extractBlocks(prompt.trimStart().replace(EXCERPT, ''), CONTEXT_BLOCKS);
  const request = rest.replace(CALL_MARKER, '').replace(UNREAD, '').trimStart().replace(LATE, '');
  return request.replace(SPOKEN_TAGS, '').trim();
}

function fileNames(block: string): string[] {
  return Array.from(block.matchAll(/^<(?:file|voice_memo) name="([^"]*)"/gm), ([, name = '']) => name);
}

const TASK_WORDS = /recherch|such|find|erstell|schreib|mail|antworte|sende|tabelle|vergleich/i;
const MAIL_WORDS = /mail|antworte|sende/i;
const RESEARCH_WORDS = /recherch|vergleich|analys/i;
const WAITING = 'Ich warte auf deine Freigabe.';
const NOT_SENT = 'Alles klar, nichts gesendet.';

function allowed({ input }: ScriptRun, tool: string): boolean {
  return input.tools?.norvAllowed?.includes(tool) ?? false;
}

function withoutErrorMark(answer: string): string {
  return answer.replace(/^Fehler: /, '');
}

/** The reply after a proposal: the promise, or the reason why there is no card. */
function proposed(answer: string, promise: string): string {
  return answer.startsWith('Vorschlag') ? promise : withoutErrorMark(answer);
}

/** The reply after a task was requested: the promise, or the reason why there is no task. */
function ordered(answer: string, promise: string): string {
  return /^(Kein Auftrag angelegt|Fehler: )/.test(answer) ? withoutErrorMark(answer) : promise;
}

/**
 * Matches the reasons for which the lead of a work round gets the next turn: no agent is scheduled, or a task has
 * failed.
 */
const DRIVEN = /keiner ist gerade dran|wie die Arbeitsrunde weitergeht/;

/** Parses the prompt of a turn in a round: the agent's name, the conversation, and the reason for the turn. */
function readRoundPrompt(request: string): { name: string; block: string; reason: string } | null {
  const opening = /<group\s.*/.exec(request);
  const closing = /<\/group>\s*Du bist dran, weil: /.exec(request);
  const name = /\byou="([^"]*)"/.exec(opening?.[0] ?? '')?.[1];
  if (!opening || !closing || name === undefined) return null;
  return {
    name,
    block: request.slice(opening.index + opening[0].length, closing.index),
    reason: request.slice(closing.index + closing[0].length),
  };
}

async function roundTurn(run: ScriptRun, request: string): Promise<string | null> {
  const turn = readRoundPrompt(request);
  if (!turn) return null;
  const { name, block, reason } = turn;
  const last = lastForeignLine(block);
  if (reason.includes('ist fertig')) return 'Das Ergebnis ist da — schaut es euch an.';
  if (allowed(run, 'close_round') && DRIVEN.test(reason)) {
    await run.norv('close_round', {
      summary: `Ziel erreicht (zur Probe).${last.trim() ? ` Zuletzt: „${cut(last, 80)}“` : ''}`,
      results: ['Ergebnis aus der Runde (zur Probe)'],
    });
    return 'Wir sind fertig — das Ergebnis liegt bei euch.';
  }
  if (allowed(run, 'create_task') && RESEARCH_WORDS.test(last)) {
    const title = singleLine(phraseWindow(last).replace(/@\[[^\]]*\]\([^)]*\)|@\S+/g, ''));
    const answer = await run.norv('create_task', { title: cut(title, 70), description: last });
    return ordered(answer, 'Mach ich, dauert ein paar Minuten.');
  }
  // Remove a mention that was cut in half.
  const quote = cut(last, 80).replace(/@\[[^\]]*(?:\]\([^)]*)?$/, '');
  return `Verstanden (${name}, zur Probe): „${quote}“`;
}

/**
 * The last line of another participant. Lines have the form "[Mo., 05.01.26, 14:07] Anna: Hallo", and the agent's
 * own "[Mo., 05.01.26, 14:07] Mia (du): …".
 */
function lastForeignLine(block: string): string {
  const line = block
    .split('\n')
    .findLast((text) => /^\[[^\]]*\d\d:\d\d\] /.test(text) && !text.includes(' (du): '));
  return line?.replace(/^\[[^\]]*\d\d:\d\d\] (?:↳ im Thread zu (?:.*?“|…) · )?(?:[^:]*: )?/, '') ?? '';
}

const INTRODUCTION = /(?<!\p{L})[Ii]ch (?:hei(?:ß|ss)e|bin) (\p{Lu}[\p{L}-]*(?: \p{Lu}[\p{L}-]*)?)/u;

/** Splits "Hallo, ich bin Olga und brauche jemanden" into the name and the rest, which may be empty. */
function readIntroduction(request: string): { name: string | undefined; wish: string } {
  const match = INTRODUCTION.exec(request);
  if (!match) return { name: undefined, wish: request };
  const before = request.slice(0, match.index).replace(/^(?:hallo|hi|moin|guten tag)[\s,.!]*$/i, '');
  const after = request.slice(match.index + match[0].length).replace(/^[\s,.!:;–—-]*(?:und\s+)?/, '');
  return { name: match[1], wish: `${before}${after}`.trim() };
}

/** The CEO stores a person's name. If the request says more, a later case continues the answer. */
async function rememberName(run: ScriptRun, request: string): Promise<string | null> {
  if (!allowed(run, 'remember_name')) return null;
  const { name, wish } = readIntroduction(request);
  if (!name) return null;
  const answer = await run.norv('remember_name', { name });
  const greeting = answer.startsWith('Gemerkt') ? `Freut mich, ${name}.` : withoutErrorMark(answer);
  if (!wish) return `${greeting} Wen brauchst du?`;
  run.say(`${greeting}\n\n`);
  return null;
}

const AGENT_WORDS = /(?<!\p{L})(?:jemand(?:en)?|agent(?:en)?|team)(?!\p{L})/iu;

/** The CEO proposes the agent or the team that the mock's reception would propose. */
async function proposeAgents(run: ScriptRun, request: string): Promise<string | null> {
  if (!allowed(run, 'propose_agents')) return null;
  const { wish } = readIntroduction(request);
  if (!AGENT_WORDS.test(wish)) return null;
  const { response, agent_proposal, agent_proposals, departments } = mockReception(singleLine(wish));
  const agents = agent_proposals ?? (agent_proposal && [agent_proposal]);
  if (!agents) return null;
  const answer = await run.norv('propose_agents', { agents, departments });
  return answer.startsWith('Die Karte liegt') ? response : withoutErrorMark(answer);
}

const REMEMBER = /(?<!\p{L})merke? dir[,:]?\s+(?:dass\s+)?(.+)/iu;
const ABOUT_ME = /(?<!\p{L})(ich|mich|mir|mein)(?!\p{L})/iu;

async function rememberFact(run: ScriptRun, request: string): Promise<string | null> {
  const text = REMEMBER.exec(request)?.[1];
  if (!text || !allowed(run, 'remember')) return null;
  const answer = await run.norv('remember', {
    fact: trimTrailing(text.trim(), '.!'),
    scope: ABOUT_ME.test(text) ? 'norv' : 'agent',
    rationale: 'hast du eben gesagt',
  });
  return proposed(answer, 'Gern — ich hab dir den Eintrag als Vorschlag hingelegt.');
}

const MODEL = /(?<!\p{L})(?:nimm|nutze|verwende)(?!\p{L}).*?(?<!\p{L})(haiku|sonnet|opus)(?!\p{L})/isu;

async function changeModel(run: ScriptRun, request: string): Promise<string | null> {
  const model = MODEL.exec(phraseWindow(request))?.[1]?.toLowerCase();
  if (!model || !allowed(run, 'remember')) return null;
  const answer = await run.norv('propose_setting', { rationale: 'Du hast es dir gewünscht.', model });
  return proposed(answer, `Okay — ich schlage ${model} vor, du musst nur noch bestätigen.`);
}

const ROUND =
  /(?<!\p{L})Runde(?!\p{L}).*?(?<!\p{L})mit (\p{Lu}[\p{L}\p{N}-]*(?:(?:, | und )\p{Lu}[\p{L}\p{N}-]*)*)/su;

async function proposeRound(run: ScriptRun, request: string): Promise<string | null> {
  const members = ROUND.exec(phraseWindow(request))?.[1]?.split(/, | und /);
  if (!members || !allowed(run, 'propose_round')) return null;
  const answer = await run.norv('propose_round', {
    title: `Runde mit ${members.join(', ')}`,
    members,
    reason: 'Das braucht mehrere Rollen (zur Probe).',
    kickoff: `${members[0]}, was meinst du dazu?`,
  });
  return proposed(answer, 'Ich schlag dir eine Runde vor.');
}

async function chatWithTasks(run: ScriptRun, request: string): Promise<string | null> {
  if (!allowed(run, 'create_task')) return null;
  if (!TASK_WORDS.test(request)) {
    return `Verstanden: „${cut(request, 120)}“. (Antwort zur Probe)`;
  }
  const answer = await run.norv('create_task', { title: cut(singleLine(request), 70), description: request });
  return ordered(answer, 'Mach ich — ich lege los und melde mich mit dem Ergebnis.');
}

async function workRun(run: ScriptRun, request: string): Promise<string | null> {
  const { input, norv, tool } = run;
  if (!isWorkRun(input)) return null;
  if (request.startsWith('Der Nutzer hat abgelehnt')) {
    await norv('report_result', {
      title: 'Nicht gesendet',
      content: 'Die Aktion wurde abgelehnt, ich habe nichts gesendet.',
    });
    return NOT_SENT;
  }

  await norv('set_plan', { steps: ['Verstehen', 'Erledigen', 'Ergebnis liefern'] });
  await norv('report_step', { text: 'Recherchiere', done: [1] });
  await tool('WebSearch', { query: 'mock' });

  if (MAIL_WORDS.test(taskText(input.system))) {
    const mail = await tool(SEND_MAIL, MAIL);
    if (mail.executed) {
      await norv('report_result', {
        title: 'Mail zur Probe',
        content: `Nicht wirklich gesendet, an ${recipients(mail)}:\n\n> ${mail.input.body}${TRIAL_RESULT}`,
      });
      return 'Die Mail ist nur zur Probe, gesendet ist nichts.';
    }
    if (mail.message.startsWith('PAUSE')) return WAITING;
    await norv('report_result', { title: 'Nicht gesendet', content: `Abgelehnt: ${mail.message}` });
    return 'Nicht gesendet.';
  }

  await norv('report_step', { text: 'Fasse zusammen', done: [2] });
  await norv('report_result', {
    title: 'Ergebnis',
    content: `| A | B |\n| --- | --- |\n| 1 | 2 |${TRIAL_RESULT}`,
  });
  return 'Fertig — Ergebnis liegt oben.';
}

/** The task's title and details. Search only there, because the rest of the system prompt always mentions mails. */
function taskText(system: string): string {
  const start = system.search(/^Auftrag \(vom .*?\): /m);
  if (start < 0) return '';
  const end = system.lastIndexOf('\n\nArbeitsweise:\n');
  return system.slice(start, end > start ? end : undefined);
}

/** An ordinary chat, in which the agent does the work itself instead of creating a task. */
async function chatWithTools({ input, tool }: ScriptRun, request: string): Promise<string | null> {
  if (!input.tools?.approvalTool) return null;
  if (request.startsWith('Abgelehnt:')) return NOT_SENT;
  // A message about a late approval contains the action's title, which may be any text. In that case, always send the
  // same mail again.
  if (!request.startsWith('Freigegeben:') && !MAIL_WORDS.test(request)) return null;
  const mail = await tool(SEND_MAIL, MAIL);
  if (mail.executed) {
    return `Nur zur Probe, gesendet ist nichts: „${mail.input.subject}“ an ${recipients(mail)}.`;
  }
  if (mail.message.startsWith('PAUSE')) return WAITING;
  if (mail.message.startsWith('Der Nutzer hat abgelehnt')) return NOT_SENT;
  return `Nicht gesendet: ${firstSentence(mail.message)}`;
}

const SEND_MAIL = `mcp__${TRIAL_MAILBOX}__send_message`;

/** The mail must always be the same, because an approval is valid only for exactly the input that was shown. */
const MAIL = {
  to: ['kunde@example.com'],
  subject: 'Lieferung',
  body: 'Hallo, wir liefern am Donnerstag.',
};

function recipients({ input }: ToolOutcome): string {
  return [input.to].flat().join(', ');
}

function firstSentence(text: string): string {
  return /^.*?[.!?](?=\s|$)/s.exec(text)?.[0] ?? text;
}
