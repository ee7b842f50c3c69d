import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { connectedNode, IMAGE, runProcess } from './testing.ts';

/**
 * The image stays last, so that a case can swap it with `slice(0, -1)`.
 */
const computer = (name: string, ...options: string[]) => [
  ...['run', '-d', '--name', name, '--label', 'norv.agent=a', ...options, IMAGE],
];

test('a process gets its input and the variables that it names, but no others from the hub or the node', async () => {
  const { connection, machine } = await connectedNode();
  const env = { TOKEN: 'secret', OTHER: 'x' };
  // `-e TOKEN` takes its value from `env`, while `OTHER` is sent but not named and must not show
  // up.
  expect(await runProcess(connection, computer('norv-a', '-e', 'TOKEN', '-e', 'USER=x'), { env })).toEqual({
    ...{ code: 0, stdout: 'TOKEN=secret\n', stderr: '' },
  });
  // Far more than a pipe holds, so the bytes travel in many pieces, and a lost one would shorten
  // the echo.
  const input = 'x'.repeat(3_000_000);
  const echoed = await runProcess(connection, ['exec', '-i', 'norv-a', 'cat'], { input });
  expect(echoed).toEqual({ code: 0, stdout: input, stderr: '' });
  expect(await runProcess(connection, ['exec', 'norv-a', 'sh', '-c', 'echo no >&2; exit 3'])).toEqual({
    ...{ code: 3, stdout: '', stderr: 'no\n' },
  });
  await expect(connection.target().exec(['inspect', 'norv-missing'], 5000)).rejects.toThrow(
    'No such container: norv-missing',
  );
  // An ordinary failure such as exit code 3 leaves no log line; only the connection does.
  expect(machine.log).toEqual([expect.stringContaining('verbunden · Arbeitsordner des Hubs')]);
});

test('a refused command ends with exit code 126 and is not passed to docker', async () => {
  const { connection, machine, dataDir } = await connectedNode();
  // The hub's absolute path is repeated below the mirror, and the link must lie there because the
  // node checks its own copy.
  mkdirSync(join(machine.mirror, dataDir, 'work'), { recursive: true });
  symlinkSync('/etc', join(machine.mirror, dataDir, 'work/link'));
  machine.docker.addVolume('norv-home', { type: 'none', o: 'bind', device: '/home' });
  machine.docker.add('norv-old', { mounts: [{ Type: 'bind', Source: '/home' }], running: false });
  const link = `${dataDir}/work/link`;
  const cases: [args: string[], reason: string][] = [
    [computer('norv-a', '-v', '/:/h'), 'außerhalb des Datenordners des Hubs: /'],
    [computer('norv-a', '--privileged'), 'Option nicht erlaubt: docker run --privileged'],
    [[...computer('norv-a').slice(0, -1), 'alpine\nx'], 'fremdes Image: alpine\nx'],
    [computer('norv-a', '-v', `${link}:/w`), `Verknüpfung im Weg: ${link}`],
    [['exec', '-w', link, 'norv-old', 'ls'], `Verknüpfung im Weg: ${link}`],
    [
      computer('norv-a', '-v', 'norv-home:/w'),
      'Volume norv-home hängt einen Ordner ein (/home) — kein Start',
    ],
  ];
  for (const [args, reason] of cases) {
    const stderr = `vom Knoten abgelehnt: ${reason}\n`;
    expect(await runProcess(connection, args)).toEqual({ code: 126, stdout: '', stderr });
  }
  await expect(connection.target().exec(['start', 'norv-old'], 5000)).rejects.toThrow(
    'vom Knoten abgelehnt: fremde Einhängung: bind:/home',
  );
  // The checks may question docker themselves, so only commands that would run something count.
  expect(machine.docker.calls().filter((call) => /^(run|exec|start)/.test(call))).toEqual([]);
  // The first line reports the connection. The six cases and the rejected `start` add seven.
  expect(machine.log.slice(1)).toHaveLength(cases.length + 1);
  expect(machine.log.join('')).not.toContain('\n');
});

test('two simultaneous starts cannot exceed the limit of sixteen containers', async () => {
  const { connection, machine } = await connectedNode();
  for (let count = 0; count < 15; count++) machine.docker.add(`norv-other-${count}`);
  // Both begin before either is awaited, so with 15 containers present, one start must count the
  // other while it is still under way.
  const starts = ['norv-a', 'norv-b'].map((name) => runProcess(connection, computer(name)));
  const ends = await Promise.all(starts);
  expect(ends.map(({ code }) => code).sort()).toEqual([0, 126]);
  expect(ends.find(({ code }) => code)?.stderr).toContain('zu viele Norvd-Container am Mac (höchstens 16)');
  // A refused or finished start does not count towards the limit.
  await connection.target().exec(['rm', '-f', 'norv-other-1'], 5000);
  // Fourteen others and the winner make 15, which leaves room for exactly this one.
  expect((await runProcess(connection, computer('norv-c'))).code).toBe(0);
});

test('a container with an unexpected mount is removed right after its start', async () => {
  const { connection, machine } = await connectedNode();
  // The arguments are acceptable here, so only the check after the start can notice the mount.
  machine.docker.set('foreign', true);
  const { code, stderr } = await runProcess(connection, computer('norv-a'));
  expect(code).toBe(126);
  expect(stderr).toContain('fremde Einhängung an norv-a (bind:/etc) — Container entfernt');
  expect(machine.docker.has('norv-a')).toBe(false);
});

test('the hub knows that Docker is gone before it learns of the end of a process', async () => {
  const { connection, machine } = await connectedNode();
  machine.docker.add('norv-a');
  const quitDocker = `touch '${machine.docker.folder}/down'; exit 137`;
  const { code } = await runProcess(connection, ['exec', 'norv-a', 'sh', '-c', quitDocker]);
  // Read without polling, because the node reports Docker's state before it sends the end of a
  // failed process.
  expect([code, connection.hello.docker]).toEqual([137, false]);
});

test('a process ends with the connection', async () => {
  const { connection, hub, dataDir } = await connectedNode();
  // `exec` keeps the shell's pid, so the printed number belongs to `sleep`.
  const script = 'echo $$; exec sleep 60';
  const process = connection.target().start(['exec', 'norv-a', 'sh', '-c', script], {});
  process.on('error', () => {});
  const pid = await new Promise<number>((resolve) => {
    process.stdout.once('data', (data) => resolve(Number(data)));
  });
  // Waits for the reconnection before the cut, so that it cannot be missed.
  const next = hub.accept(dataDir);
  for (const client of hub.server.clients) client.terminate();
  await expect.poll(() => isRunning(pid)).toBe(false);
  const again = await next;
  expect((await runProcess(again, ['exec', 'norv-a', 'echo', 'x'])).stdout).toBe('x\n');
});

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and throws if the pid no longer exists.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
