/**
 * Detects tool calls that use the network. After a turn has read the person's own files, such calls need an approval.
 * For shell commands only the text is checked, so this makes leaks harder but does not prevent them.
 */

import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { displayText, fieldsOf } from '#services/approval/policy/text.ts';
import { isLook } from '#services/computers/browser-tools/needed-page.ts';

const PROGRAMS = [
  'curl',
  'wget',
  'git\\s+(?:clone|fetch|pull|push)',
  'pip3?\\s+install',
  'npm\\s+(?:i|install)',
  'npx',
  'apt',
  'apt-get',
  'nc',
  'ncat',
  'ssh',
  'scp',
  'rsync',
  'ftp',
  'sftp',
  'telnet',
  'dig',
  'nslookup',
  'urllib',
  'urlopen',
  'requests',
  'httpx',
  'aiohttp',
  'http\\.client',
  'socket',
  'axios',
];

const NETWORK_COMMAND = new RegExp(`\\b(?:${PROGRAMS.join('|')})\\b|\\bfetch\\(|https?://|/dev/tcp`, 'i');

/** Whether a call fetches something from the network. */
export function fetchesWeb(tool: string, input: unknown): boolean {
  if (tool === 'Bash') return NETWORK_COMMAND.test(displayText(fieldsOf(input).command));
  return tool === 'WebFetch' || tool === 'WebSearch';
}

/** Whether a call could send data out. The daemon's own tools never count. */
export function sendsOut(tool: string, input: unknown): boolean {
  if (tool === `${BROWSER_PREFIX}browser_tabs`) return (fieldsOf(input).url ?? '') !== '';
  if (tool.startsWith(BROWSER_PREFIX)) return !isLook(tool);
  if (tool.startsWith('mcp__')) return !tool.startsWith('mcp__norv__');
  return fetchesWeb(tool, input);
}
