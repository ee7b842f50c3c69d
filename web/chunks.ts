import { basename } from 'node:path';
import type { Plugin, Rolldown } from 'vite';

/** The modules whose views a visit may need at once: each section, the cards of a chat and the search. */
const EARLY_VIEWS = ['shell/sections', 'cards/message-card', 'shell/palette/palette-host'];

/**
 * Views on which a visit may also begin, or that an open chat shows at once. Each gets a file with what it needs, so that
 * none of them waits for what all other views share.
 */
const FIRST_VIEWS = [
  'chat/ceo/ceo-start',
  'chat/list/chat-list',
  'shell/pairing/pairing-screen',
  'settings/update/update-notice',
  'chat/view/agent-side-panel',
  'agents/computers/status-tile',
  'chat/rounds/round-members-panel',
  'chat/rounds/round-status-bar',
  'chat/composer/memo-recorder',
];

type Modules = Pick<Rolldown.ChunkingContext, 'getModuleInfo'>;

const ICONS = /\/ui\/icons\.ts$/;
const LAZY_VIEW = /\/shell\/lazy-view\.tsx$/;

/**
 * Chooses the file for each module that an open chat needs or several views share. By default, every combination of
 * screens would get a file for what only these share. The first chat would have to request fifty of them, and the page
 * two hundred more when it then loads all other views.
 */
export function chatFiles(): (moduleId: string, modules: Modules) => string | null {
  let files: Map<string, string> | undefined;
  return (moduleId, modules) => {
    files ??= assignFiles(modules);
    return files.get(moduleId) ?? null;
  };
}

/**
 * Lets the page of a chat request all of the chat's files at once. Otherwise the first script would have to run before
 * the browser learns of the others.
 */
export function preloadChatFiles(): Plugin {
  return {
    name: 'norv-preload-chat-files',
    transformIndexHtml: {
      order: 'post',
      handler(_, { bundle, path }) {
        const chunks = Object.values(bundle ?? {}).filter((file) => file.type === 'chunk');
        const chat = chunks.find(({ name }) => name === 'chat-view');
        if (!chat || path !== '/index.html') return [];
        const files = JSON.stringify([chat.fileName, ...chat.imports].map((file) => `/${file}`));
        const children = `
      if (location.hash.startsWith('#/chats/')) {
        for (const href of ${files}) {
          document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href }));
        }
      }
    `;
        // Scripts after a style sheet would wait for it.
        return [{ tag: 'script', children, injectTo: 'head-prepend' }];
      },
    },
  };
}

function assignFiles(modules: Modules): Map<string, string> {
  const source = new URL('src/', import.meta.url).pathname;
  const first = importsOf(`${source}main.tsx`, modules);
  const files = new Map([...first].map((id) => [id, 'app']));
  // Starts the application, which another page that shares some of its code must not do.
  files.delete(`${source}main.tsx`);
  // Rarely changed and used by many screens, so it stays apart.
  const markdown = importsOf(`${source}widgets/markdown/markdown-view.tsx`, modules);
  const start = importsOf(`${source}chat/ceo/ceo-start.tsx`, modules);
  for (const id of importsOf(`${source}chat/view/chat-view.tsx`, modules)) {
    if (!first.has(id))
      files.set(id, markdown.has(id) ? 'markdown' : start.has(id) ? 'composer' : 'chat-view');
  }
  for (const view of FIRST_VIEWS) {
    for (const id of importsOf(`${source}${view}.tsx`, modules)) {
      if (!files.has(id)) files.set(id, basename(view));
    }
  }
  const views = viewsOf(`${source}main.tsx`, modules);
  const seen = new Set<string>();
  for (const view of views) {
    for (const id of importsOf(view, modules)) {
      if (seen.has(id) && !files.has(id)) files.set(id, 'shared');
      seen.add(id);
    }
  }
  // All other views are requested together once the page is complete, so they share one file.
  const early = new Set(EARLY_VIEWS.flatMap((name) => viewsIn(`${source}${name}.tsx`, modules)));
  for (const view of views) {
    if (early.has(view)) continue;
    for (const id of importsOf(view, modules)) if (!files.has(id)) files.set(id, 'later-views');
  }
  return files;
}

/** Returns the modules that an entry and its views load with `lazyView`. */
function viewsOf(entry: string, modules: Modules): Set<string> {
  const starts = new Set([entry]);
  for (const start of starts) {
    for (const id of importsOf(start, modules)) {
      const info = modules.getModuleInfo(id);
      if (!info?.importedIds.some((imported) => LAZY_VIEW.test(imported))) continue;
      for (const view of info.dynamicallyImportedIds) starts.add(view);
    }
  }
  starts.delete(entry);
  return starts;
}

/** Returns the modules that a module loads only when they are needed. */
function viewsIn(id: string, modules: Modules): readonly string[] {
  return modules.getModuleInfo(id)?.dynamicallyImportedIds ?? [];
}

/** Returns a module with everything that it imports statically. */
function importsOf(entry: string, modules: Modules): Set<string> {
  const found = new Set([entry]);
  for (const id of found) {
    const info = modules.getModuleInfo(id);
    for (const imported of info?.importedIds ?? []) {
      if (!ICONS.test(imported)) found.add(imported);
      else for (const icon of usedIcons(info?.code ?? '', modules.getModuleInfo(imported))) found.add(icon);
    }
  }
  return found;
}

/** Returns the modules of the icons that a script uses, out of the list of all icons. */
function usedIcons(code: string, icons: Rolldown.ModuleInfo | null): string[] {
  return [...(icons?.code ?? '').matchAll(/default as (\w+) \} from ['"](.+?)['"]/g)].flatMap(
    ([, name = '', path = '']) =>
      new RegExp(`\\b${name}\\b`).test(code)
        ? (icons?.importedIds ?? []).filter((id) => id.includes(`/${path.slice(path.lastIndexOf('/') + 1)}.`))
        : [],
  );
}
