/*
 * Shows who takes part in a round, how far the current pass has come and which limits apply, and
 * lets the owner change them. `RoundMembersPanel` works out ownership once and hands it, with the
 * round, to the sections; a chat without a group renders nothing. The sections on summary, mode,
 * pass and limits appear only if the round has agents. Edits go to the API, and the fields carry
 * the stored value in their `key`, so a changed value mounts a fresh field.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { GroupInfo, GroupLimits } from '@norv/shared/records/round';
import { RoundSummaryBlock } from '../../cards/rounds/round-summary.tsx';
import { api } from '../../client/api/index.ts';
import { formatEuro } from '../../client/format.ts';
import { chatUserId, isMultiPersonChat } from '../../client/rules/chats.ts';
import { roundPass } from '../../client/rules/round-pass.ts';
import { waitingForText } from '../../client/rules/rounds.ts';
import { useBudgetsEnabled, useMyUserId } from '../../client/selectors.ts';
import { Progress } from '../../ui/display/progress.tsx';
import { CostsOnly } from '../../widgets/page.tsx';
import { KeyValue, SectionLabel } from '../../widgets/panel.tsx';
import { parseHours, useGroupAgents } from '../../widgets/records/rounds.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { AddAgentMenu, useAddableAgents } from './add-agent-menu.tsx';
import { BlurNumberField, RoundTitleField } from './panel-fields.tsx';
import { RoundAgentRow } from './round-agent-row.tsx';
import { RoundModePanel } from './round-mode-panel.tsx';
import { RoundPeople } from './round-people.tsx';

export interface RoundMembersPanelProps {
  chat: Chat;
  /**
   * Serves only to find out which agents are writing at the moment.
   */
  messages: readonly Message[];
}

/** The panel with a round's participants and settings. The chat view decides where and from which width it is shown. */
export function RoundMembersPanel({ chat, messages }: RoundMembersPanelProps) {
  // Decides on the title field and is passed on to the sections that offer changes. `Pass` doesn't
  // get it, as it only displays.
  const isOwner = chatUserId(chat) === useMyUserId();
  const costLimit = useBudgetsEnabled();
  const round = chat.group;
  // Must stay below the hooks above, which have to run on each render whether or not the chat has
  // a group.
  if (!round) return null;
  const hasAgents = round.members.length > 0;
  // The title field's key holds the chat and the title, because the field copies its text into
  // state once. `RoundModePanel` is keyed by chat alone, so its state survives updates of the same
  // round but doesn't carry over to another chat.
  return (
    <div className="grid h-full content-start gap-7 overflow-auto overscroll-contain px-5 py-5">
      {isOwner && (
        <section className="grid gap-2">
          <SectionLabel>Name</SectionLabel>
          <RoundTitleField key={`${chat.id} ${chat.title}`} chatId={chat.id} title={chat.title} />
        </section>
      )}
      <Agents chat={chat} round={round} messages={messages} isOwner={isOwner} />
      <RoundPeople chat={chat} isOwner={isOwner} />
      {hasAgents && (
        <>
          {round.summary && <RoundSummaryBlock summary={round.summary} />}
          <RoundModePanel key={chat.id} chat={chat} round={round} isOwner={isOwner} />
          <Pass chat={chat} round={round} />
          {costLimit && round.mode !== 'work' && <Limits chat={chat} round={round} isOwner={isOwner} />}
        </>
      )}
    </div>
  );
}

interface PartProps {
  chat: Chat;
  round: GroupInfo;
}

function Agents({
  chat,
  round,
  messages,
  isOwner,
}: PartProps & RoundMembersPanelProps & { isOwner: boolean }) {
  const members = useGroupAgents(chat);
  const addable = useAddableAgents(chat);
  // With no agents in the round, the section remains only for someone who can add one.
  // `useAddableAgents` returns an empty list to everyone but the owner, so other people don't see
  // a bare heading.
  if (round.members.length === 0 && addable.length === 0) return null;
  // The ids of agents with a message still streaming. Returning an empty array drops the other
  // messages, and the set merges several messages of one agent.
  const writing = new Set(messages.flatMap(({ status, agentId }) => (status === 'streaming' ? agentId : [])));
  return (
    <section className="grid gap-1">
      <SectionLabel className="mb-1">Agenten</SectionLabel>
      <ul>
        {members.map((agent) => (
          <RoundAgentRow
            key={agent.id}
            chat={chat}
            round={round}
            agent={agent}
            writing={writing.has(agent.id)}
            isOwner={isOwner}
          />
        ))}
      </ul>
      <AddAgentMenu chat={chat} className="-ml-2.5 justify-self-start" />
    </section>
  );
}

/**
 * `waiting` is left out because its text names whom the round waits for and is built in `Pass`. A
 * further status in `GroupInfo` won't compile until it has a text here.
 */
const STATES: Record<Exclude<GroupInfo['status'], 'waiting'>, string> = {
  running: 'läuft',
  paused: 'pausiert',
  idle: 'ruht',
};

function Pass({ chat, round }: PartProps) {
  const myId = useMyUserId();
  // `posts` counts this pass, while `round.posts` is the total, added in brackets only if
  // `postBase` isn't 0 or absent. `Boolean` is needed there because React would print a bare 0.
  // With 10 posts and a limit of 40, the text is "10/40" and the progress value 0.25.
  const { posts, limit, limitShown, costEur } = roundPass(round, useBudgetsEnabled());
  return (
    <section className="grid gap-2">
      <SectionLabel>Dieser Durchgang</SectionLabel>
      <KeyValue k="Beiträge">
        {posts}
        {limitShown && `/${limit}`}
        {Boolean(round.postBase) && ` (${round.posts} gesamt)`}
      </KeyValue>
      {limitShown && <Progress label="Beiträge dieses Durchgangs" value={posts / limit} />}
      <CostsOnly>
        <KeyValue k="Kosten">{formatEuro(costEur)}</KeyValue>
      </CostsOnly>
      <KeyValue k="Zustand">
        {round.status === 'waiting' ? `wartet auf ${waitingForText(chat, myId)}` : STATES[round.status]}
      </KeyValue>
    </section>
  );
}

/**
 * `as const` keeps the keys as literals, so that they can index `round.limits`, and `satisfies`
 * rejects a key that `GroupLimits` doesn't have.
 */
const LIMITS = [
  { key: 'maxPosts', label: 'Beiträge' },
  { key: 'maxPingPong', label: 'Ping-Pong-Wechsel' },
] as const satisfies readonly { key: keyof GroupLimits; label: string }[];

function Limits({ chat, round, isOwner }: PartProps & { isOwner: boolean }) {
  function save(key: keyof GroupLimits, text: string): Promise<unknown> | undefined {
    const value = parseHours(text);
    // Input that isn't a finite number above 0, or that equals the stored limit, sends no request.
    // With 20 stored, a parsed 0 or 20 returns `undefined`, and the field goes back to showing 20.
    if (!Number.isFinite(value) || value <= 0 || value === round.limits[key]) return undefined;
    // Sends just the edited limit. Because the failure is caught here, the field's own `save`
    // continues after a refusal and restores the stored text.
    return api.updateGroup(chat.id, { limits: { [key]: value } }).catch(toastError);
  }
  // The owner's fields have the limit in their key: when 20 becomes 30, a new field mounts with
  // 30, where the old one would keep its first text. Other people see the plain values.
  return (
    <section className="grid gap-2">
      <SectionLabel>Grenzen pro Durchgang</SectionLabel>
      {LIMITS.map(({ key, label }) =>
        isOwner ? (
          <BlurNumberField
            key={`${chat.id} ${key} ${round.limits[key]}`}
            label={label}
            value={round.limits[key]}
            onSave={(text) => save(key, text)}
          />
        ) : (
          <KeyValue key={key} k={label}>
            {round.limits[key]}
          </KeyValue>
        ),
      )}
      <KeyValue k="Selbst drannehmen">nie</KeyValue>
      <p className="text-label text-pretty text-text-3">
        Danach pausiert die Runde und fragt {isMultiPersonChat(chat) ? 'euch' : 'dich'}. Rechte und Stufe
        bleiben pro Agent; Kosten zählen zur Kostengrenze.
      </p>
    </section>
  );
}
