/*
 * Exercises `browserProxy` with a real child process, a small tool server run by the current Node
 * binary, whose answers carry its process id and call count. The endpoint is real too, with a spy
 * on `register`, so a test can take the registered tools and run a handler directly. The approval
 * check is a mock that gets one verdict before each click.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { McpEndpoint, WAITS_FOR_PEOPLE } from '#base/mcp/index.ts';
import { browserProxy } from './proxy.ts';

/** A tool server that answers a call with its process id, the number of calls so far and the arguments. */
const SERVER = `let calls = 0;
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  const tools = [{ name: 'browser_run_code_unsafe' }, { name: 'browser_click', title: 'Click' }, { name: 'bare' }];
  const result = method === 'tools/call'
    ? { content: [], structuredContent: { pid: process.pid, calls: ++calls, args: params.arguments } }
    : { tools };
  if (id) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }));
});`;

const target = (script: string) =>
  ({ transport: 'stdio', command: process.execPath, args: ['-e', script], env: {} }) satisfies Parameters<
    typeof browserProxy
  >[1];

test('only approved calls reach the server, with the approved input, and signing out ends the server', async () => {
  const endpoint = new McpEndpoint();
  const register = vi.spyOn(endpoint, 'register');
  const check = vi.fn<Parameters<typeof browserProxy>[2]>();
  const proxy = await browserProxy(endpoint, target(SERVER), check, 'usr_mia');
  // Runs even if an assertion fails, so the child process does not outlive the test.
  onTestFinished(proxy.signOut);

  const [tools, info] = register.mock.calls[0]!;
  expect(info).toMatchObject({ name: 'browser', userId: 'usr_mia', progress: WAITS_FOR_PEOPLE });
  // For arrays `toMatchObject` also compares the length, so this shows that
  // `browser_run_code_unsafe` was left out.
  expect(tools).toMatchObject([
    { name: 'browser_click', description: 'Click', inputSchema: { type: 'object', properties: {} } },
    { name: 'bare', description: 'bare' },
  ]);

  const { signal } = new AbortController();
  const click = () => tools[0]!.handler({ file: 'a' }, { signal });
  // The empty message makes the handler fall back to its own text.
  check.mockResolvedValueOnce({ behavior: 'deny', message: '' });
  expect(await click()).toEqual({ content: [{ type: 'text', text: 'Abgelehnt.' }], isError: true });
  expect(check).toHaveBeenCalledWith('mcp__browser__browser_click', { file: 'a' }, signal);

  check.mockResolvedValueOnce({ behavior: 'allow', updatedInput: { file: '/run/a' } });
  const { structuredContent } = (await click()) as { structuredContent: { pid: number } };
  // A count of 1 proves that the denied click never reached the server.
  expect(structuredContent).toMatchObject({ calls: 1, args: { file: '/run/a' } });

  proxy.signOut();
  // Signal 0 only asks whether the process exists and throws once it is gone. `signOut` does not
  // wait for the exit, hence the polling.
  await vi.waitFor(() => expect(() => process.kill(structuredContent.pid, 0)).toThrow(), 30_000);
});

test('a server that exits at once makes the proxy fail with its error output', async () => {
  const dying = target('console.error("kein Chromium"); process.exit(1)');
  await expect(browserProxy(new McpEndpoint(), dying, vi.fn(), null)).rejects.toThrow('kein Chromium');
});
