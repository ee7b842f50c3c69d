/** Takes JPEG pictures of a computer. Every failure returns null, and the caller continues without a picture. */

import { fields } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { type CdpEndpoint, cdpCall, cdpPages, cdpSocketUrl } from '#base/cdp-client.ts';
import { containerName } from '../keys.ts';
import type { ComputerManager } from '../manager/index.ts';
import { cdpEndpoint, runningState } from './browser.ts';
import { locateExpression, SNAPSHOT_SCRIPT } from './scripts.ts';

/** A rectangle in screen pixels. */
interface ScreenRegion {
  x: number;
  y: number;
  width: number;
  height: number;
}

const SPOT_TEXT_MAX = 200;
const SNAPSHOT_MS = 8000;
const PAGE_LIST_MS = 2000;
const COMMAND_MS = 4000;
/** The total time for searching the open pages. Each tab that does not respond would otherwise cost `COMMAND_MS`. */
const LOCATE_MS = 10_000;
/** Larger numbers from a page are reduced to this, so that none is written with an exponent. */
const PIXELS_MAX = 1_000_000;

/** Takes a picture of the whole screen, or of the framed place in the browser that shows `spot.text`. */
export async function screenSnapshot(
  manager: ComputerManager,
  key: string,
  spot?: { text?: string },
): Promise<Buffer | null> {
  const state = runningState(manager, key);
  if (!state) return null;
  const text = cut(spot?.text?.trim() ?? '', SPOT_TEXT_MAX);
  const endpoint = cdpEndpoint(state);
  const region = text && endpoint ? await locate(endpoint, text) : null;
  const numbers = region ? [region.x, region.y, region.width, region.height].map(pixelArgument) : [];
  const args = [
    'exec',
    '-e',
    'DISPLAY=:1',
    containerName(key, manager.instance),
    'python3',
    '-c',
    SNAPSHOT_SCRIPT,
  ];
  return decodeJpeg(await manager.docker([...args, ...numbers], SNAPSHOT_MS).catch(() => ''));
}

/** Takes a picture of the visible part of the browser's first page. */
export async function screenshot(manager: ComputerManager, key: string): Promise<Buffer | null> {
  const endpoint = cdpEndpoint(manager.computer.get(key));
  if (!endpoint) return null;
  const [page] = await pageSockets(endpoint);
  if (!page) return null;
  const command = { method: 'Page.captureScreenshot', params: { format: 'jpeg', quality: 55 } };
  const { data } = fields(await cdpCall(page, endpoint.headers, command, COMMAND_MS));
  return typeof data === 'string' ? decodeJpeg(data) : null;
}

async function locate(endpoint: CdpEndpoint, text: string): Promise<ScreenRegion | null> {
  const deadline = Date.now() + LOCATE_MS;
  for (const page of await pageSockets(endpoint)) {
    if (Date.now() > deadline) break;
    const region = page && toRegion(await cdpEvaluate(page, locateExpression(text), endpoint.headers));
    if (region) return region;
  }
  return null;
}

/** One entry per open page: its socket address, or null if it has none. */
async function pageSockets(endpoint: CdpEndpoint): Promise<(string | null)[]> {
  const pages = await cdpPages(endpoint, PAGE_LIST_MS).catch(() => []);
  return pages.map((page) => cdpSocketUrl(endpoint, page.webSocketDebuggerUrl));
}

async function cdpEvaluate(
  page: string,
  expression: string,
  headers: Record<string, string>,
): Promise<unknown> {
  const params = { expression, returnByValue: true, awaitPromise: true };
  const { result } = fields(await cdpCall(page, headers, { method: 'Runtime.evaluate', params }, COMMAND_MS));
  return fields(result).value ?? null;
}

function toRegion(value: unknown): ScreenRegion | null {
  const { x, y, width, height } = fields(value);
  return isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height) ? { x, y, width, height } : null;
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

function pixelArgument(value: number): string {
  return String(Math.min(Math.max(0, Math.round(value)), PIXELS_MAX));
}

function decodeJpeg(base64: string): Buffer | null {
  const bytes = Buffer.from(base64.trim(), 'base64');
  return bytes.length > 100 && bytes[0] === 0xff && bytes[1] === 0xd8 ? bytes : null;
}
