/**
 * The model's turns. The stand-in for the command line writes each request into a folder and plays the steps
 * that it finds there, as `played-turn.mjs` describes.
 */

import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { inFolder, writeJson } from './folder.ts';

const ANSWER_LIMIT_MS = 8000;
const SHOWN_END = 300;

/** Requests that nobody has to play: naming chats, reading them again for the memory, and testing a login. */
const PLAYED_BY_ITSELF = [
  { system: 'Du benennst Chats', runs: [['#say Ein Gespräch']] },
  { system: 'Du machst die Nachlese', runs: [['#say {}']] },
  { system: 'Rückblick eines KI-Agenten', runs: [['#say {}']] },
  { system: 'Antworte so knapp wie möglich', runs: [['#say OK']] },
];
writeJson('scenes.json', [...PLAYED_BY_ITSELF, { system: '', runs: [[`#played ${inFolder('turns')}`]] }]);

const fileOf = (turn: string, name = '') => inFolder('turns', turn, name);
const has = (turn: string, name: string) => existsSync(fileOf(turn, name));
const read = (turn: string, name: string) => readFileSync(fileOf(turn, name), 'utf8');

/** Describes the turns in which the model has to say what it does next. */
export function openTurns(): string[] {
  return readdirSync(inFolder('turns'))
    .filter((turn) => has(turn, 'who') && !has(turn, 'busy') && isOpen(turn))
    .map((turn) => {
      const end = read(turn, 'prompt').trim().slice(-SHOWN_END).replaceAll('\n', ' ⏎ ');
      return `Zug ${turn} (${read(turn, 'who')}): … ${end}`;
    });
}

function isOpen(turn: string): boolean {
  if (has(turn, 'ended')) return false;
  try {
    return process.kill(Number(read(turn, 'pid')), 0);
  } catch {
    return false;
  }
}

/** Returns the request, `system`, the names of all `tools`, what they have answered (`out`), or one tool's fields. */
export function showTurn(turn: string, part = 'prompt'): unknown {
  if (part === 'prompt' || part === 'system') return read(turn, part);
  if (part === 'out') {
    const outs = readdirSync(fileOf(turn)).filter((name) => name.endsWith('.out'));
    return outs.map((name) => read(turn, name));
  }
  const tools: { name: string; description?: string }[] = JSON.parse(read(turn, 'tools'));
  if (part !== 'tools') return tools.filter(({ name }) => name.endsWith(part));
  return tools.map(({ name, description = '' }) => `${name}: ${description.split('\n')[0]?.slice(0, 160)}`);
}

/** Lets the model take steps, and returns what its tools have answered. */
export async function answerTurn(turn: string, written: string): Promise<string> {
  if (!isOpen(turn)) throw new Error(`Der Zug ${turn} ist zu Ende, oder es gibt ihn nicht.`);
  const number = readdirSync(fileOf(turn)).filter((name) => name.endsWith('.in')).length + 1;
  const steps = JSON.stringify(parseSteps(written));
  writeFileSync(fileOf(turn, 'busy'), '');
  writeFileSync(fileOf(turn, 'new'), steps);
  renameSync(fileOf(turn, 'new'), fileOf(turn, `${number}.in`));
  const limit = Date.now() + ANSWER_LIMIT_MS;
  while (!has(turn, `${number}.out`) && isOpen(turn) && Date.now() < limit) await wait(50);
  if (has(turn, `${number}.out`)) return read(turn, `${number}.out`);
  if (!isOpen(turn)) return 'Der Zug wurde abgebrochen.';
  return `Das läuft noch; vielleicht wartet eine Karte. Die Antwort steht dann in: turn ${turn} out`;
}

/** Each step goes on until the next one. Text before the first step is said. */
function parseSteps(written: string): { name: string; value: string }[] {
  return written
    .trim()
    .split(/\n(?=#(?:tool|say|half|wait|fail|deaf|tokens)\b)/)
    .map((part) => {
      const [, name = 'say', value = part] = /^#(\w+)\s*([\s\S]*)$/.exec(part) ?? [];
      if (name !== 'tool') return { name, value: value.trim() };
      const [, tool = '', input = ''] = /^(\S+)\s*([\s\S]*)$/.exec(value) ?? [];
      const whole = /^(mcp__|[A-Z])/.test(tool) ? tool : `mcp__norv__${tool}`;
      return { name, value: `${whole} ${JSON.stringify(JSON.parse(input || '{}'))}` };
    });
}
