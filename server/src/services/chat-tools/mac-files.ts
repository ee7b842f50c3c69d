/** The tool `mac_files`, which reads the owner's folders on connected Macs if the daemon runs elsewhere. */

import { basename, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import { cut, joinNames } from '@norv/shared/text';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { mkdirInside } from '#base/safe-fs/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { displayText } from '#services/approval/policy/text.ts';
import { MAC_FOLDERS, type MacFolderDef } from '#services/computers/mac-folders.ts';
import type { MacFilesAnswer } from '#services/node/hub/answers.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { type ChatGate, type ChatToolsEngine, refresh } from './gate.ts';

export const MAC_FILES_TOOL = 'mac_files';

type MacList = Extract<MacFilesAnswer, { state: 'list' }>;
type MacFile = Extract<MacFilesAnswer, { state: 'file' }>;

/**
 * The description and the allowed folder ids reflect `gate.macNode` at the time the tool is built.
 * The handler asks the engine again on each call, because the connected Macs and the enabled
 * folders may have changed since.
 */
export function macFilesTool(engine: ChatToolsEngine, gate: ChatGate): McpToolDef {
  const labels = gate.macNode.map(({ label }) => label).join(', ');
  const ids = MAC_FOLDERS.filter(({ id }) => gate.macNode.some((folder) => folder.id === id));
  return {
    name: MAC_FILES_TOOL,
    description: `Liest auf dem Mac „${inertLine(gate.macDevice)}“ deines Nutzers in seinen Ordnern (${labels}). Liest nur und fragt nie nach. op "list" zeigt einen Ordner oder Unterordner (path), das Neueste zuerst, mit Datum und Größe: „mein letzter Download“ ist der erste Eintrag. op "fetch" kopiert eine Datei bis 25 MB in deinen Chat-Ordner unter Mac-<Ordner>/…; danach liest du sie mit Read (auch PDF und Bilder) oder Bash.`,
    inputSchema: {
      type: 'object',
      properties: {
        op: { type: 'string', enum: ['list', 'fetch'] },
        folder: {
          type: 'string',
          enum: ids.map(({ id }) => id),
          description: ids.map(({ id, label }) => `${id}=${label}`).join(', '),
        },
        path: {
          type: 'string',
          description:
            'Relativ zum Ordner: ein Unterordner für "list", eine Datei für "fetch". Leer ist der Ordner selbst.',
        },
        mac: { type: 'string', description: 'Nur bei mehreren Macs: der Name, unter dem "list" ihn nennt.' },
      },
      required: ['op', 'folder'],
    },
    handler: (args) => macFiles(engine, gate, args),
  };
}

/**
 * Checks the operation, the folder, the connection, the setting and the choice of Mac, in this
 * order, and answers each refusal as text before any Mac is asked. Only then does `readMac` run
 * for each chosen Mac.
 */
async function macFiles(
  engine: ChatToolsEngine,
  gate: ChatGate,
  args: Record<string, unknown>,
): Promise<string> {
  const { op } = args;
  if (op !== 'list' && op !== 'fetch') return 'op ist "list" oder "fetch".';
  const folder = MAC_FOLDERS.find(({ id }) => id === args.folder);
  if (!folder) return `Unbekannter Ordner — erlaubt: ${gate.macNode.map(({ id }) => id).join(', ')}.`;
  const { label } = folder;
  const { nodes = [], folders = [] } = engine.macFilesNodes(gate.key) ?? {};
  if (nodes.length === 0) return NOT_CONNECTED;
  if (!folders.some(({ id }) => id === folder.id)) {
    return `${label} ist in den Einstellungen abgeschaltet (Einstellungen › Allgemein › Mac-Ordner) — sag das dem Nutzer, statt einen Umweg zu suchen.`;
  }

  const names = nodes.map(({ hello }) => inertLine(hello.name));
  // Two new Macs can have the same name.
  const nameOf = ({ hello, deviceId }: NodeConnection) => {
    // The cleaned name is both shown and compared, so the agent can repeat it exactly as it read
    // it. `names` includes this Mac's own name, so a count above one means a namesake: two called
    // MacBook become `MacBook (dev_1)` and `MacBook (dev_2)`.
    const name = inertLine(hello.name);
    return names.filter((other) => other === name).length > 1 ? `${name} (${deviceId})` : name;
  };
  const wanted = inertLine(displayText(args.mac));
  // Without `mac`, all connected Macs match. A bare name that two Macs share matches neither, and
  // the reply below then lists the full labels.
  const macs = nodes.filter((node) => wanted === '' || nameOf(node) === wanted);
  // A file of the same name on another Mac may be an older version.
  if (macs.length === 0 || (op === 'fetch' && macs.length > 1)) {
    return `Verbunden: ${joinNames(nodes.map(nameOf))}. Gib mit \`mac\` an, auf welchem Mac.`;
  }
  const request = { op, folder, path: displayText(args.path).trim() } as const;
  // The requests run side by side, but the answers keep the order of `nodes`. `readMac` turns a
  // failed request into text, so one unreachable Mac does not discard what the others answered.
  const answers = macs.map(async (mac) => {
    const answer = await readMac(engine, gate, mac, request);
    // The heading depends on how many Macs are connected, not on how many were asked, so a fetch
    // from one of two Macs still names its source.
    return nodes.length === 1 ? answer : `Auf „${nameOf(mac)}“: ${answer}`;
  });
  return (await Promise.all(answers)).join('\n\n');
}

async function readMac(
  engine: ChatToolsEngine,
  gate: ChatGate,
  mac: NodeConnection,
  { op, folder, path }: { op: 'list' | 'fetch'; folder: MacFolderDef; path: string },
): Promise<string> {
  const { label } = folder;
  // Set the mark before the request, because even an error message may contain file names.
  refresh(gate);
  gate.downloads = true;
  // Only the logged path is cut to 300 characters; the request carries it whole. An empty path,
  // which means the folder itself, is left out of both.
  const data = { chat: gate.chatId, op, folder: folder.id, ...(path && { path: cut(path, 300) }) };
  // Logged before the request, so that attempts that fail are recorded too.
  engine.store.audit(gate.agentId, 'mac.files', null, data);
  let answer: MacFilesAnswer;
  try {
    answer = await mac.macFiles({ op, folder: folder.id, ...(path && { path }) });
  } catch (error) {
    // Returns before `macNodeSeen`: a failed request says nothing about whether macOS grants
    // access, so the recorded state stays as it was.
    return `${label}: ${errorText(error)}`;
  }

  const seen = answer.state === 'waiting' || answer.state === 'denied' ? answer.state : 'ok';
  engine.macNodeSeen(mac.deviceId, folder.id, seen);
  if (answer.state === 'waiting') {
    return `macOS fragt gerade am Mac, ob Norv auf ${label} zugreifen darf. Sag dem Nutzer in einem Satz, er soll am Mac auf „Erlauben“ klicken — danach versuchst du es noch einmal. ${NO_DETOUR}`;
  }
  if (answer.state === 'denied') {
    return `macOS lässt Norv nicht auf ${label} zugreifen. Sag dem Nutzer in einem Satz: Systemeinstellungen › Datenschutz & Sicherheit › Dateien und Ordner › Norv › ${label} einschalten (läuft der Knoten im Terminal statt in der Norvd-App: beim Terminal). ${NO_DETOUR}`;
  }
  if (answer.state === 'list') return macListText(label, answer);
  // The path that the Mac reports wins over the requested one and decides where the copy goes.
  // That is why `keepCopy` checks it again.
  return keepCopy(engine, gate, folder, answer, answer.path ?? path);
}

/**
 * Must stay above `NOT_CONNECTED`, which uses it as soon as the module loads.
 */
const NO_DETOUR = 'Schick dafür niemanden über Mein Rechner.';
const NOT_CONNECTED = `Der Mac ist gerade nicht mit Norvd verbunden — sag dem Nutzer in einem Satz, dass die Norvd-App auf dem Mac laufen muss. ${NO_DETOUR}`;

/** Saves a copy in the chat folder. Its path contains the name of the mount, so that `noteTool` notices later reads. */
function keepCopy(
  { tasks }: ChatToolsEngine,
  { agentId, folder }: ChatGate,
  { label, mount }: MacFolderDef,
  file: MacFile,
  path: string,
): string {
  // Splits at both kinds of slash and drops empty and `.` parts, so `a//./b` becomes `a` and `b`.
  const parts = path.split(/[/\\]/).filter((part) => part !== '' && part !== '.');
  const name = parts.at(-1);
  // The check for a leading dot covers `..` as well as hidden names such as `.ssh`, in folders and
  // in the file name. A path like `/` has no parts left and is refused too.
  if (name === undefined || parts.some((part) => part.startsWith('.'))) return `${label}: ungültiger Pfad.`;

  // For `Büro/Mai.pdf` from the documents folder, this gives `Mac-Dokumente/Büro` inside the chat
  // folder.
  const place = join(folder, basename(mount), ...parts.slice(0, -1));
  const target = join(place, name);
  // The order matters: without an anchor nothing is created, and the folder has to exist before
  // the file is written into it.
  const anchor = tasks.mountRoot(agentId, folder);
  if (
    !anchor ||
    !makeFolder(place, anchor) ||
    !tasks.writeIn(agentId, place, name, file.content, MAC_FILES_TOOL)
  ) {
    return `Kopie in den Chat-Ordner fehlgeschlagen (${target}) — dort liegt eine Verknüpfung im Weg oder der Ordner ist nicht beschreibbar.`;
  }
  return `Kopie von ${label}/${parts.join('/')} liegt unter ${target} (${sizeText(file.size)}, geändert ${minuteText(file.modified)}). Lies sie mit Read (auch PDF und Bilder) oder Bash; das Original auf dem Mac bleibt unverändert.`;
}

/**
 * Turns an exception into `false`, so that the caller gives the same answer for each way in which
 * the folder can fail.
 */
function makeFolder(folder: string, anchor: string): boolean {
  try {
    return mkdirInside(folder, anchor);
  } catch {
    return false;
  }
}

/** The listing of a folder for the agent. File names may come from strangers, so they are made safe for a prompt. */
export function macListText(label: string, { path, entries, more }: Omit<MacList, 'state'>): string {
  const where = path ? `${label}/${path}` : label;
  if (!entries.length) return `${where} ist leer.`;
  // `more` counts the entries left out, so 2 shown and 30 more read as `2 von 32`.
  const count = more ? `${entries.length} von ${entries.length + more}` : entries.length;
  return [
    `${where} — ${count} Einträge, neueste zuerst (Datum der letzten Änderung):`,
    ...entries.map(({ name, dir, link, size, modified }) => {
      // Only the name is cut, so the slash of a folder and the note about a link survive even on a
      // very long name. `inertLine` also removes line breaks, which keeps each entry on one line.
      const shown = cut(inertLine(name), 200) + (dir ? '/' : '') + (link ? ' (Verknüpfung)' : '');
      return `${minuteText(modified)}  ${dir ? 'Ordner' : sizeText(size)}  ${shown}`;
    }),
    ...(more ? [`… ${more} ältere nicht gezeigt — für Unterordner list mit path.`] : []),
  ].join('\n');
}

/**
 * Takes the digits as they stand, without converting the time zone, so the input has to be in UTC:
 * `2026-05-04T08:15:59Z` becomes `2026-05-04 08:15 UTC`. Text in another form, such as `gestern`,
 * gives `?`.
 */
function minuteText(time: string): string {
  const [, day, minute] = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d)/.exec(time) ?? [];
  return day ? `${day} ${minute} UTC` : '?';
}
