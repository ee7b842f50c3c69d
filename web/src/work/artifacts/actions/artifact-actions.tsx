/*
 * Builds an artifact's menu as plain data and wires each entry to its effect. The target's live
 * and liveOff flags decide which entries exist, and the caller can leave out some or put its own
 * in front. Some entries act directly through the API, the viewer or the browser, while others
 * only open a dialog that does the work later. Nothing is cached, so the list has to be built
 * again when the target changes.
 */
import { api } from '../../../client/api/index.ts';
import { openViewer } from '../../../client/loading/loaders.ts';
import {
  DownloadIcon,
  ExternalLinkIcon,
  PanelRightIcon,
  PencilIcon,
  PinIcon,
  PinOffIcon,
  PowerIcon,
  ScrollTextIcon,
  Trash2Icon,
  UsersIcon,
  WandSparklesIcon,
} from '../../../ui/icons.ts';
import type { Action } from '../../../widgets/action-list.tsx';
import { toastError } from '../../../widgets/toast-error.ts';
import { askToDelete, endLive, setArtifactLive } from './live-state.ts';
import { skipNextRefocus } from './menu-refocus.ts';
import { openArtifactDialog } from './open-dialog.ts';

/** The data about an artifact that its menu needs. */
export interface ArtifactTarget {
  artifactId: string;
  title: string;
  pinned: boolean;
  live: boolean;
  /** The artifact was live and can be switched on again. */
  liveOff: boolean;
}

type ActionKey =
  'open' | 'instruct' | 'tab' | 'rename' | 'team' | 'instructions' | 'pin' | 'download' | 'live' | 'delete';

/**
 * The omitted keys apply only to the built-in entries, so the extra actions are kept whatever they
 * are.
 */
export interface ArtifactActionOptions {
  omit?: readonly ActionKey[];
  /** The caller's own actions, which come first. */
  extra?: readonly Action[];
  /** Called after the artifact was opened in the panel. */
  onOpen?: () => void;
}

/** The actions for an artifact, in the order of the menu. */
export function artifactActions(target: ArtifactTarget, options: ArtifactActionOptions = {}): Action[] {
  const { artifactId, title, pinned, live, liveOff } = target;
  const { omit = [], extra = [], onOpen } = options;
  // Both ways into the panel pass through here, so onOpen runs for "open" and "instruct" alike.
  // The focus key is added only when one is given.
  const open = (focus?: 'instruct') => {
    openViewer({ type: 'artifact', id: artifactId, ...(focus && { focus }) });
    onOpen?.();
  };
  // The order here is the order in the menu. An entry without isPresent counts as present.
  // "delete" takes over the group flag when the artifact is neither live nor liveOff, because the
  // "live" entry that otherwise carries it is then dropped.
  const own: (Action & { key: ActionKey; isPresent?: boolean })[] = [
    { key: 'open', label: 'Öffnen', icon: <PanelRightIcon aria-hidden />, onSelect: () => open() },
    {
      key: 'instruct',
      label: 'Ändern lassen…',
      icon: <WandSparklesIcon aria-hidden />,
      isPresent: live,
      onSelect() {
        skipNextRefocus();
        open('instruct');
      },
    },
    {
      key: 'tab',
      label: 'In neuem Tab',
      icon: <ExternalLinkIcon aria-hidden />,
      onSelect: () => openTab(api.artifactUrl(artifactId)),
    },
    {
      key: 'rename',
      label: 'Umbenennen',
      icon: <PencilIcon aria-hidden />,
      group: true,
      onSelect: () => openArtifactDialog({ type: 'rename', artifactId, title }),
    },
    {
      key: 'team',
      label: 'Mitwirkende…',
      icon: <UsersIcon aria-hidden />,
      onSelect: () => openArtifactDialog({ type: 'collaborators', artifactId, title }),
    },
    {
      key: 'instructions',
      label: 'Dauerhafte Anweisungen…',
      icon: <ScrollTextIcon aria-hidden />,
      isPresent: live,
      onSelect: () => void openInstructions(artifactId, title),
    },
    {
      key: 'pin',
      label: pinned ? 'Lösen' : 'Anheften',
      icon: pinned ? <PinOffIcon aria-hidden /> : <PinIcon aria-hidden />,
      isPresent: live,
      // Sends the opposite of the pinned state that the menu was built with, not of the state at
      // the moment of the click.
      onSelect: () => void api.pinArtifact(artifactId, !pinned).catch(toastError),
    },
    {
      key: 'download',
      label: 'Herunterladen',
      icon: <DownloadIcon aria-hidden />,
      onSelect: () => download(api.artifactUrl(artifactId, { download: true })),
    },
    {
      key: 'live',
      label: live ? 'Live beenden' : 'Wieder live schalten',
      icon: <PowerIcon aria-hidden />,
      isPresent: live || liveOff,
      group: true,
      // The entry exists only if live or liveOff is set, so the second branch concerns an artifact
      // that was live before. If both are set, live wins and the entry ends it.
      onSelect: () => void (live ? endLive(artifactId, title) : setArtifactLive(artifactId, title, true)),
    },
    {
      key: 'delete',
      label: 'Löschen',
      icon: <Trash2Icon aria-hidden />,
      destructive: true,
      group: !(live || liveOff),
      onSelect: () => void askToDelete(artifactId, title, live),
    },
  ];
  // For an artifact that is neither live nor liveOff, four of the ten built-in entries drop out:
  // instruct, instructions, pin and live. With liveOff alone, "live" comes back and seven remain.
  return [...extra, ...own.filter(({ key, isPresent = true }) => isPresent && !omit.includes(key))];
}

/** Opens a page of the daemon in a new tab that has no access to this window. */
export function openTab(url: string): void {
  window.open(url, '_blank', 'noopener,noreferrer');
}

/**
 * Clicks a temporary link that never enters the document, so there is nothing to remove
 * afterwards. The download attribute asks the browser to save the target instead of navigating to
 * it, which browsers honour for URLs of the same origin.
 */
export function download(url: string): void {
  const link = document.createElement('a');
  link.href = url;
  link.download = '';
  link.click();
}

/**
 * The menu's target doesn't carry the instructions, so they are fetched first. The dialog opens
 * only after the answer arrives. If the request fails, a toast appears and no dialog opens.
 */
async function openInstructions(artifactId: string, title: string): Promise<void> {
  try {
    const { artifact } = await api.artifact(artifactId);
    openArtifactDialog({
      type: 'instructions',
      artifactId,
      title,
      instructions: artifact.instructions ?? '',
    });
  } catch (error) {
    toastError(error);
  }
}
