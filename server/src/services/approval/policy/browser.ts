import { posix } from 'node:path';
import type { Fields } from '@norv/shared/json';
import { counted } from '@norv/shared/text';
import { hasOverlongHost, parseUrl } from '#base/url.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import { BROWSER_TITLE, BROWSER_TOOLS, type BrowserGroup } from './browser-tools.ts';
import { foreignTask, readable, readBlocked, writeBlocked } from './paths.ts';
import type { Classification, ClassificationContext } from './record.ts';
import { displayText, fieldsOf, fieldsPreview, firstText, list, shorten, textPreview } from './text.ts';

/** The ports of the browser's remote control. A page that reaches them could take over the browser. */
const CDP_PORTS: ReadonlySet<string> = new Set(['9222', '9223']);
const CDP_BLOCK = 'Die Fernsteuerung des Computers (Port 9222/9223) öffnet Norvd nicht.';
const OVERLONG_BLOCK = 'Eine Adresse mit so langem Rechnernamen öffnet Norvd nicht.';

/** Classifies a call of the browser server. `name` is the tool's name without its prefix. */
export function classifyBrowser(name: string, input: unknown, ctx: ClassificationContext): Classification {
  const fields = fieldsOf(input);
  // `_meta` could make the server resolve file names against another folder.
  if (Object.hasOwn(fields, '_meta')) {
    return {
      effect: 'production',
      title: BROWSER_TITLE.get(name) ?? name,
      preview: fieldsPreview(input),
      blocked: 'Browser-Werkzeuge ohne _meta — den Arbeitsordner legt Norvd fest.',
    };
  }
  const tool = BROWSER_TOOLS.get(name);
  if (tool) return GROUPS[tool.group](tool.title, fields, ctx);
  return {
    effect: 'production',
    title: name.replace(/^browser_/, 'Browser: '),
    preview: fieldsPreview(input),
    blocked: 'Norvd kennt dieses Browser-Werkzeug nicht und lässt es nicht zu.',
  };
}

/**
 * Makes the `filename` in the input absolute, so that the check, the card and the browser server mean the same file.
 * The server would resolve a relative name against its own folder.
 */
export function absoluteBrowserFilename<T>(tool: string, input: T, runDir: string | undefined): T {
  if (!runDir || !tool.startsWith(BROWSER_PREFIX) || typeof input !== 'object' || input === null)
    return input;
  const filename = 'filename' in input ? input.filename : undefined;
  if (typeof filename !== 'string' || filename === '' || filename.startsWith('/')) return input;
  return { ...input, filename: posix.join(runDir, filename) };
}

type Judge = (title: string, input: Fields, ctx: ClassificationContext) => Classification;

const GROUPS: Readonly<Record<BrowserGroup, Judge>> = {
  navigate: (_title, { url }) => ({
    effect: 'read',
    title: `Öffnet ${shorten(displayText(url), 90)}`,
    preview: textPreview(displayText(url)),
    ...refused(urlBlocked(url)),
  }),
  back: (title) => ({ effect: 'read', title, preview: textPreview('') }),
  tabs: (title, input, ctx) => {
    const address = urlBlocked(input.url);
    return { ...onPage('read')(title, input, ctx), ...refused(address) };
  },
  look: onPage('read'),
  'read-storage': onPage('internal'),
  point: onPage('internal', 80),
  type: (title, input) => ({
    effect: 'internal',
    title: `${title}${named(input, ' in ', 50)}: „${shorten(displayText(input.text), 60)}“`,
    preview: fieldsPreview(input),
  }),
  operate: onPage('internal'),
  upload: (_title, input, ctx) => {
    const paths = pathsOf(input);
    return {
      effect: 'internal',
      title: `Lädt ${counted(paths.length, 'Datei', 'Dateien')} hoch`,
      preview: textPreview(paths.join('\n')),
      ...refused(unreadable('Hochladen: ', paths, ctx)),
    };
  },
  drop: (_title, input, ctx) => {
    const paths = pathsOf(input);
    const what = paths.length === 0 ? 'Daten' : counted(paths.length, 'Datei', 'Dateien');
    return {
      effect: 'internal',
      title: `Legt ${what} ab${named(input, ' auf ', 50)}`,
      preview: fieldsPreview(input),
      ...refused(unreadable('Ablegen: ', paths, ctx)),
    };
  },
  'load-storage': (title, input, ctx) => {
    const filename = displayText(input.filename);
    return {
      effect: 'internal',
      title,
      preview: textPreview(filename),
      ...refused(unreadable('Laden: ', [filename], ctx)),
    };
  },
  code: (title, input) => ({
    effect: 'production',
    title,
    preview: textPreview(firstText(input, 'code', 'filename')),
    blocked:
      'Code im Playwright-Prozess lässt Norvd nicht zu — er liefe außerhalb des Browsers. Für die Seite: browser_evaluate.',
  }),
  dashboard: (title) => ({
    effect: 'internal',
    title,
    preview: textPreview(''),
    blocked:
      'Das Playwright-Dashboard öffnete sich auf dem Rechner, auf dem Playwright läuft, nicht im Computer des Agenten.',
  }),
};

/** Classifies a tool that works on the page. If it writes its result to a file, that counts as writing a file. */
function onPage(effect: 'read' | 'internal', length = 60): Judge {
  return (title, input, ctx) => {
    const filename = displayText(input.filename);
    const classification = { title: title + named(input, ': ', length), preview: fieldsPreview(input) };
    if (filename === '') return { effect, ...classification };
    const path = filename.startsWith('/') ? filename : posix.join(ctx.runDir ?? ctx.workDir, filename);
    const reason = writeBlocked(ctx, path);
    return { effect: 'internal', ...classification, ...refused(reason && `Speichern: ${reason}`) };
  };
}

function named(input: Fields, before: string, length: number): string {
  const element = firstText(input, 'element', 'ref');
  return element === '' ? '' : before + shorten(element, length);
}

function refused(reason: string | null): Pick<Classification, 'blocked'> {
  return reason === null ? {} : { blocked: reason };
}

function pathsOf({ paths }: Fields): string[] {
  return Array.isArray(paths) ? list(paths) : [];
}

/** Why a file may not be read; null if all may. The browser server reads the files on its own machine. */
function unreadable(prefix: string, paths: readonly string[], ctx: ClassificationContext): string | null {
  for (const path of paths) {
    const foreign = foreignTask(ctx, path);
    if (foreign !== null) return prefix + foreign;
  }
  return paths.every((path) => readable(ctx, path)) ? null : prefix + readBlocked(ctx.readScope);
}

/**
 * Why the browser may not open an address; null if it may. The browser server blocks only `file:`, but
 * `view-source:file:` also reads files, and `chrome:` and `javascript:` give access to the browser itself.
 */
function urlBlocked(address: unknown): string | null {
  if (address === undefined || address === null || address === '') return null;
  if (typeof address !== 'string') return 'Die Adresse muss Text sein.';
  // The browser server completes addresses in the same way.
  const completed = `${address.startsWith('localhost') ? 'http' : 'https'}://${address}`;
  if (hasOverlongHost(address)) return OVERLONG_BLOCK;
  const url = parseUrl(address) ?? parseUrl(completed);
  if (url === null) return hasOverlongHost(completed) ? OVERLONG_BLOCK : null;
  if (url.protocol === 'http:' || url.protocol === 'https:')
    return CDP_PORTS.has(url.port) ? CDP_BLOCK : null;
  if (url.href === 'about:blank') return null;
  // The URL parser reads "localhost:9222" as the scheme "localhost:" with the path "9222".
  if (url.host === '' && /^\d+$/.test(url.pathname)) return CDP_PORTS.has(url.pathname) ? CDP_BLOCK : null;
  return `Nur http(s)-Seiten (und about:blank) — „${shorten(url.protocol, 20)}“ öffnet Norvd nicht.`;
}
