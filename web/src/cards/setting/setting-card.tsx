/*
 * Draws the card on which a person decides about a proposed change to a memory, a rule, an agent
 * or a project, or about a task move or project merge. SettingCard lays the person's edits over
 * the record from the message and sends the answer to api.decideSetting. While the card is open it
 * shows the edited values and the buttons; once decided it shows the values of the record and
 * AppliedFooter. The helpers below work out who can read the new text, and draw the fact, the rule
 * and the lines that are replaced.
 */
import type { SettingDecision } from '@norv/shared/api/cards';
import type { Agent, SettingChange, SettingField } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { EXTERNAL_PROPOSAL_NOTE } from '@norv/shared/records/settings';
import { agentOwner } from '@norv/shared/team/agent-owner';
import { proposalLock } from '@norv/shared/team/agent-rights';
import { DEFAULT_MEMORY_SECTION } from '@norv/shared/team/memory-sections';
import { agentTexts, type Readable } from '@norv/shared/team/readers';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { chatPeople } from '../../client/rules/rounds.ts';
import { selectAgent, selectChat, selectProject, useIsOwner, useMyUserId } from '../../client/selectors.ts';
import { useAppStore } from '../../client/store.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Textarea } from '../../ui/controls/field.tsx';
import { cx } from '../../ui/cx.ts';
import { CheckIcon } from '../../ui/icons.ts';
import { DiffLine } from '../../widgets/diff.tsx';
import { BeforeOwnComputer } from '../../widgets/records/before-own-computer.tsx';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import { useTasksWording } from '../../widgets/records/tasks-wording.ts';
import { AGENT_FILE_FIELDS } from '../../widgets/records/tools.tsx';
import { CardFrame, type MessageCardProps } from '../card-frame.tsx';
import { useOthersTurn } from '../others-turn.ts';
import { CardError, CardTitle, EditButton, Remark } from '../parts.tsx';
import { useCardEdits } from '../use-card-edits.ts';
import { useDecision } from '../use-decision.ts';
import { AppliedFooter } from './applied-footer.tsx';
import { MergeSummary, MovedFilesList } from './project-moves.tsx';
import { SettingChangeRow } from './setting-change-row.tsx';
import {
  lessonNote,
  type MemoryTarget,
  memoryStatus,
  type SettingCardRecord,
  type SettingPlace,
  settingBadge,
  settingHeading,
} from './setting-texts.ts';
import { TargetChoice } from './target-choice.tsx';

/** A proposal to remember or forget a fact or to change a setting, which is applied only when the person agrees. */
export function SettingCard({ message, card }: MessageCardProps<'setting'>) {
  const agent = useAppStore((state) => selectAgent(state, card.agentId));
  const chat = useAppStore((state) => selectChat(state, message.chatId));
  const isOwner = useIsOwner();
  const userId = useMyUserId();
  // Only the person whom agentOwner names may choose the agent's own memory, and nobody can while
  // the store has no such agent.
  const agentChoosable = agent !== undefined && agentOwner(agent) === userId;
  const place: SettingPlace = {
    agentName: agent?.name ?? 'Agent',
    inRound: chat?.type === 'group',
    isOwner,
    wording: useTasksWording(),
  };
  // No toast handler is passed here, since CardError shows the error at the end of the card
  // itself.
  const decision = useDecision();
  const { busy, error, decide } = decision;
  const othersTurn = useOthersTurn();
  const [editing, setEditing] = useState(false);
  // The shared memory is preselected only if all three conditions hold. A card with scope "norv"
  // in a message by another author starts with "person", even for the owner.
  const isForAll = isOwner && message.author === 'system' && card.scope === 'norv';
  const isForAgent = card.scope === 'agent' && agentChoosable;
  // This is only the starting choice. A card with scope "agent" falls back to "person" for someone
  // who does not own the agent, so the preselected memory is one that this person can choose.
  const proposedTarget: MemoryTarget = isForAgent ? 'agent' : isForAll ? 'norv' : 'person';
  // The edits belong to the message id and start from the record. values maps each field to its
  // new text, so changes to "role" and "goal" give an object with these two keys; a card without
  // changes gives an empty one.
  const [{ fact, values, section, target }, change] = useCardEdits(message.id, {
    fact: card.fact ?? '',
    values: Object.fromEntries((card.changes ?? []).map((each) => [each.field, each.new])),
    section: card.section ?? DEFAULT_MEMORY_SECTION,
    target: proposedTarget,
  });

  // Undefined if the project is not found; the card then shows its title instead.
  const projectName = useAppStore((state) => selectProject(state, card.projectId)?.name);

  const { kind } = card;
  const open = card.status === 'open';
  // A corrected line stays in its memory.
  const choosesTarget = kind === 'remember' && !card.lesson && !card.replaces;
  const heading = settingHeading(card, place);
  const badge = settingBadge(card);

  // Readers are announced only for an open change, where they can still affect the decision.
  const newTexts = open && kind === 'change' ? readableChange(card, agent) : null;
  // A lock is both the reason shown in the card and the switch that disables the apply button;
  // rejecting stays possible. It is worked out from the proposed changes, not from the edited
  // values, so editing does not lift it.
  const lock = open && kind === 'change' && agent ? proposalLock(agent, card.changes ?? [], userId) : null;

  // Sends only what fits the kind, since spreading false adds no key. A new fact for "person"
  // outside a round sends fact, scope and section; in a round the section is left out, and a
  // lesson sends just the fact. A change sends the whole values object, including fields that were
  // not edited. The other kinds send the bare decision.
  async function apply(): Promise<void> {
    const decision: SettingDecision = {
      decision: 'apply',
      ...(kind === 'remember' && { fact }),
      ...(kind === 'change' && { new: values }),
      ...(choosesTarget && { scope: target }),
      ...(choosesTarget && target === 'person' && !place.inRound && { section }),
    };
    // Editing ends only after a success. If the call fails, the fields stay open with the person's
    // text, ready for another try.
    if (await decide(() => api.decideSetting(message.id, decision))) setEditing(false);
  }

  async function reject(): Promise<void> {
    if (await decide(() => api.decideSetting(message.id, { decision: 'reject' }))) setEditing(false);
  }

  // An open lesson shows a note and an open new fact the choice of memory; a correction, a card to
  // forget a fact and a decided card fall through to memoryStatus. Rows of a move or merge can be
  // shown but not edited, because only a change sends values back.
  return (
    <CardFrame
      icon={<heading.icon aria-hidden />}
      header={heading.text}
      tone={open ? 'highlight' : undefined}
      trailing={badge && <ToneBadge tone={badge.tone}>{badge.label}</ToneBadge>}
      footer={
        open ? (
          <>
            <Button variant="primary" busy={busy} disabled={lock !== null} onClick={() => void apply()}>
              <CheckIcon aria-hidden />
              Übernehmen
            </Button>
            {(kind === 'remember' || kind === 'change') && (
              <EditButton decision={decision} editing={editing} onEditing={setEditing} />
            )}
            <Button variant="ghost" className="ml-auto" disabled={busy} onClick={() => void reject()}>
              Nein
            </Button>
          </>
        ) : (
          <AppliedFooter card={card} agent={agent} />
        )
      }
    >
      {(kind === 'remember' || kind === 'forget') && (
        <>
          {open && card.lesson ? (
            <p className="text-pretty text-text-2">{lessonNote(place)}</p>
          ) : open && choosesTarget ? (
            <TargetChoice
              place={place}
              withAgent={agentChoosable}
              target={target}
              onTarget={(next) => change({ target: next })}
              section={section}
              onSection={(next) => change({ section: next })}
              disabled={busy || othersTurn !== null}
              readable={readableIn(target, { userId, isOwner, agent, chat })}
            />
          ) : (
            <p className="text-text-3">{memoryStatus(card, place)}</p>
          )}
          <Fact card={card} editing={open && editing} fact={fact} onFact={(text) => change({ fact: text })} />
          <Replaced card={card} />
        </>
      )}
      {kind === 'rule' && <Rule card={card} />}
      {kind === 'change' && card.scope === 'agent' && <CardTitle>{card.title}</CardTitle>}
      {kind === 'change' && card.scope === 'project' && (
        <Remark label="Projekt:">„{projectName ?? card.title}“</Remark>
      )}
      {kind === 'move' && card.move && (
        <Remark label={place.wording('Auftrag:', 'Hintergrundarbeit:')}>„{card.move.taskTitle}“</Remark>
      )}
      {(kind === 'change' || kind === 'move' || kind === 'merge') &&
        card.changes?.map((each) => (
          <SettingChangeRow
            key={each.field}
            change={each}
            editing={open && kind === 'change' && editing}
            value={values[each.field] ?? each.new}
            setValue={(value) => change({ values: { ...values, [each.field]: value } })}
            done={!open}
          />
        ))}
      {open && agent && opensOwnComputer(card, values) && <BeforeOwnComputer agent={agent} />}
      {newTexts && <ReadersLine of={newTexts} />}
      {kind === 'move' && card.move && <MovedFilesList files={card.move.files} />}
      {kind === 'merge' && card.merge && <MergeSummary merge={card.merge} />}
      {card.rationale && <Remark label="Warum:">{card.rationale}</Remark>}
      {card.external && <p className="text-pretty text-waiting">{EXTERNAL_PROPOSAL_NOTE}</p>}
      {card.hint && (
        <p className={cx('text-pretty', card.status === 'applied' ? 'text-text-3' : 'text-blocked')}>
          {card.hint}
        </p>
      )}
      {lock && <p className="text-pretty text-text-2">{lock}</p>}
      <CardError text={error} />
    </CardFrame>
  );
}

/**
 * The kind of thing that a fact becomes in a memory, for `ReadersLine`. Null if the card itself says who reads the
 * fact.
 */
function readableIn(
  target: MemoryTarget,
  {
    userId,
    isOwner,
    agent,
    chat,
  }: { userId: string; isOwner: boolean; agent: Agent | undefined; chat: Chat | undefined },
): Readable | null {
  // In a round the fact is read by the people of the chat, otherwise by this person alone. For
  // "norv" only the owner gets a reader line: for others the choice is a suggestion, and its own
  // text says that the owner decides. Without a loaded agent there is nobody to name, so the
  // result is null.
  switch (target) {
    case 'person':
      return chat?.type === 'group'
        ? { type: 'chat', chat: chatPeople(chat) }
        : { type: 'memory', person: userId };
    case 'norv':
      return isOwner ? { type: 'memory', person: null } : null;
    case 'agent':
      return agent ? agentTexts(agent) : null;
  }
}

/** The texts that a card would change, for `ReadersLine`. Null if it changes only choices, such as the model. */
function readableChange({ scope, changes }: SettingCardRecord, agent: Agent | undefined): Readable | null {
  // Text is a field kept as an agent file or one of the three short ones. A single such field is
  // enough, so a change to the role together with a mere choice still names the readers.
  const isText = ({ field }: SettingChange) =>
    AGENT_FILE_FIELDS.includes(field) || SHORT_TEXTS.includes(field);
  // The optional call also covers a card without changes, which ends in null like an empty list.
  if (!changes?.some(isText)) return null;
  // The scope is checked before the agent, because a project card carries an agentId as well and
  // would otherwise name the agent's readers.
  if (scope === 'project') return { type: 'project' };
  return agent ? agentTexts(agent) : null;
}

/** Whether a change gives an agent that has none access to the person's own computer. */
function opensOwnComputer({ changes }: SettingCardRecord, values: Readonly<Record<string, string>>): boolean {
  // The edited level wins over the proposed one, so the notice disappears when the person sets the
  // field back to "off". If the card does not touch computerUse, level is undefined and the result
  // is false.
  const level = changes?.find(({ field }) => field === 'computerUse');
  return level?.old === 'off' && (values.computerUse ?? level.new) !== 'off';
}

/**
 * It can stand below readableChange because the function reads it only when called, after the
 * module has loaded.
 */
const SHORT_TEXTS: readonly SettingField[] = ['name', 'role', 'goal'];

interface FactProps {
  card: SettingCardRecord;
  editing: boolean;
  /** The fact with the person's edits. */
  fact: string;
  onFact: (fact: string) => void;
}

/**
 * A fact to forget stays a removed line even while editing is true, since there is no new wording
 * to enter.
 */
function Fact({ card, editing, fact, onFact }: FactProps) {
  if (card.kind === 'forget') return <DiffLine kind="minus" text={card.fact ?? ''} className={FACT} />;
  if (editing) {
    return (
      <Textarea aria-label="Was gemerkt wird" value={fact} onChange={(event) => onFact(event.target.value)} />
    );
  }
  // An open card shows the edited text, so the person's wording stays visible after the text field
  // closes. A decided card shows the fact of the record, so that leftover edits do not pass for
  // the stored sentence.
  return <DiffLine kind="plus" text={card.status === 'open' ? fact : (card.fact ?? '')} className={FACT} />;
}

const FACT = 'rounded-control py-2';

/**
 * The title is the rule's sentence itself, which is why the card draws it as the main text and
 * offers no text field for it.
 */
function Rule({ card }: { card: SettingCardRecord }) {
  const { title, caveat, status } = card;
  return (
    <>
      <p className="rounded-control bg-done-ground px-3 py-2 text-head font-medium text-pretty">{title}</p>
      {caveat && <p className="text-pretty text-text-3">{caveat}</p>}
      <Replaced card={card} />
      {status === 'applied' && <p>Gilt ab jetzt. Du findest sie unter Einstellungen › Regeln.</p>}
    </>
  );
}

/** The rules or the memory line that an open card replaces. */
function Replaced({ card: { replaces, status } }: { card: SettingCardRecord }) {
  // An empty list counts like a missing one; otherwise "Das ersetzt:" would stand above nothing.
  if (status !== 'open' || !replaces?.length) return null;
  return (
    <div className="text-text-3">
      Das ersetzt:
      <ul>
        {replaces.map(({ id, sentence }) => (
          <li key={id} className="line-through">
            {sentence}
          </li>
        ))}
      </ul>
    </div>
  );
}
