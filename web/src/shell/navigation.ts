import { type NavItem, navItems, type Section, visibleNavItems } from '../client/router.ts';
import { useTasksView } from '../client/selectors.ts';
import {
  BlocksIcon,
  BrainIcon,
  FolderIcon,
  type Icon,
  InboxIcon,
  ListChecksIcon,
  MessageCircleIcon,
  UsersIcon,
} from '../ui/icons.ts';

/** Sections with an entry in the sidebar, and sections in the menu at its end. */
export const SIDEBAR_MAIN_SECTIONS: readonly Section[] = ['needs-you', 'tasks', 'agents', 'memory'];
export const SIDEBAR_FOOTER_SECTIONS: readonly Section[] = ['tools', 'files'];

interface NavEntry {
  section: Section;
  label: string;
  icon: NavItem['icon'];
}

const [chats, needsYou, ...others] = navItems;

/** The entries of the navigation bar on phones. */
export const MOBILE_NAV_ITEMS: readonly NavEntry[] = [
  chats,
  needsYou,
  { section: 'projects', label: 'Projekte', icon: 'folder' },
  ...others.filter(({ section }) => section !== 'files' && section !== 'memory'),
];

export const NAV_ICONS: Record<NavItem['icon'], Icon> = {
  'message-circle': MessageCircleIcon,
  inbox: InboxIcon,
  'list-checks': ListChecksIcon,
  users: UsersIcon,
  blocks: BlocksIcon,
  folder: FolderIcon,
  brain: BrainIcon,
};

/** The entries that are available to this person. */
export function useNavItems<T extends { section: Section }>(items: readonly T[]): T[] {
  return visibleNavItems(items, useTasksView());
}
