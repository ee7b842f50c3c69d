/*
 * Checks that `endLeftovers` ends the processes recorded by `noteProcess`, using real processes
 * that ignore SIGTERM. The first call of `endLeftovers` in each test also sets the folder for the
 * notes, since `noteProcess` receives none, so it must come before the first note. The second call
 * plays the next daemon.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { signalGroup } from '#base/processes/group.ts';
import { identifyProcess, mayBeRunning } from '#base/processes/identity.ts';
import { endLeftovers, noteProcess } from './leftovers.ts';

async function stubborn(): Promise<ChildProcess> {
  const script = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000); console.log("ready")';
  const child = spawn('node', ['-e', script], { stdio: ['ignore', 'pipe', 'ignore'] });
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child.stdout, 'data');
  return child;
}

test('a local app ends with its launcher, also if only the launcher obeys', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'norvd-leftovers-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  await endLeftovers(dataDir);
  const server = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000); console.log(process.pid)';
  // `$0` is the path of Node and `$1` the script. The final `true` keeps the shell from replacing
  // itself with Node, so that launcher and server stay two processes.
  const args = ['-c', '"$0" -e "$1"; true', process.execPath, server];
  // `detached` makes the launcher the leader of its own process group, so that one signal to the
  // group reaches the server too.
  const launcher = spawn('sh', args, { stdio: ['ignore', 'pipe', 'ignore'], detached: true });
  const pid = Number(String((await once(launcher.stdout, 'data'))[0]));
  onTestFinished(() => void signalGroup(launcher.pid ?? 0, 'SIGKILL'));
  noteProcess(launcher.pid, { isGroup: true });

  await endLeftovers(dataDir);
  expect(mayBeRunning(identifyProcess(pid))).toBe(false);
  expect(readdirSync(dataDir)).toEqual([]);
});

test('the next daemon ends the remaining command lines, and no other process with a reused id', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'norvd-leftovers-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  await endLeftovers(dataDir);
  const [left, stranger, ended] = await Promise.all([stubborn(), stubborn(), stubborn()]);
  noteProcess(left.pid);
  noteProcess(stranger.pid);
  // Removes the note at once although the process keeps running, so the cleanup must leave this
  // process alone.
  noteProcess(ended.pid)();
  const notes = readdirSync(dataDir);
  expect(notes).toHaveLength(2);

  const ofStranger = join(dataDir, notes.find((name) => name.endsWith(`-${stranger.pid}`)) ?? '');
  const identity = JSON.parse(readFileSync(ofStranger, 'utf8'));
  // The same id with another start time stands for a reused id.
  writeFileSync(ofStranger, JSON.stringify({ ...identity, start: 'earlier' }));
  // A note that was cut off while being written must not stop the cleanup, and is deleted too.
  writeFileSync(join(dataDir, `${notes[0]}0`), '{"pid":');

  await endLeftovers(dataDir);
  await expect.poll(() => left.signalCode).toBe('SIGKILL');
  expect([stranger.exitCode, stranger.signalCode, ended.signalCode]).toEqual([null, null, null]);
  expect(readdirSync(dataDir)).toEqual([]);
});
