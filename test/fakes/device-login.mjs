#!/usr/bin/env node
/**
 * Stands in for the sign-in commands of Codex and Grok, and is linked under either name. The login is stored in HOME.
 * A file "confirmed" there plays the person who enters the code in the browser.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const name = basename(process.argv[1] ?? '');
const asked = process.argv.slice(2).join(' ');
const login = join(homedir(), `.${name}`, 'auth.json');

const OUTPUT = `Docs: https://docs.example.com/login

1. Open this link in your browser
   \u001b[94mhttps://auth.example.com/${name}/device\u001b[0m.

2. Enter this one-time code \u001b[90m(expires in 15 minutes)\u001b[0m
   \u001b[1;94mAB3D-${name.toUpperCase()}9\u001b[0m
`;

if (asked === '--version') console.log(`${name}-cli 1.2.3`);
else if (asked === 'login status') process.exitCode = existsSync(login) ? 0 : 1;
else if (asked === 'logout') rmSync(login, { force: true });
else if (asked === 'login --device-auth' || asked === 'login --device-code') {
  const bytes = Buffer.from(OUTPUT);
  for (let at = 0; at < bytes.length; at += 7) {
    process.stdout.write(bytes.subarray(at, at + 7));
    await sleep(1);
  }
  while (!existsSync(join(homedir(), 'confirmed'))) await sleep(10);
  mkdirSync(dirname(login), { recursive: true });
  writeFileSync(login, '{}');
} else {
  console.error(`error: unexpected argument '${asked}'\n\nUsage: ${name} [OPTIONS]`);
  process.exitCode = 2;
}
