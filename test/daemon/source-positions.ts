import { existsSync, readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { dirname, join, relative } from 'node:path';

/** A position in a stack, such as `/path/daemon.cjs:120:7`. */
const POSITION = /(\/[^\s():]+\.cjs):(\d+):(\d+)/g;

const maps = new Map<string, SourceMap | null>();

/**
 * Replaces the positions in the built daemon by those in its sources, for whoever reads the stacks of a failed test. The
 * daemon itself runs without source maps, as it does for people: with them, its start takes twice the processor time.
 */
export function withSourcePositions(log: string): string {
  return log.replace(POSITION, (position, script: string, line: string, column: string) => {
    if (!maps.has(script)) maps.set(script, readMap(`${script}.map`));
    const entry = maps.get(script)?.findEntry(Number(line) - 1, Number(column) - 1);
    if (!entry || !('originalSource' in entry)) return position;
    const source = relative(process.cwd(), join(dirname(script), entry.originalSource));
    return `${source}:${entry.originalLine + 1}:${entry.originalColumn + 1}`;
  });
}

function readMap(file: string): SourceMap | null {
  return existsSync(file) ? new SourceMap(JSON.parse(readFileSync(file, 'utf8'))) : null;
}
