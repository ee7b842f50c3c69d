/**
 * The one answer to "is this mirror up to date, and what waits?". The agents' prompts, the chats before and after a run,
 * and the project's page all show these texts.
 */

import type { MirrorStatus } from './records/project.ts';
import { counted } from './text.ts';

const PATHS_MAX = 5;
/** An office program that has crashed leaves its lock behind, and the document then counts as open. */
const LOCK_LEFT =
  'Ist ein Dokument nirgends offen, ist ein Programm abgestürzt: Lösche dann die versteckte Datei daneben, deren Name mit „~$“ oder „.~lock“ beginnt und sonst dem des Dokuments gleicht.';

export interface MirrorAnswer {
  /** Whether the last sync succeeded and nothing is known that has changed on the device since. */
  isCurrent: boolean;
  /** On which state the mirror is, and why it is not newer. */
  state: string;
  /** When and how an agent's new changes reach the device. */
  delivery: string;
  /** How many changes wait, and for what. Null if none does. */
  waiting: string | null;
  /** The files that could not be copied. Null if there are none. */
  refused: string | null;
  /** The parts of the mirror that never travel. Null if there are none. */
  stays: string | null;
}

/** `timeText` writes a time for the reader: the daemon in Berlin's time, and a page in the browser's. */
export function mirrorAnswer(
  mirror: MirrorStatus | null,
  device: string,
  timeText: (time: string) => string,
): MirrorAnswer {
  const obstacle = mirror ? obstacleOf(mirror) : 'never';
  // A new connection does not mend what has stopped the last sync.
  const failure = (obstacle === 'offline' && mirror?.error) || '';
  const hold = failure ? 'error' : obstacle === 'changing' ? (mirror?.held ?? null) : obstacle;
  const open = hold === null ? (mirror?.open ?? []) : [];
  const time = mirror?.syncedAt ? timeText(mirror.syncedAt) : '';
  const waiting = mirror?.waiting ?? 0;
  const reason = failure && ` Der letzte ging nicht: ${sentence(failure)}`;
  const waitingFiles = open.length > 0 ? openText(open, device) : waitingText(hold, device, waiting) + reason;
  return {
    isCurrent: obstacle === null || obstacle === 'git' || obstacle === 'task',
    state: stateText(obstacle, device, time, mirror?.error ?? ''),
    delivery: deliveryText(hold, device),
    waiting: waiting === 0 ? null : waitingFiles,
    refused: mirror?.rejected.length
      ? `Nicht übernommen (zu groß, nicht lesbar, gesperrt, ein Link im Weg oder die Platte voll): ${listed(mirror.rejected, mirror.rejectedCount)}`
      : null,
    stays: mirror?.stays.length ? staysText(mirror.stays) : null,
  };
}

/** Names files and folders that never leave the mirror. */
export function staysText(paths: readonly string[]): string {
  return `Bleibt auf dem Server, weil Git es ignoriert oder es in einem Submodul oder geklonten Repo liegt: ${listed(paths)}`;
}

/** Names the first paths of a list that has `count` paths in all. */
export function listed(paths: readonly string[], count = paths.length): string {
  const more = count - Math.min(paths.length, PATHS_MAX);
  return paths.slice(0, PATHS_MAX).join(', ') + (more > 0 ? ` und ${more} weitere` : '');
}

type Obstacle = 'gone' | 'never' | 'outdated' | 'offline' | 'error' | 'changing' | 'git' | 'task';

/** The first obstacle counts. With `git` and `task`, only the agents' changes wait. */
function obstacleOf(mirror: MirrorStatus): Obstacle | null {
  if (mirror.gone) return 'gone';
  if (mirror.outdated) return 'outdated';
  if (!mirror.syncedAt) return 'never';
  if (!mirror.online) return 'offline';
  if (mirror.error !== null) return 'error';
  if (mirror.changing) return 'changing';
  return mirror.held;
}

function stateText(obstacle: Obstacle | null, device: string, time: string, error: string): string {
  switch (obstacle) {
    case 'gone':
      return sentence(
        `${device} ist nicht mehr gekoppelt — ${time ? `das ist der Stand vom ${time}` : 'der Ordner wurde nie gespiegelt'}`,
      );
    case 'never':
      return 'Noch nie gespiegelt — der erste Abgleich läuft, sobald das Gerät verbunden ist.';
    case 'outdated':
      return `Norvd auf ${device} ist zu alt für den Spiegel — App am Mac aktualisieren.${time && sentence(` Das ist der Stand vom ${time}`)}`;
    case 'offline':
      return sentence(`${device} ist offline — das ist der Stand vom ${time}`);
    case 'error':
      return `Der Abgleich mit ${device} steht — das ist der Stand vom ${time}, und dort kann Neueres liegen. Grund: ${sentence(error)}`;
    case 'changing':
      return sentence(
        `Auf ${device} kann Neueres liegen, das hier noch fehlt — das ist der Stand vom ${time}`,
      );
    case 'git':
    case 'task':
    case null:
      return `Spiegel ${time} abgeglichen.`;
  }
}

function deliveryText(obstacle: Obstacle | null, device: string): string {
  switch (obstacle) {
    case 'gone':
      return `kommen auf ${device} nicht mehr an`;
    case 'never':
    case 'outdated':
    case 'offline':
      return 'warten und gehen beim nächsten Verbinden zurück';
    case 'error':
      return 'warten auf den nächsten gelungenen Abgleich';
    case 'git':
      return `warten, bis in Git auf ${device} kein Rebase, Merge oder anderer Befehl mehr offen ist`;
    case 'task':
      return 'warten, bis im Ordner kein anderer Auftrag mehr arbeitet';
    case 'changing':
    case null:
      return `gehen nach dem Lauf zurück in den Ordner auf ${device}`;
  }
}

function waitingText(obstacle: Obstacle | null, device: string, count: number): string {
  const files = counted(count, 'Datei', 'Dateien');
  const [wait, go, come] = count === 1 ? ['wartet', 'geht', 'kommt'] : ['warten', 'gehen', 'kommen'];
  switch (obstacle) {
    case 'gone':
      return `${files} ${come} auf ${device} nicht mehr an; du findest sie auf der Projektseite unter „Dateien“.`;
    case 'never':
    case 'outdated':
    case 'offline':
      return `${files} ${wait} und ${go} beim nächsten Verbinden zurück.`;
    case 'git':
    case 'task':
      return `${files} ${deliveryText(obstacle, device).replace('warten', wait)}, und ${go} dann zurück.`;
    case 'error':
    case 'changing':
    case null:
      return `${files} ${wait} auf den nächsten Abgleich.`;
  }
}

function openText(paths: readonly string[], device: string): string {
  const files = counted(paths.length, 'Datei', 'Dateien');
  const [are, go] = paths.length === 1 ? ['ist', 'geht'] : ['sind', 'gehen'];
  return `${files} ${are} auf ${device} gerade geöffnet und ${go} zurück, sobald sie geschlossen ${are}: ${listed(paths)}. ${LOCK_LEFT}`;
}

/** Ends a text with a dot, unless it has one, such as after a page's short date. */
function sentence(text: string): string {
  return /[.!?…]$/.test(text) ? text : `${text}.`;
}
