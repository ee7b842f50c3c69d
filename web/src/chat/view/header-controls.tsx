/*
 * Declares the header's controls as a table, each with a condition and a component that gets the
 * whole view as its props. On small windows, a control that has an Entry leaves the header and
 * appears in the chat's menu instead; the header and the Menu component apply the same conditions
 * to the same table, so each control ends up in one of the two. Most controls navigate somewhere
 * or open something, and the state of the panels reaches them through the view.
 */
import { ofAgent, theAgent } from '@norv/shared/text';
import type { ComponentType } from 'react';
import { navigate } from '../../client/router.ts';
import { activeProjectTask } from '../../client/rules/chats.ts';
import { selectProjectCard } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import {
  EllipsisIcon,
  FolderOpenIcon,
  MessageSquarePlusIcon,
  MonitorIcon,
  PanelRightIcon,
  PhoneIcon,
  PlusIcon,
} from '../../ui/icons.ts';
import { MenuItem } from '../../ui/layers/menu.tsx';
import { openCeoChat } from '../../widgets/open-ceo-chat.ts';
import { showMessage } from '../../widgets/show-message.ts';
import { ConversationMenu } from '../ceo/conversation-menu.tsx';
import { ChatMenu } from '../list/chat-menu.tsx';
import { startProjectChat } from '../list/start-project-chat.ts';
import { RoundWaitActions } from '../rounds/round-wait-actions.tsx';
import type { OpenChat } from './open-chat.ts';
import {
  ModeratorLinesEntry,
  ModeratorLinesToggle,
  PauseButton,
  RoundStatusPill,
} from './round-controls.tsx';
import { RoundFromChatEntry, RoundFromChatMenu } from './round-from-chat.tsx';

/**
 * A control without an Entry stays in the header at any width. The key must be unique, as it
 * serves as the React key in both the header and the menu.
 */
interface HeaderControl {
  key: string;
  when: (view: OpenChat) => boolean;
  Control: ComponentType<OpenChat>;
  /** Replaces the control on small windows, as an entry of the chat's menu. */
  Entry?: ComponentType<OpenChat>;
}

/**
 * A chat without a group counts as having no members.
 */
const hasAgents = ({ chat }: OpenChat) => (chat.group?.members.length ?? 0) > 0;
/**
 * Both parts matter: the agent can be missing from the store, and other kinds of chats may have
 * one too.
 */
const hasAgent = ({ kind, agent }: OpenChat) => kind === 'direct' && agent !== undefined;
/**
 * Takes the wanted states first and returns the condition: roundIs('running', 'paused') is true
 * for a group in either state, and false for a chat without a group.
 */
const roundIs =
  (...states: string[]) =>
  ({ chat }: OpenChat) =>
    chat.group !== undefined && states.includes(chat.group.status);

/** The controls at the right of the header, in order. */
export const HEADER_CONTROLS: readonly HeaderControl[] = [
  { key: 'status', when: hasAgents, Control: RoundStatusPill },
  { key: 'pause', when: roundIs('running', 'paused'), Control: PauseButton },
  { key: 'wait', when: roundIs('waiting'), Control: ({ chat }) => <RoundWaitActions chat={chat} icons /> },
  { key: 'moderator-lines', when: hasAgents, Control: ModeratorLinesToggle, Entry: ModeratorLinesEntry },
  {
    key: 'project-task',
    // In a chat that belongs to a project the pill is left out, and the project button below
    // stands there instead.
    when: (view) => hasAgent(view) && !view.chat.projectId,
    Control: ProjectTaskPill,
  },
  {
    key: 'project',
    when: ({ project }) => project !== undefined,
    Control: ProjectButton,
    Entry: ProjectEntry,
  },
  {
    key: 'new-chat',
    // Needs both, since the new chat is started for this agent in this project.
    when: ({ project, agent }) => project !== undefined && agent !== undefined,
    Control: NewChatButton,
    // The chat's menu always has this entry.
    Entry: () => null,
  },
  {
    key: 'round',
    when: hasAgent,
    // The condition above already ensures an agent, but the type of the props doesn't know that,
    // so the check is repeated here.
    Control: ({ chat, agent }) => agent && <RoundFromChatMenu chat={chat} agent={agent} />,
    Entry: ({ chat, agent }) => agent && <RoundFromChatEntry chat={chat} agent={agent} />,
  },
  { key: 'call', when: hasAgent, Control: CallButton },
  { key: 'computer', when: hasAgent, Control: ComputerButton, Entry: ComputerEntry },
  {
    key: 'panel',
    // Without room beside the chat there is no toggle, neither in the header nor as an entry of
    // the menu.
    when: (view) => view.panels.beside && (view.kind === 'round' || hasAgent(view)),
    Control: PanelToggle,
  },
  { key: 'menu', when: ({ kind }) => kind === 'direct' || kind === 'round', Control: Menu },
  { key: 'new-conversation', when: ({ kind }) => kind === 'ceo', Control: NewConversationButton },
  {
    key: 'conversation',
    // These chats don't get the general menu above, whose condition names two other kinds.
    when: ({ kind }) => kind === 'ceo',
    Control: ({ chat }) => (
      <ConversationMenu
        chat={chat}
        trigger={
          <IconButton label="Gespräch: umbenennen, anheften, archivieren, löschen" side="bottom">
            <EllipsisIcon aria-hidden />
          </IconButton>
        }
      />
    ),
  },
];

/** Shows that the agent is working in a project, with a link to it. */
function ProjectTaskPill({ agent }: OpenChat) {
  // Undefined while the app state or the agent is missing, or when no task is active in a project.
  const work = useAppStore(({ app }) =>
    agent && app ? activeProjectTask(agent.id, app.tasks, app.projects)?.task : undefined,
  );
  // Without active work the id is undefined, no project matches, and the pill stays away.
  const project = useAppStore(({ app }) => app?.projects.find(({ id }) => id === work?.projectId));
  const card = useAppStore((state) => selectProjectCard(state, agent?.id));
  if (!work || !project) return null;
  // Decides three things together: the wording, the tone of the dot, which pulses just while the
  // agent works, and where a click leads.
  const waits = work.status === 'waiting';
  return (
    <Button
      size="xs"
      title={`${work.title} — im Projekt öffnen`}
      onClick={() => {
        // A waiting task with a chat leads to that chat, where the person can answer. In all other
        // cases the click leads to the project, also for a waiting task that has no chat.
        if (card) showMessage(card);
        // The card may arrive a moment after the task, and stands in the task's chat.
        navigate(
          waits && work.chatId
            ? { section: 'chats', id: work.chatId }
            : { section: 'projects', id: project.id },
        );
      }}
      className="mr-1 min-w-0 shrink rounded-full"
    >
      <StatusDot tone={waits ? 'waiting' : 'working'} pulse={!waits} size="sm" />
      {/* On a phone, a long name of a project would leave no room for the agent's. */}
      <span className="max-w-40 truncate max-sm:max-w-14">
        <span className="max-sm:hidden">{waits ? 'wartet in ' : 'arbeitet in '}</span>
        {project.name}
      </span>
    </Button>
  );
}

/**
 * Like the other controls here, it checks its own data again and renders nothing without it,
 * because the props allow the project to be undefined.
 */
function ProjectButton({ project }: OpenChat) {
  if (!project) return null;
  return (
    <IconButton
      label={`Projekt „${project.name}“ öffnen`}
      side="bottom"
      onClick={() => navigate({ section: 'projects', id: project.id })}
    >
      <FolderOpenIcon aria-hidden />
    </IconButton>
  );
}

/**
 * The same action as ProjectButton, as an entry of the menu. A change of the target has to be made
 * in both.
 */
function ProjectEntry({ project }: OpenChat) {
  if (!project) return null;
  return (
    <MenuItem
      icon={<FolderOpenIcon aria-hidden />}
      onSelect={() => navigate({ section: 'projects', id: project.id })}
    >
      Projekt „{project.name}“ öffnen
    </MenuItem>
  );
}

/**
 * Starts another chat and leaves the current one as it is. The promise is deliberately not
 * awaited, which `void` marks.
 */
function NewChatButton({ project, agent }: OpenChat) {
  if (!project || !agent) return null;
  return (
    <IconButton
      label="Neuer Chat"
      tooltip={`Neuer Chat mit ${theAgent(agent.name, 'dative')} — frische Session, dieser Verlauf bleibt`}
      side="bottom"
      onClick={() => void startProjectChat(project.id, agent.id)}
    >
      <MessageSquarePlusIcon aria-hidden />
    </IconButton>
  );
}

/**
 * The shortcut is merely displayed here. The chat view listens for the keys, and both lead to the
 * same call page.
 */
function CallButton({ agent }: OpenChat) {
  if (!agent) return null;
  return (
    <IconButton
      label={`${agent.name} anrufen`}
      shortcut="⌘⇧A"
      side="bottom"
      onClick={() => navigate({ section: 'call', id: agent.id })}
    >
      <PhoneIcon aria-hidden />
    </IconButton>
  );
}

function ComputerButton({ agent }: OpenChat) {
  if (!agent) return null;
  return (
    <IconButton
      label={`Computer ${ofAgent(agent.name)}`}
      side="bottom"
      onClick={() => navigate({ section: 'computer', id: agent.id })}
    >
      <MonitorIcon aria-hidden />
    </IconButton>
  );
}

/**
 * Counterpart of ComputerButton for small windows, with the same target.
 */
function ComputerEntry({ agent }: OpenChat) {
  if (!agent) return null;
  return (
    <MenuItem
      icon={<MonitorIcon aria-hidden />}
      onSelect={() => navigate({ section: 'computer', id: agent.id })}
    >
      Computer {ofAgent(agent.name)}
    </MenuItem>
  );
}

/**
 * The state lives in the shared panels object, so the button also reflects an opening from
 * elsewhere, such as a click on the title of a group.
 */
function PanelToggle({ panels }: OpenChat) {
  return (
    <IconButton
      label="Kontextleiste"
      side="bottom"
      aria-pressed={panels.open}
      onClick={() => panels.setOpen(!panels.open)}
    >
      <PanelRightIcon aria-hidden />
    </IconButton>
  );
}

/**
 * On small windows the text is hidden visually but kept for screen readers, which would otherwise
 * find a button without a name.
 */
function NewConversationButton() {
  return (
    <Button onClick={() => void openCeoChat()} className="max-sm:px-3">
      <PlusIcon aria-hidden />
      <span className="max-sm:sr-only">Neues Gespräch</span>
    </Button>
  );
}

/**
 * Reads the table that it is itself part of, which works because this happens at rendering, when
 * the table is complete. It has no Entry and so never lists itself. Example: in a direct chat with
 * an agent but no project or group, on a small window, 'round' and 'computer' move in here, while
 * 'project-task', 'call' and 'menu' stay in the header. With room beside the chat nothing is
 * added, as the header then shows these controls itself.
 */
function Menu(view: OpenChat) {
  const folded = HEADER_CONTROLS.filter(({ Entry, when }) => Entry && when(view));
  return (
    <ChatMenu
      chat={view.chat}
      agent={view.agent}
      trigger={
        <IconButton label="Chat-Menü" side="bottom">
          <EllipsisIcon aria-hidden />
        </IconButton>
      }
    >
      {!view.panels.beside && folded.map(({ key, Entry }) => Entry && <Entry key={key} {...view} />)}
    </ChatMenu>
  );
}
