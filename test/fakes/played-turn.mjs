/**
 * A turn in which somebody plays the model. Each turn has a folder with the files `system`, `prompt`, `tools` and `who`.
 * The player puts lists of steps there as `1.in`, `2.in` and so on, and reads what the tools have answered in `1.out`.
 * Like a model's, the turn ends with the first steps that call no tool. Then there is a file `ended`.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

/** @typedef {import('./scenario.mjs').Step} Step */
/** @typedef {import('./scenario.mjs').Failure} Failure */
/** @typedef {{ text: string, failed: Failure | null }} Result */

/**
 * @param {string} turns The folder of all turns.
 * @param {{ system: string, prompt: string, tools: object[] }} request
 * @param {(steps: Step[]) => Promise<Result & { answers: string[] }>} play
 * @param {AbortSignal} signal
 * @returns {Promise<Result>}
 */
export async function playedTurn(turns, { system, prompt, tools }, play, signal) {
  const daemon = process.ppid;
  const folder = newFolder(turns);
  const write = (/** @type {string} */ name, /** @type {string} */ text) =>
    writeFileSync(join(folder, name), text);
  const schemaAt = process.argv.indexOf('--json-schema') + 1;
  const format = schemaAt > 0 ? `\n\n[Antworte mit JSON nach ${process.argv[schemaAt]}]` : '';
  write('pid', String(process.pid));
  write('system', system);
  write('prompt', prompt + format);
  write('tools', JSON.stringify(tools));
  write('who', /^Du bist (.+?), ein KI-Agent/.exec(system)?.[1] ?? system.slice(0, 70));
  try {
    for (let number = 1; ; number++) {
      const input = join(folder, `${number}.in`);
      while (!existsSync(input)) {
        await sleep(50, undefined, { signal });
        // A killed daemon ends nobody, and nobody would answer any more.
        if (process.ppid !== daemon) process.exit(1);
      }
      /** @type {Step[]} */
      const steps = JSON.parse(readFileSync(input, 'utf8'));
      const { answers, ...result } = await play(steps);
      const isOver = result.failed !== null || !steps.some(({ name }) => name === 'tool');
      if (isOver) write('ended', '');
      write(`${number}.out`, isOver ? 'Der Zug ist zu Ende.' : answers.join('\n---\n'));
      // The player marks a turn as busy while its steps run.
      rmSync(join(folder, 'busy'), { force: true });
      if (isOver) return result;
    }
  } finally {
    write('ended', '');
  }
}

/** @param {string} parent */
function newFolder(parent) {
  for (let number = readdirSync(parent).length + 1; ; number++) {
    const folder = join(parent, String(number).padStart(3, '0'));
    try {
      mkdirSync(folder);
      return folder;
    } catch {
      // Another process has just taken this number.
    }
  }
}
