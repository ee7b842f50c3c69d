/*
 * Describes the pages of the settings and decides which of them can be displayed. One object
 * literal holds everything: its keys give the order of the navigation, its values the title, text
 * and icon. visiblePages narrows that order by the app state and the desktop bridge, and shownPage
 * then maps a requested page onto what is left. Call them in that order, because shownPage checks
 * a request only against the list it is given.
 */
import type { AppState } from '@norv/shared/records/state';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import {
  AudioLinesIcon,
  BrainIcon,
  HardDriveIcon,
  type Icon,
  KeyRoundIcon,
  LayersIcon,
  LinkIcon,
  ListChecksIcon,
  MicIcon,
  ScaleIcon,
  SettingsIcon,
  ShieldIcon,
  SmartphoneIcon,
  UsersIcon,
  ZapIcon,
} from '../../ui/icons.ts';
import type { SettingsPage } from '../settings-page.ts';
import { COSTS_PAGE, PROFILE_PAGE } from './menu-pages.ts';

/**
 * An entry may define a field as a getter, so read the fields while rendering instead of copying
 * them once.
 */
export interface PageInfo {
  label: string;
  /** A short description, shown below the title. */
  description: string;
  /**
   * The component itself, not an element, so that the place that renders it can set its own props.
   */
  icon: Icon;
}

/** The pages of the settings, in the order of their navigation. */
export const SETTINGS_SECTIONS: Readonly<Record<SettingsPage, PageInfo>> = {
  profile: {
    ...PROFILE_PAGE,
    description: 'Wie dich deine Agenten nennen und was sie schon über dich wissen.',
  },
  people: {
    label: 'Menschen',
    description:
      'Alle teilen sich die Agenten und die Projekte mit ihren Dateien. Chats und CEO-Gespräche bleiben bei jedem privat — auch du siehst die der anderen nicht. Das Protokoll zeigt dir nur, wer wann was freigegeben hat, ohne Inhalt.',
    icon: UsersIcon,
  },
  general: {
    label: 'Allgemein',
    description: 'Darstellung, norvd und Tastenkürzel.',
    icon: SettingsIcon,
  },
  departments: {
    label: 'Abteilungen',
    description: 'Agenten und Projekte ordnen, z. B. nach Arbeit und Privat.',
    icon: LayersIcon,
  },
  connection: {
    label: 'Verbindung & Daten',
    // Only the app can change the connection or move the data.
    get description() {
      // Evaluated on each read, so the text follows the bridge at that moment. Spreading this
      // entry into another object would call the getter once and keep the result as a fixed
      // string.
      return desktopBridge()
        ? 'Wo Norvd läuft, Verbindung wechseln, auf einen Server umziehen oder zurücksetzen.'
        : 'Wo Norvd läuft und ob die Verbindung steht.';
    },
    icon: HardDriveIcon,
  },
  devices: {
    label: 'Geräte',
    description: 'Norvd-App und Browser auf anderen Geräten mit Norvd verbinden.',
    icon: SmartphoneIcon,
  },
  models: {
    label: 'Modelle & Anmeldung',
    description:
      'Mit welchen Konten und in welcher Reihenfolge Claude, Codex und Grok für deine Agenten arbeiten. Gilt für alle Agenten.',
    icon: KeyRoundIcon,
  },
  speech: {
    label: 'Sprachmemos',
    description: 'Wie Norvd deine Sprachmemos abschreibt, damit die Agenten sie verstehen.',
    icon: MicIcon,
  },
  voices: {
    label: 'Stimmen',
    description: 'Mit welchen Stimmen deine Agenten im Anruf sprechen — jeder Anbieter, eigener Key.',
    icon: AudioLinesIcon,
  },
  'quick-call': {
    label: 'Zuruf',
    description:
      'Ein Tastenkürzel holt deinen Agenten in die Bildschirmecke, egal welche App gerade offen ist.',
    icon: ZapIcon,
  },
  memory: {
    label: 'Gedächtnis',
    description:
      'Langzeitgedächtnis über alle Chats, Aufträge und Artefakte. Norvd sucht darin nach Bedeutung und nach Stichwort.',
    icon: BrainIcon,
  },
  costs: {
    ...COSTS_PAGE,
    description:
      'Was deine Agenten diesen Monat gekostet haben, und die Kostengrenzen für das ganze Team. Gezählt wird der API-Gegenwert der Läufe (bei Abo, Codex und Grok geschätzt), nicht dein Abo-Kontingent.',
  },
  'approval-log': {
    label: 'Protokoll',
    description:
      'Wer wann welche Freigabe entschieden hat — mit Namen, auch als CSV. Freigaben anderer Menschen siehst du nur mit Zeit, Wirkung, Ergebnis und Entscheider, nicht worum es ging.',
    icon: ListChecksIcon,
  },
  rules: {
    label: 'Regeln',
    description: 'Wann Norvd dich immer fragt und wem du vertraust — und was du dir schon gemerkt hast.',
    icon: ScaleIcon,
  },
  security: {
    label: 'Tresor & Sicherheit',
    description: 'Wo deine Schlüssel liegen und womit sie verschlüsselt sind.',
    icon: ShieldIcon,
  },
  'public-links': {
    label: 'Öffentliche Links',
    description:
      'Kurze öffentliche Links für Dateien aus Aufträgen — über deinen eigenen S3-kompatiblen Bucket, mit Ablauf. Ab Werk aus.',
    icon: LinkIcon,
  },
};

/**
 * Object.keys returns names like these in the order they are written, so moving an entry above
 * moves it in the navigation and can change the fallback page. The cast holds because the Record
 * type requires an entry for each SettingsPage and the literal adds no others.
 */
const PAGES = Object.keys(SETTINGS_SECTIONS) as SettingsPage[];

/** Whether quick calls are available, which need the desktop app. */
export function hasQuickCall(): boolean {
  // Both a missing bridge and a bridge without quickCall give false.
  return Boolean(desktopBridge()?.quickCall);
}

/** The pages that are available to this person on this device. Only the owner gets the list of people. */
export function visiblePages(
  app: Pick<AppState, 'users'> | null,
  quickCall = hasQuickCall(),
): SettingsPage[] {
  // Filtering keeps the order of PAGES. While app is null, app?.users is undefined and 'people' is
  // left out. An empty list of users still counts as present, because only undefined hides the
  // page.
  return PAGES.filter((page) => {
    if (page === 'quick-call' && !quickCall) return false;
    return page !== 'people' || app?.users !== undefined;
  });
}

/** The page to display for a requested one. Unavailable pages are replaced by the first. */
export function shownPage(
  wanted: SettingsPage | null,
  pages: readonly SettingsPage[],
): SettingsPage | undefined {
  // With wanted 'people' but no such entry in pages, the result is pages[0], which is 'profile'
  // for a list from visiblePages. Null matches nothing and gives the first page too, so a result
  // does not mean that a page was requested. Only an empty list gives undefined.
  return pages.find((page) => page === wanted) ?? pages[0];
}
