import { connect, createServer, type Socket } from 'node:net';
import { onTestFinished } from 'vitest';

/**
 * - `up`: everything passes.
 * - `held`: nothing passes, and what was sent arrives once the line is up again, as after a tunnel.
 * - `lost`: nothing passes, and what was sent never arrives. Connections stay silent until the line is up again, and
 *   are refused then, as after a change of network.
 * - `down`: connections are refused.
 */
type LineState = 'up' | 'held' | 'lost' | 'down';

/** The line between a browser and the daemon, which a test can cut. */
export interface Line {
  url: string;
  set(state: LineState): void;
}

export async function startLine(daemonUrl: string): Promise<Line> {
  let state: LineState = 'up';
  const ways = new Set<{ held: (() => void)[]; isLost: boolean; ends: Socket[] }>();
  const server = createServer((page) => {
    if (state === 'down') {
      page.resetAndDestroy();
      return;
    }
    const daemon = connect(Number(new URL(daemonUrl).port), '127.0.0.1');
    const way = { held: [] as (() => void)[], isLost: state === 'lost', ends: [page, daemon] };
    ways.add(way);
    const pass = (step: () => void) => {
      if (way.isLost) return;
      if (state === 'held') way.held.push(step);
      else step();
    };
    for (const [from, to] of [
      [page, daemon],
      [daemon, page],
    ] as const) {
      from.on('data', (bytes) => pass(() => to.write(bytes)));
      from.on('end', () => pass(() => to.end()));
      from.on('error', () => to.destroy());
      from.on('close', () => pass(() => to.end()));
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const close = () => {
    for (const { ends } of ways) for (const end of ends) end.destroy();
    server.close();
  };
  onTestFinished(close);
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('The line has no port');
  return {
    url: `http://127.0.0.1:${address.port}`,
    set(next) {
      state = next;
      for (const way of ways) {
        if (next === 'lost') way.isLost = true;
        if (next === 'down' || (next === 'up' && way.isLost)) for (const end of way.ends) end.destroy();
        if (next === 'up') for (const step of way.held.splice(0)) step();
      }
    },
  };
}
