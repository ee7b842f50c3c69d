/**
 * A child for the runner (`server/src/base/child-run/`) that speaks the protocol by itself and misbehaves on request.
 * The input's `markdown` names a row of `BEHAVIOURS`, optionally followed by a space and an argument.
 */
import { spawn } from 'node:child_process';
import { existsSync, writeSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { serialize } from 'node:v8';

const MIB = 1024 * 1024;

/** @param {number} length */
function header(length) {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(length);
  return bytes;
}

/** @param {Buffer} payload */
const frame = (payload) => Buffer.concat([header(payload.length), payload]);

/** @param {Buffer} bytes */
function write(bytes) {
  for (let offset = 0; offset < bytes.length; ) offset += writeSync(4, bytes, offset);
}

/** @param {unknown} value */
const answer = (value) => write(frame(serialize(value)));
const hang = () => sleep(600_000);

/** @param {Buffer} bytes */
function writeAndHang(bytes) {
  write(bytes);
  return hang();
}

/**
 * Leaves the answer pipe to a shell script, which gets it as its output.
 * @param {string} script
 */
function handOver(script) {
  spawn('/bin/sh', ['-c', script], { stdio: ['ignore', 4, 'ignore'] });
}

/** @type {Record<string, (argument: string) => unknown>} */
const BEHAVIOURS = {
  file: (text) => answer({ data: Buffer.from(text) }),
  'file-of-size': (bytes) => answer({ data: Buffer.alloc(Number(bytes)) }),
  'file-and-error': () => answer({ data: Buffer.from('x'), error: 'x' }),
  'file-after': async (path) => {
    while (!existsSync(path)) await sleep(10);
    answer({ data: Buffer.from('x') });
  },
  body: (text) => answer({ body: Buffer.from(text) }),
  json: (text) => answer(JSON.parse(text)),
  'byte-by-byte': async () => {
    for (const byte of frame(serialize('ganz'))) {
      write(Buffer.of(byte));
      await sleep(5);
    }
  },
  hang,
  exit: (code) => process.exit(Number(code)),
  signal: (name) => process.kill(process.pid, name) && hang(),
  'last-words': (text) => writeSync(2, `erste Zeile\n${text}\n`),
  'fatal-line': async () => {
    writeSync(2, 'vorher\nFATAL ERROR: JavaScript heap out');
    await sleep(50);
    writeSync(2, ` of memory\n${' 1: 0xb8ced1 node::Abort()\n'.repeat(500)}`);
    process.exit(1);
  },
  'fill-heap': () => {
    for (const lists = []; ; ) lists.push(new Array(100_000).fill(1.5));
  },
  'announce-too-much': () => writeAndHang(header(26 * MIB + 1)),
  'write-too-much': () => writeAndHang(Buffer.concat([frame(serialize(1)), Buffer.of(0)])),
  'half-frame': (signal) => {
    write(frame(serialize('abgeschnitten')).subarray(0, 8));
    if (signal) process.kill(process.pid, signal);
  },
  garbage: () => write(frame(Buffer.from('kein Wert'))),
  'unclosed-object': () => write(frame(Buffer.from('\xff\x0fo', 'latin1'))),
  // Each of the 100 nested lists claims 30 million places.
  'huge-lists': () => write(frame(Buffer.from(`\xff\x0f${'a\x80\x87\xa7\x0eI\0'.repeat(100)}`, 'latin1'))),
  'deep-frame': () => write(frame(Buffer.from(`\xff\x0f${'A\x01'.repeat(1_000_000)}`, 'latin1'))),
  'grandchild-silent': () => handOver('sleep 4'),
  'grandchild-stalls': () => handOver('printf xx; sleep 4'),
  'grandchild-trickles': () => {
    write(header(1000));
    handOver('while printf x; do sleep 0.1; done');
  },
};

process.once('message', async (/** @type {{ markdown: string }} */ { markdown }) => {
  const [name = '', ...words] = markdown.split(' ');
  await BEHAVIOURS[name]?.(words.join(' '));
  process.exit(0);
});
process.send?.({ ready: true });
