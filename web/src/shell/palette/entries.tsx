/*
 * Turns the app state into the groups of entries that the command palette searches and displays.
 * buildEntries asks one builder function for the entries of a group, except for the fixed entries
 * that change the look, and drops groups that stay empty. Building has no effect on the app:
 * navigation and other actions sit in the run functions, which the palette calls when an entry is
 * chosen. The palette passes everything that varies in a Context and builds the list again when
 * one of these values changes.
 */
import type { Artifact } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import { isUnfinished } from '@norv/shared/tasks';
import { departmentOptions, departmentPath } from '@norv/shared/team/departments';
import { isCeo } from '@norv/shared/team/people';
import type { ReactNode } from 'react';
import { openViewer } from '../../client/loading/loaders.ts';
import { byId } from '../../client/lookup.ts';
import { navItems, navigate, type Section, visibleNavItems } from '../../client/router.ts';
import { chatDisplayName, chatTopic, isCeoChat, isDirectMessage } from '../../client/rules/chats.ts';
import { canHaveSubproject, projectAncestors } from '../../client/rules/project-tree.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { ChatAvatarStack } from '../../figures/chat-avatar.tsx';
import {
  FolderIcon,
  type Icon,
  LayoutTemplateIcon,
  ListChecksIcon,
  MessagesSquareIcon,
  MonitorIcon,
  MoonIcon,
  PaletteIcon,
  PhoneIcon,
  PlusIcon,
  SettingsIcon,
  SquareIcon,
  SquarePenIcon,
  SunIcon,
  UserIcon,
  UserPlusIcon,
  UsersIcon,
} from '../../ui/icons.ts';
import { setTheme } from '../../ui/theme/theme.ts';
import { setPalette } from '../../widgets/appearance.ts';
import { DepartmentIcon } from '../../widgets/departments/departments.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { ArtifactKindIcon, artifactKindLabels } from '../../widgets/records/artifacts.tsx';
import { currentMachineName } from '../../widgets/records/machine-name.ts';
import { openNewRound } from '../../widgets/records/rounds.tsx';
import { TaskStatusBadge } from '../../widgets/records/task-words.tsx';
import { openNewProject } from '../../work/projects/new/request.ts';
import { NAV_ICONS } from '../navigation.ts';
import { SETTINGS_SECTIONS } from '../settings/pages.ts';
import { openSettings, type SettingsPage } from '../settings-page.ts';
import { revealDepartment } from './reveal-department.ts';

/** An entry of the command palette. Its icon is created only when the entry is displayed. */
export interface Entry {
  /**
   * Used as the React key and as the id of the command item. Chats, projects, tasks and artifacts
   * use their own id. Other entries take a prefix or a fixed word, because one agent, for example,
   * has several entries.
   */
  id: string;
  label: string;
  /** The searched text. */
  keywords: string;
  /**
   * The palette calls this first and onChosen right after it, without waiting for a result.
   */
  run: () => void;
  icon?: () => ReactNode;
  /** Muted text after the label. */
  detail?: string;
  /** A badge or icon at the right end. */
  tag?: ReactNode;
  shortcut?: string;
}

/**
 * The palette uses the heading as React key, so it must be unique. It also compares it with
 * 'Bereiche' to place a separator, so that heading must be changed in both places.
 */
export interface EntryGroup {
  heading: string;
  entries: readonly Entry[];
}

export interface Context {
  app: AppState;
  myId: string;
  /** Artifacts found by the daemon's search. */
  artifacts: readonly Artifact[];
  /**
   * The palette's implementation accepts either the artifact's own live flag or an entry in the
   * store's live artifacts.
   */
  isLive: (artifact: Artifact) => boolean;
  /** The id of the open project, or of the open chat's project. */
  projectId: string | null;
}

/**
 * Limits the entries and not just the display: of 12 unfinished tasks, only the first 8 in the
 * order of the state can be found here.
 */
const OPEN_TASKS = 8;

/** Builds all entries, in display order. */
export function buildEntries(context: Context): EntryGroup[] {
  const { app } = context;
  // A missing view counts as false. The flag changes the heading of the tasks and the sections on
  // offer, but the task entries are built either way.
  const tasksView = app.view?.tasks === true;
  const groups: [heading: string, entries: Entry[]][] = [
    ['Chats', chatEntries(context)],
    ['Projekte', projectEntries(context)],
    ['Abteilungen', departmentEntries(app)],
    [tasksView ? 'Offene Aufträge' : 'Laufende Hintergrundarbeit', taskEntries(app)],
    ['Artefakte', artifactEntries(context)],
    ['Agenten', agentEntries(app)],
    ['Bereiche', sectionEntries(tasksView)],
    ['Einstellungen', settingsEntries(app)],
    ['Darstellung', LOOKS],
  ];
  // A group without entries returns an empty array, which flatMap removes together with its
  // heading. 'Abteilungen' can disappear this way, while 'Projekte' has at least its three fixed
  // entries.
  return groups.flatMap(([heading, entries]) => (entries.length > 0 ? { heading, entries } : []));
}

function chatEntries({ app, myId }: Context): Entry[] {
  // A chat with the CEO is listed only once it has a message. Other chats appear even while they
  // are empty.
  return app.chats
    .filter((chat) => !isCeoChat(chat) || chat.lastMessage)
    .map((chat) => {
      const name = isCeoChat(chat) ? chatTopic(chat) : chatDisplayName(chat, myId);
      const project = byId(app.projects, chat.projectId)?.name;
      // The keywords hold the title, topic and project even where the label shows something else.
      // The detail leaves out a topic that is already the label: the topic 'Umzug' in the project
      // 'Büro' gives 'Umzug · in Büro', or just 'in Büro' if the label is 'Umzug'.
      return {
        id: chat.id,
        label: name,
        keywords: `chat ${name} ${chat.title} ${chat.topic ?? ''} ${project ?? ''}`,
        detail: [chat.topic !== name && chat.topic, project && `in ${project}`].filter(Boolean).join(' · '),
        tag: chatTag(chat),
        icon: () => <ChatFace chat={chat} app={app} />,
        run: () => navigate({ section: 'chats', id: chat.id }),
      };
    });
}

/**
 * The order of the checks matters: the type norv wins over everything else, and a direct message
 * is never called 'Runde', whatever its type.
 */
function chatTag(chat: Chat): string {
  if (chat.type === 'norv') return chat.agentId ? 'CEO' : 'Empfang';
  if (isDirectMessage(chat)) return 'Direktnachricht';
  return chat.type === 'group' ? 'Runde' : 'Chat';
}

function ChatFace({ chat, app }: { chat: Chat; app: AppState }) {
  // A group has no single agent to show, so it gets a stack of at most two avatars. The class
  // hides the element marked figure-rest.
  if (chat.type === 'group') {
    return <ChatAvatarStack chat={chat} size="xs" max={2} className="[&>.figure-rest]:hidden" />;
  }
  return (
    <AgentAvatar
      agent={byId(app.agents, chat.agentId)}
      norv={chat.type === 'norv'}
      size="sm"
      status={false}
      mood="idle"
    />
  );
}

function projectEntries({ app: { projects }, projectId }: Context): Entry[] {
  const round: Entry = {
    id: 'new-round',
    label: 'Neue Runde',
    keywords: 'neue runde gruppenchat mehrere agenten',
    icon: () => <UsersIcon aria-hidden />,
    run: openNewRound,
  };
  // Without an open project nothing is found, and the entry for a new subproject is left out.
  const current = byId(projects, projectId);
  // Called with the project's own id for the keywords, so that a search for a project higher up
  // also finds those below it, and with the parent's id for the detail.
  const pathOf = (id: string | null) =>
    projectAncestors(projects, id)
      .map(({ name }) => name)
      .join(' / ');
  return [
    ...projects.map((project) => ({
      id: project.id,
      label: project.name,
      keywords: `projekt öffnen ${pathOf(project.id)} ${project.goal}`,
      detail: projectPlace(project, pathOf(project.parentId)),
      tag: 'Projekt',
      icon: () => <FolderIcon aria-hidden />,
      run: () => navigate({ section: 'projects', id: project.id }),
    })),
    ...(current && canHaveSubproject(current)
      ? [
          {
            id: 'new-subproject',
            label: `Neues Unterprojekt in ${current.name}`,
            keywords: `neues unterprojekt in ${current.name}`,
            icon: () => <PlusIcon aria-hidden />,
            run: () => openNewProject({ parentId: current.id }),
          },
        ]
      : []),
    {
      id: 'new-project',
      label: 'Neues Projekt',
      keywords: 'neues projekt anlegen ordner',
      icon: () => <PlusIcon aria-hidden />,
      run: () => openNewProject(),
    },
    round,
    {
      id: 'projects',
      label: 'Alle Projekte',
      keywords: 'alle projekte liste',
      icon: () => <FolderIcon aria-hidden />,
      run: () => navigate({ section: 'projects' }),
    },
  ];
}

/**
 * Says where a project lies, if that is worth a mention. An external project on a device with the
 * parent path 'Büro / Umzug' gives 'auf einem Gerät in Büro / Umzug'. One that is not external
 * shows only its parent, and a top-level one that is not external gets undefined instead of an
 * empty text.
 */
function projectPlace({ location, deviceId, parentId }: Project, parentPath: string): string | undefined {
  const folder = deviceId ? 'auf einem Gerät' : `vom ${currentMachineName()}`;
  const parts = [location === 'external' && folder, parentId && `in ${parentPath}`].filter(Boolean);
  return parts.join(' ') || undefined;
}

/**
 * The state may lack departments. The default then yields no entries, and the group disappears.
 */
function departmentEntries({ departments = [] }: AppState): Entry[] {
  return departmentOptions(departments).map((department) => {
    // The full path is the label, so departments with the same name under different parents can be
    // told apart.
    const path = departmentPath(department.id, departments);
    return {
      id: `department/${department.id}`,
      label: path,
      keywords: `abteilung ${path} ${department.id}`,
      tag: 'Abteilung',
      icon: () => <DepartmentIcon department={department} />,
      run: () => revealDepartment(department.id, departments),
    };
  });
}

function taskEntries({ tasks }: AppState): Entry[] {
  // The filter must come before the cut. Otherwise finished tasks would use up the eight places.
  return tasks
    .filter(isUnfinished)
    .slice(0, OPEN_TASKS)
    .map((task) => ({
      id: task.id,
      label: task.title,
      keywords: `auftrag ${task.title}`,
      tag: <TaskStatusBadge task={task} />,
      icon: () => <ListChecksIcon aria-hidden />,
      run: () => navigate({ section: 'tasks', id: task.id }),
    }));
}

/**
 * The artifacts arrive prepared: the palette has removed deleted ones and replaced the others by
 * the store's copy where it has one. The last entry is always present, so this group is never
 * empty.
 */
function artifactEntries({ artifacts, isLive }: Context): Entry[] {
  return [
    ...artifacts.map((artifact) => ({
      id: artifact.id,
      label: artifact.title,
      keywords: `artefakt ${artifact.title}`,
      tag: isLive(artifact) ? 'Live' : artifactKindLabels[artifact.kind],
      icon: () => <ArtifactKindIcon kind={artifact.kind} />,
      run: () => openViewer({ type: 'artifact', id: artifact.id }),
    })),
    {
      id: 'artifacts',
      label: 'Alle Artefakte',
      keywords: 'alle artefakte übersicht seiten dokumente live dashboards',
      icon: () => <LayoutTemplateIcon aria-hidden />,
      run: () => navigate({ section: 'artifacts' }),
    },
  ];
}

/** The actions for each agent, with the section that they open. */
const AGENT_ACTIONS: readonly {
  /**
   * Must be unique in this list, because agentEntries puts it before the agent's id to form the
   * entry's id.
   */
  section: Section;
  icon: Icon;
  label: (name: string) => string;
  /**
   * A function, because the place of the name varies: 'profil Mia', but 'Mia anrufen sprachanruf
   * telefon'.
   */
  keywords: (name: string) => string;
}[] = [
  {
    section: 'agents',
    icon: UserIcon,
    label: (name) => `${name} — Profil`,
    keywords: (name) => `profil ${name}`,
  },
  {
    section: 'call',
    icon: PhoneIcon,
    label: (name) => `${name} anrufen`,
    keywords: (name) => `${name} anrufen sprachanruf telefon`,
  },
  {
    section: 'computer',
    icon: MonitorIcon,
    label: (name) => `${name} — Computer`,
    keywords: (name) => `computer ${name}`,
  },
];

function agentEntries({ agents }: AppState): Entry[] {
  // Keeps the actions of one agent together: two agents give six entries, the first three for the
  // first agent.
  const entries = agents.flatMap(({ id, name }) =>
    AGENT_ACTIONS.map(
      ({ section, icon: Glyph, label, keywords }): Entry => ({
        id: `${section}/${id}`,
        label: label(name),
        keywords: keywords(name),
        icon: () => <Glyph aria-hidden />,
        run: () => navigate({ section, id }),
      }),
    ),
  );
  // The entries for talks with the CEO make sense only if one of the agents is the CEO. They
  // follow after all agents.
  return agents.some(({ id }) => isCeo(id)) ? [...entries, ...CEO_ENTRIES] : entries;
}

const CEO_ENTRIES: readonly Entry[] = [
  {
    id: 'new-talk',
    label: 'Neues Gespräch mit dem CEO',
    keywords: 'neues gespräch ceo chat beraten',
    icon: () => <SquarePenIcon aria-hidden />,
    run: () => void openCeoChat(),
  },
  {
    id: 'talks',
    label: 'Alle Gespräche mit dem CEO',
    keywords: 'alle gespräche ceo verlauf archiv',
    icon: () => <MessagesSquareIcon aria-hidden />,
    run: () => navigate({ section: 'ceo' }),
  },
  {
    id: 'new-agent',
    label: 'Neuen Agenten anlegen',
    keywords: 'neuer agent anlegen',
    icon: () => <UserPlusIcon aria-hidden />,
    // Runs the same action as 'Neues Gespräch mit dem CEO'. The separate entry lets people find it
    // when they search for a new agent.
    run: () => void openCeoChat(),
  },
];

function sectionEntries(tasksView: boolean): Entry[] {
  // Uses the same filter as the navigation's useNavItems, so a section that is hidden there is not
  // offered here either.
  return visibleNavItems(navItems, tasksView).map(({ section, label, icon }) => {
    // The capital letter is needed, because JSX takes a lower-case name for an HTML element.
    const Glyph = NAV_ICONS[icon];
    return {
      id: `section/${section}`,
      label,
      keywords: `bereich ${label}`,
      icon: () => <Glyph aria-hidden />,
      run: () => navigate({ section }),
    };
  });
}

/** The settings pages, with search terms. */
const SETTINGS: readonly { page: SettingsPage; label?: string; keywords: string }[] = [
  {
    page: 'people',
    label: 'Menschen einladen',
    keywords: 'einstellungen menschen einladen mitglieder personen familie team benutzer',
  },
  {
    page: 'connection',
    keywords: 'einstellungen verbindung daten server umziehen umzug zuruecksetzen reset',
  },
  {
    page: 'devices',
    label: 'Geräte & Handy verbinden',
    keywords: 'einstellungen geraete handy app koppeln qr browser nostr relay unterwegs',
  },
  { page: 'models', keywords: 'einstellungen modelle anmeldung claude codex grok token login' },
  { page: 'speech', keywords: 'einstellungen sprachmemos openai key abschrift' },
  { page: 'costs', keywords: 'einstellungen kosten kostengrenze budget' },
  { page: 'security', keywords: 'einstellungen tresor sicherheit master key' },
  { page: 'public-links', keywords: 'einstellungen oeffentliche links s3 bucket teilen url' },
];

function settingsEntries({ users }: AppState): Entry[] {
  // The page for people needs a user list in the state. An empty list is enough, since only
  // undefined hides the entry.
  const pages = SETTINGS.filter(({ page }) => page !== 'people' || users !== undefined);
  return [
    {
      id: 'settings',
      label: 'Einstellungen',
      keywords: 'einstellungen settings allgemein',
      icon: () => <SettingsIcon aria-hidden />,
      shortcut: '⌘,',
      run: () => openSettings(),
    },
    ...pages.map(({ page, label, keywords }) => {
      // The icon always comes from the settings sections, and so does the label unless the list
      // above sets its own. 'people' reads 'Menschen einladen', while 'costs' keeps the section's
      // label.
      const { icon: Glyph, label: own } = SETTINGS_SECTIONS[page];
      return {
        id: `settings/${page}`,
        label: label ?? own,
        keywords,
        icon: () => <Glyph aria-hidden />,
        run: () => openSettings(page),
      };
    }),
  ];
}

/**
 * Created once when the module loads and shared by all calls of buildEntries, so these objects
 * must not be changed. The first three set the theme, the last two the palette.
 */
const LOOKS: Entry[] = [
  look('light', 'Hell', 'hell light', SunIcon, () => setTheme('light')),
  look('dark', 'Dunkel', 'dunkel dark', MoonIcon, () => setTheme('dark')),
  look('system', 'Wie System', 'system', MonitorIcon, () => setTheme('system')),
  look('mono', 'Theme Mono', 'theme mono schwarz weiss grau', SquareIcon, () => setPalette('mono')),
  look('colorful', 'Theme Farbig', 'theme farbig colorful lavendel bunt', PaletteIcon, () =>
    setPalette('colorful'),
  ),
];

/**
 * Must stay a function declaration, which is hoisted: LOOKS above calls it while the module loads,
 * and a const would not be initialised yet.
 */
function look(id: string, label: string, keywords: string, Glyph: Icon, run: () => void): Entry {
  return { id: `look/${id}`, label, keywords, icon: () => <Glyph aria-hidden />, run };
}
