#!/usr/bin/env node
/**
 * Sends a command to a company: `n COMPANY [--as PERSON] COMMAND … [-- TEXT]`. The text may also come on standard input.
 * `n COMPANY new` starts it, with Norvd as it was at the last commit.
 */
import { execFileSync, spawn } from 'node:child_process';
import {
  cpSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const COMPANIES = process.env.COMPANIES ?? join(tmpdir(), 'norv-companies');
const START_LIMIT_MS = 90_000;

const [company = '', ...args] = process.argv.slice(2);
const folder = join(COMPANIES, company);
const file = join(folder, 'company.json');
const [, person = ''] = args[0] === '--as' ? args.splice(0, 2) : [];
const textAt = args.indexOf('--');
const input = textAt < 0 ? pipedText() : args.splice(textAt).slice(1).join(' ');

/** Reads standard input only if a program or a file feeds it, because others may stay open for ever. */
function pipedText() {
  const stats = fstatSync(0);
  return stats.isFIFO() || stats.isFile() ? readFileSync(0, 'utf8').trim() : '';
}

/** Builds the last commit into a folder of its own, so that nobody's edits change a running company. */
function installation() {
  const commit = execFileSync('git', ['rev-parse', '--short', 'HEAD'], {
    cwd: ROOT,
    encoding: 'utf8',
  }).trim();
  const built = join(COMPANIES, '.builds', commit);
  if (existsSync(built)) return built;
  const building = `${built}-${process.pid}`;
  mkdirSync(building, { recursive: true });
  execFileSync('sh', ['-c', `git archive HEAD | tar x -C '${building}'`], { cwd: ROOT });
  for (const workspace of ['.', 'shared', 'desktop']) linkPackages(workspace, building);
  const run = (/** @type {string[]} */ ...command) =>
    execFileSync(process.execPath, command, { cwd: building });
  run('tools/build-daemon.mjs', 'server/dist');
  run('test/browser/support/build-page.mjs', join(building, 'web/dist'));
  try {
    renameSync(building, built);
  } catch {
    // Somebody else has just built the same commit.
    rmSync(building, { recursive: true });
  }
  return built;
}

/**
 * Links the packages of a workspace. The repository's own packages are relative links, which lead to the built commit.
 * @param {string} workspace
 * @param {string} building
 */
function linkPackages(workspace, building) {
  const packages = join(ROOT, workspace, 'node_modules');
  const links = join(building, workspace, 'node_modules');
  if (!existsSync(packages)) return;
  mkdirSync(links);
  for (const name of readdirSync(packages)) {
    if (name === '@norv')
      cpSync(join(packages, name), join(links, name), { recursive: true, verbatimSymlinks: true });
    else if (!name.startsWith('.daemon')) symlinkSync(join(packages, name), join(links, name));
  }
}

async function start() {
  const root = installation();
  mkdirSync(folder, { recursive: true });
  const log = openSync(join(folder, 'log'), 'a');
  const program = ['--conditions=norv-source', '--import', 'tsx', 'test/company/company.ts', folder];
  const child = spawn(process.execPath, program, { cwd: root, detached: true, stdio: ['ignore', log, log] });
  const limit = Date.now() + START_LIMIT_MS;
  while (!existsSync(file) && child.exitCode === null && Date.now() < limit) await wait(100);
  child.unref();
  return existsSync(file)
    ? `${company} ist offen: ${readFileSync(file, 'utf8')}`
    : readFileSync(join(folder, 'log'), 'utf8').slice(-3000);
}

if (args[0] === 'new') {
  console.log(await start());
} else {
  const { port } = JSON.parse(readFileSync(file, 'utf8'));
  const body = JSON.stringify({ person, args, input });
  const response = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body });
  console.log(await response.text());
  process.exitCode = response.ok ? 0 : 1;
}
