import type {
  ComputerUseAutonomy,
  ComputerUseLevel,
  ComputerUseStatus,
  HelperControl,
} from '@norv/shared/computer-use/settings';
import { api } from '../client/api/index.ts';
import { useLoaded } from '../client/loading/use-loaded.ts';
import { useAppStore } from '../client/store.ts';
import { toast } from '../ui/layers/toast.tsx';
import { toastError } from '../widgets/toast-error.ts';

interface AccessOption<Id> {
  id: Id;
  name: string;
  /** Describes what the option allows. */
  text: string;
}

/** The levels of an agent's access to the person's own computer. The first one is used for unknown values. */
export const computerAccessOptions: readonly AccessOption<ComputerUseLevel>[] = [
  { id: 'off', name: 'Aus', text: 'kein Zugriff auf deinen Rechner' },
  {
    id: 'see',
    name: 'Sehen',
    text: 'Bildschirm, Fenster und Bedienbaum lesen — jeder Blick steht im Protokoll',
  },
  { id: 'operate', name: 'Bedienen', text: 'klicken, tippen und Knöpfe drücken — nur in den Apps unten' },
  { id: 'full', name: 'Voll', text: 'dazu Kurzbefehle, AppleScript und Shell in den Ordnern unten' },
];

/** How much an agent may do on the person's own computer without asking. */
export const autonomyOptions: readonly AccessOption<ComputerUseAutonomy>[] = [
  {
    id: 'careful',
    name: 'Vorsichtig',
    text: 'fragt bei Shell, Skripten, Zwischenablage und im Terminal — Senden, Löschen, Kaufen immer',
  },
  {
    id: 'independent',
    name: 'Selbstständig',
    text: 'Shell und Zwischenablage ohne Rückfrage (Shell ohne Zugriff auf Norvd); fragt bei Senden, Löschen, Kaufen, Skripten und im Terminal',
  },
  {
    id: 'autopilot',
    name: 'Autopilot',
    text: 'fragt nur noch bei Löschen, Geld, Freigaben und im Terminal',
  },
];

/** The state of the person's own computer, or null if agents can't reach one. Loads again whenever a device changes. */
export function useComputerUseStatus(): ComputerUseStatus | null {
  const devicesVersion = useAppStore((state) => state.devicesVersion);
  const { data, error } = useLoaded('computer-use', api.computerUseStatus, devicesVersion);
  return error === null && data ? data : null;
}

const DONE: Record<HelperControl, string> = {
  pause: 'Mein Rechner: pausiert',
  stop: 'Mein Rechner: pausiert',
  resume: 'Mein Rechner: weiter',
  permissions: 'macOS fragt jetzt nach den Rechten',
};

/** Pauses, resumes or stops agents on the person's own computer, or asks its system for the required permissions. */
export async function controlOwnComputer(action: HelperControl): Promise<void> {
  try {
    await api.computerUseControl(action);
    toast.success(DONE[action]);
  } catch (error) {
    toastError(error);
  }
}
