/**
 * Stands in for the docker command. Its containers and volumes are files in the folder of the first argument, so
 * several commands can run at once. `exec` runs the command on this machine. Every call is a line in `log`.
 */
import { spawn } from 'node:child_process';
import {
  constants,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';

const [, , state = '', command = '', ...args] = process.argv;
const folders = { container: join(state, 'containers'), volume: join(state, 'volumes') };
// A command may still be starting while its test removes the folder, so the log is opened without creating it.
const log = openSync(join(state, 'log'), constants.O_WRONLY | constants.O_APPEND);
writeSync(log, `${[command, ...args].join(' ')}\n`);

/** @param {string} text */
function fail(text) {
  process.stderr.write(`Error response from daemon: ${text}\n`);
  process.exit(1);
}

/**
 * @param {'container' | 'volume'} kind
 * @param {string} name
 */
function read(kind, name) {
  const file = join(folders[kind], name);
  if (!existsSync(file)) fail(`No such ${kind}: ${name}`);
  return JSON.parse(readFileSync(file, 'utf8'));
}

/** @param {string} option */
function values(option) {
  return args.filter((_, index) => args[index - 1] === option);
}

/** @param {string} name */
function render(name) {
  const { mounts, labels, running, ports } = read('container', name);
  /** @type {Record<string, string>} */
  const known = {
    '{{.ID}}': name,
    '{{.Names}}': name,
    '{{json .Mounts}}': JSON.stringify(mounts),
    '{{json .Config.Labels}}': JSON.stringify(labels),
    '{{.Ports}}': running ? (ports ?? '') : '',
  };
  return (values('--format')[0] ?? '').replace(/\{\{.*?\}\}/g, (field) => known[field] ?? '');
}

function run() {
  const name = values('--name')[0] ?? '';
  const mounts = values('-v').map((value) => {
    const source = value.split(':')[0] ?? '';
    return source.startsWith('/') ? { Type: 'bind', Source: source } : { Type: 'volume', Name: source };
  });
  // With the file `foreign`, the container gets a mount that was not requested.
  if (existsSync(join(state, 'foreign'))) mounts.push({ Type: 'bind', Source: '/etc' });
  const labels = Object.fromEntries(values('--label').map((label) => label.split('=')));
  writeFileSync(join(folders.container, name), JSON.stringify({ mounts, labels, running: true }), {
    flag: 'wx',
  });
  const secrets = values('-e').filter((variable) => !variable.includes('='));
  process.stdout.write(`${secrets.map((variable) => `${variable}=${process.env[variable]}`).join()}\n`);
}

function main() {
  if (existsSync(join(state, 'down'))) return fail('Cannot connect');
  const name = args.at(-1) ?? '';
  switch (command) {
    case 'version':
      return console.log('1.0');
    case 'ps': {
      const isAll = args.includes('-a');
      const names = readdirSync(folders.container).filter(
        (listed) => isAll || read('container', listed).running,
      );
      return console.log(names.map(render).join('\n'));
    }
    case 'inspect':
      return console.log(render(name));
    case 'run':
      return run();
    case 'start':
      return writeFileSync(
        join(folders.container, name),
        JSON.stringify({ ...read('container', name), running: true }),
      );
    case 'rm':
      return rmSync(join(folders.container, name));
    case 'network':
      return console.log(JSON.stringify([{ IPAM: { Config: [{ Gateway: '127.0.0.2' }] } }]));
    case 'volume':
      if (args[0] === 'ls') return console.log(readdirSync(folders.volume).join('\n'));
      if (args[0] === 'rm') return rmSync(join(folders.volume, name));
      return console.log(JSON.stringify(read('volume', name)));
    case 'exec': {
      const [program = '', ...rest] = args.slice(args.findIndex((arg) => arg.startsWith('norv-')) + 1);
      /** @type {import('node:child_process').ChildProcess | undefined} */
      let child;
      // Listen before the start, because the command may be found and ended at once.
      process.on('SIGTERM', () => child?.kill());
      child = spawn(program, rest, { stdio: 'inherit' });
      child.on('close', (code) => process.exit(code ?? 137));
      return;
    }
    default:
      return fail(`unknown command ${command}`);
  }
}

main();
