/*
 * Draws the lines that `chatLines` and `foundLines` build, choosing the markup by `kind`. Rows for
 * the CEO and for projects fill the shared `Row` layout, and single chats go to `ChatRow`.
 * Sections and headings have their own markup here. The components rely on the order made in
 * `lines.ts`: they take the first chat as the latest and don't sort again.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Project } from '@norv/shared/records/project';
import { byId } from '../../client/lookup.ts';
import { chatTopic } from '../../client/rules/chats.ts';
import { useHasUnread } from '../../client/seen.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { CeoFigure } from '../../figures/agent-figure.tsx';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { CountBadge } from '../../ui/display/badge.tsx';
import { ChevronRightIcon, EllipsisIcon, FolderIcon, PlusIcon, UsersIcon } from '../../ui/icons.ts';
import {
  DepartmentIcon,
  NoDepartmentIcon,
  toggleDepartmentCollapsed,
} from '../../widgets/departments/departments.tsx';
import { useProjectState } from '../../widgets/records/projects.tsx';
import { openNewRound } from '../../widgets/records/rounds.tsx';
import { ProjectDropdown } from '../../work/projects/menus/project-menu.tsx';
import { DirectMessageMenu } from '../rounds/direct-message-menu.tsx';
import { ChatRow } from './chat-row.tsx';
import type { Line } from './lines.ts';
import { Row } from './row.tsx';
import { DepartmentMark } from './row-parts.tsx';

/** Renders one line of the chat list. */
export function ListLine({ line, today }: { line: Line; today: number }) {
  // A new kind of line needs its own case here, because there is no default that would draw it.
  switch (line.kind) {
    case 'ceo':
      return <CeoRow ceo={line.ceo} talks={line.talks} />;
    case 'chat': {
      const { chat, tagged, menu, found, level } = line;
      return <ChatRow chat={chat} tagged={tagged} menu={menu} found={found} level={level} today={today} />;
    }
    case 'project':
      // The spread also hands over `id` and `kind`, which the component doesn't read. The same
      // goes for sections and headings.
      return <ProjectChatsRow {...line} />;
    case 'section':
      return <Section {...line} />;
    case 'heading':
      return <Heading {...line} />;
    case 'first-round':
      return (
        <button
          type="button"
          onClick={openNewRound}
          className="mx-2.5 my-1 flex min-h-14 w-[calc(100%-1.25rem)] items-center gap-3 rounded-card border border-dashed border-line-strong px-4 text-left text-ui text-text-3 hover:bg-quiet hover:text-text"
        >
          <UsersIcon aria-hidden />
          Mehrere Agenten in einem Chat
        </button>
      );
    case 'rule':
      return <hr className="mx-2.5 my-1.5 border-line" />;
    case 'nothing':
      return <p className="px-2.5 py-10 text-center text-ui text-text-3">{line.text}</p>;
  }
}

/**
 * One row stands for all conversations with the CEO: it is marked as new as soon as any of them
 * has something unread, not just the latest.
 */
function CeoRow({ ceo, talks }: { ceo: Agent; talks: readonly Chat[] }) {
  const hasUnread = useHasUnread();
  // `talks` is sorted by activity, so this is the latest one. It gives the time and the topic, as
  // in "3 Gespräche · …" for three conversations. Without any, the row has no time and shows the
  // CEO's role instead.
  const [first] = talks;
  return (
    <Row
      to={{ section: 'ceo' }}
      figure={<CeoFigure className="w-10" />}
      title={ceo.name}
      isNew={talks.some(hasUnread)}
      time={first?.lastMessage?.created}
      text={
        first
          ? `${talks.length} ${talks.length === 1 ? 'Gespräch' : 'Gespräche'} · ${chatTopic(first)}`
          : ceo.role
      }
    />
  );
}

interface ProjectChatsRowProps {
  project: Project;
  chats: readonly Chat[];
  tagged?: boolean;
  menu?: boolean;
  level?: number;
}

/** All chats of a project in one row. A click opens the latest with news, or else the latest. */
function ProjectChatsRow({ project, chats, tagged, menu, level }: ProjectChatsRowProps) {
  // While `app` is missing, the selector returns the shared `emptyList`. A new array on each call
  // would look like a change to a store that compares by reference.
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const state = useProjectState(project);
  const hasUnread = useHasUnread();
  const [latest] = chats;
  // Must stay below the hooks, since React needs them to run in the same order on every render. It
  // also tells the type checker that `latest` exists from here on.
  if (!latest) return null;
  // One entry per chat, the latest first: the agent's name or, for a chat without an agent, its
  // title. An agent that isn't found adds nothing, because `flatMap` drops the empty array. Two
  // chats with the same agent name it twice.
  const names = chats.flatMap(({ agentId, title }) =>
    agentId ? (byId(agents, agentId)?.name ?? []) : title,
  );
  // `find` goes through the chats from the latest on, so the link leads to the latest unread one.
  // If the second and third of three chats are unread, the second opens. The mark and the time
  // still come from `latest`, the same chat by which `lines.ts` assigns the project to a
  // department.
  return (
    <Row
      to={{ section: 'chats', id: (chats.find(hasUnread) ?? latest).id }}
      level={level}
      figure={
        <span className="grid size-9 place-items-center rounded-full bg-quiet text-text-2">
          <FolderIcon aria-hidden />
        </span>
      }
      title={project.name}
      mark={tagged && <DepartmentMark chat={latest} />}
      time={latest.updated}
      text={
        <>
          {state && (
            <span className={state.tone === 'waiting' ? 'text-waiting' : undefined}>{state.title} · </span>
          )}
          {names.join(', ')}
        </>
      }
      menu={
        menu && (
          <ProjectDropdown
            projectId={project.id}
            align="end"
            trigger={
              <IconButton label="Menü" tooltip={false} size="sm" className="text-text-3">
                <EllipsisIcon aria-hidden />
              </IconButton>
            }
          />
        )
      }
    />
  );
}

/**
 * Taken from `Line`, so that a changed field in the variant shows up here as a type error.
 */
type SectionProps = Extract<Line, { kind: 'section' }>;

/** The heading of a department. A click folds or unfolds its chats. */
function Section({ department, count, waiting, folded }: SectionProps) {
  // The key given to the toggle has to be the one under which `nestedLines` reads `collapsed`,
  // also for the section without a department. Only one badge fits the heading, and waiting items
  // take precedence: with 2 waiting and 7 rows it shows 2, and with none waiting it shows 7.
  return (
    <h2 className="mt-2">
      <button
        type="button"
        aria-expanded={!folded}
        onClick={() => toggleDepartmentCollapsed(department?.id ?? 'none')}
        className="flex min-h-11 w-full items-center gap-2 rounded-card px-2.5 text-ui font-medium text-text-2 -outline-offset-2 hover:bg-quiet [&>.lucide]:text-text-3"
      >
        <ChevronRightIcon
          aria-hidden
          className={cx('size-3.5 transition-[rotate]', !folded && 'rotate-90')}
        />
        {department ? <DepartmentIcon department={department} /> : <NoDepartmentIcon aria-hidden />}
        <span className="truncate">{department?.name ?? 'Ohne Abteilung'}</span>
        <span className="ml-auto flex">
          {waiting > 0 ? (
            <CountBadge count={waiting} label="warten auf dich" />
          ) : (
            <CountBadge count={count} tone="neutral" label="Chats" />
          )}
        </span>
      </button>
    </h2>
  );
}

type HeadingProps = Extract<Line, { kind: 'heading' }>;

/**
 * Serves both the main headings and the indented ones inside a section. Only the main ones get a
 * margin above and more height, which sets the parts of the list apart.
 */
function Heading({ label, department, offers, level = 0 }: HeadingProps) {
  // The padding follows the same formula as in `Row`, so a heading lines up with rows of its
  // level: 0.625rem at level 0 and 2.125rem at level 2. Change both together.
  return (
    <div
      className={cx(
        'flex items-center gap-1.5 pr-1.5 text-label text-text-3',
        level ? 'min-h-8' : 'mt-3 min-h-9',
      )}
      style={{ paddingLeft: `${0.625 + level * 0.75}rem` }}
    >
      {department && <DepartmentIcon department={department} className="size-3.5" />}
      <h2 className="mr-auto truncate font-medium">{label}</h2>
      {offers === 'round' && (
        <Button variant="ghost" size="xs" onClick={openNewRound}>
          <PlusIcon aria-hidden className="size-3.5" />
          Neue Runde
        </Button>
      )}
      {offers === 'message' && (
        <DirectMessageMenu
          trigger={
            <Button variant="ghost" size="xs">
              <PlusIcon aria-hidden className="size-3.5" />
              Neue
            </Button>
          }
        />
      )}
    </div>
  );
}
