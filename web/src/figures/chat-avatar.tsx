import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { GroupPerson } from '@norv/shared/records/round';
import type { ReactNode } from 'react';
import { isDirectMessage, personLabel } from '../client/rules/chats.ts';
import { cx } from '../ui/cx.ts';
import type { AvatarSize } from '../ui/display/avatar.tsx';
import { InitialsAvatar } from '../widgets/records/people.tsx';
import { otherGroupPeople, useGroupAgents } from '../widgets/records/rounds.tsx';
import { AgentAvatar } from './agent-avatar.tsx';

/** The avatar of a chat: the first two members of a round, or the other person of a direct message. */
export function ChatAvatar({ chat }: { chat: Chat }) {
  const agents = useGroupAgents(chat);
  const people = otherGroupPeople(chat);
  if (agents.length === 0 && (isDirectMessage(chat) || people.length < 2)) {
    return <InitialsAvatar name={personLabel(people[0])} className="rounded-full" />;
  }
  const [first, second] =
    agents.length > 0
      ? agents.map((agent) => <AgentAvatar key={agent.id} agent={agent} size="sm" status={false} />)
      : people.map(({ userId, name }) => (
          <InitialsAvatar key={userId} name={name} size="sm" className="rounded-full" />
        ));
  const count = agents.length || people.length;
  return (
    <span title={namesOf(agents, people)} className="relative block size-8 flex-none">
      <span className="absolute top-0 left-0 flex">{first}</span>
      {second && <span className="figure-over absolute right-0 bottom-0 flex">{second}</span>}
      {count > 2 && (
        <span className="absolute top-0 right-0 font-mono text-[0.5625rem] leading-none text-text-3">
          {count}
        </span>
      )}
    </span>
  );
}

export interface ChatAvatarStackProps {
  chat: Chat;
  size?: AvatarSize;
  /** Maximum number of faces. The remaining members are shown as a number. */
  max?: number;
  className?: string;
}

/** The members of a round side by side: its agents, or its people when it has no agents. */
export function ChatAvatarStack({ chat, size = 'sm', max = 3, className }: ChatAvatarStackProps) {
  const agents = useGroupAgents(chat);
  const people = otherGroupPeople(chat);
  const faces: ReactNode[] =
    agents.length > 0
      ? agents
          .slice(0, max)
          .map((agent) => <AgentAvatar key={agent.id} agent={agent} size={size} status={false} />)
      : people
          .slice(0, max)
          .map(({ userId, name }) => (
            <InitialsAvatar
              key={userId}
              name={name}
              className={cx('rounded-full', INITIALS[size] ?? INITIALS.default)}
            />
          ));
  const rest = (agents.length || people.length) - faces.length;
  return (
    <span title={namesOf(agents, people)} className={cx('inline-flex flex-none items-center', className)}>
      {faces.map((face, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the place in the row, whoever stands there
        <span key={index} className={cx('figure-over flex flex-none', index > 0 && '-ml-1.5')}>
          {face}
        </span>
      ))}
      {rest > 0 && (
        <span className="figure-rest figure-over -ml-1.5 grid size-5 place-items-center rounded-full bg-quiet text-[0.625rem] leading-none font-medium text-text-2">
          +{rest}
        </span>
      )}
    </span>
  );
}

/** Sizes for people's initials in a row. They are slightly larger than agents' figures of the same size name. */
const INITIALS: Partial<Record<AvatarSize, string>> = {
  xs: '[--edge:1rem] [--letters:0.5rem]',
  sm: '[--edge:1.5rem] [--letters:0.625rem]',
  md: '[--edge:1.75rem] [--letters:0.6875rem]',
  default: '[--edge:2rem] [--letters:0.75rem]',
};

function namesOf(agents: readonly Agent[], people: readonly GroupPerson[]): string {
  const names = agents.length > 0 ? agents.map(({ name }) => name) : people.map(personLabel);
  return names.join(', ');
}
