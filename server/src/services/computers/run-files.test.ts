/*
 * Checks when a wrapped tool exchanges files with the node: each case calls the handler once, and
 * the fake's log must equal the expected order of syncs and the call.
 */
import { expect, test } from 'vitest';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { sharingFiles } from './run-files.ts';

// `artifact` reads a file only if `file` is given, and `recall` is not a file tool, so neither
// syncs here.
test.each([
  ['report_result', { files: ['a.pdf'] }, ['sync ada', 'call']],
  ['report_result', {}, ['sync ada', 'call']],
  ['artifact', {}, ['call']],
  ['create_document', {}, ['call', 'sync ada']],
  ['create_pdf', {}, ['call', 'sync ada']],
  ['recall', { file: 'a' }, ['call']],
])('%s with %j exchanges files with the node when it uses them', async (name, args, expected) => {
  const computers = new FakeComputers();
  computers.onNodes.set('ada', 'MacBook');
  const tool = sharingFiles(computers, 'ada', {
    name,
    description: '',
    inputSchema: {},
    handler: async () => {
      computers.log.push('call');
      return 'ok';
    },
  });
  expect(await tool.handler(args, { signal: new AbortController().signal })).toBe('ok');
  expect(computers.log).toEqual(expected);
});
