import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { REACTION_EMOJI } from '../../client/rules/chats.ts';
import { speakerLabel } from '../../client/rules/rounds.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { SmilePlusIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { Tooltip } from '../../ui/layers/tooltip.tsx';
import { LazyPopover } from '../../widgets/lazy-popover.tsx';
import { toastError } from '../../widgets/toast-error.ts';

/**
 * Adds or removes the person's reaction. The page shows the change when the daemon's event arrives. Agents get no
 * reactions, so a person who answers an agent's question with a thumbs up has to read that nothing will happen.
 */
export async function reactToMessage(messageId: string, emoji: string): Promise<void> {
  const message = await api.react(messageId, emoji).catch(toastError);
  if (message?.author === 'agent' && message.text.includes('?') && message.reactions?.[emoji]) {
    toast('Agenten lesen keine Reaktionen. Soll etwas geschehen, antworte mit Worten.', { id: 'reaction' });
  }
}

/**
 * The message to which the person last reacted by keyboard. The pressed button may disappear with the reaction, and
 * the focus then has to move to another button of this message.
 */
let reactedByKey: string | undefined;

function react({ detail: clicks }: MouseEvent, messageId: string, emoji: string): void {
  reactedByKey = clicks === 0 ? messageId : undefined;
  void reactToMessage(messageId, emoji);
}

export function hasReactions({ reactions }: Message): boolean {
  return Object.values(reactions ?? {}).some((people) => people.length > 0);
}

export interface ReactionBarProps {
  message: Message;
  chat: Chat;
  align: 'start' | 'end';
}

/** The reactions below a message, with the names of the people. */
export function ReactionBar({ message, chat, align }: ReactionBarProps) {
  const myId = useMyUserId();
  if (!hasReactions(message)) return null;
  const nameOf = (id: string) => (id === myId ? 'Du' : speakerLabel(chat, id));
  return (
    <div className={cx('mt-1.5 flex flex-wrap gap-1', align === 'end' && 'justify-end')}>
      {Object.entries(message.reactions ?? {}).map(([emoji, people]) => {
        if (people.length === 0) return null;
        const names = people.map(nameOf).join(', ');
        return (
          <Tooltip key={emoji} text={names}>
            <button
              type="button"
              aria-pressed={people.includes(myId)}
              aria-label={`${emoji} ${people.length} — ${names}`}
              onClick={(event) => react(event, message.id, emoji)}
              className={PILL}
            >
              <span className="text-head leading-none">{emoji}</span>
              <span className="tabular-nums">{people.length}</span>
            </button>
          </Tooltip>
        );
      })}
      <ReactionPicker message={message} align={align} pill />
    </div>
  );
}

const PILL =
  'flex h-7 items-center gap-1.5 rounded-full border border-line bg-raised px-2 text-label font-medium text-text-2 transition-colors hover:border-line-strong aria-pressed:border-text-3 aria-pressed:bg-accent-ground aria-pressed:text-text pointer-coarse:h-8 pointer-coarse:px-2.5';

export interface ReactionPickerProps {
  message: Message;
  align: 'start' | 'end';
  /** The picker is part of a toolbar that appears as a whole. */
  inline?: boolean;
  /** Styled like the reactions beside it. */
  pill?: boolean;
}

/** A button that opens a choice of common reactions. */
export function ReactionPicker({ message, align, inline, pill }: ReactionPickerProps) {
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the reactions may have taken a button away
  useEffect(() => {
    if (reactedByKey !== message.id) return;
    reactedByKey = undefined;
    if (document.activeElement === document.body) trigger.current?.focus({ preventScroll: true });
  }, [message.id, message.reactions]);
  const icon = <SmilePlusIcon aria-hidden />;
  return (
    <LazyPopover
      open={open}
      onOpenChange={setOpen}
      label="Reaktionen"
      side="top"
      align={align}
      className="grid grid-cols-8 gap-0.5 p-1 pointer-coarse:grid-cols-4"
      trigger={
        pill ? (
          <button
            ref={trigger}
            type="button"
            aria-label="Reaktion hinzufügen"
            title="Reaktion hinzufügen"
            className={cx(PILL, 'text-text-3 [&>.lucide]:size-3.5')}
          >
            {icon}
          </button>
        ) : (
          <IconButton
            ref={trigger}
            label="Reaktion hinzufügen"
            size="xs"
            className={cx('text-text-3', !inline && 'ui-reveal')}
          >
            {icon}
          </IconButton>
        )
      }
    >
      {REACTION_EMOJI.map((emoji) => (
        <button
          key={emoji}
          type="button"
          aria-label={`Mit ${emoji} reagieren`}
          onKeyDown={stepByArrow}
          onClick={(event) => {
            setOpen(false);
            react(event, message.id, emoji);
          }}
          className="grid size-9 place-items-center rounded-control text-title leading-none hover:bg-quiet pointer-coarse:size-11"
        >
          {emoji}
        </button>
      ))}
    </LazyPopover>
  );
}

function stepByArrow({ key, currentTarget }: KeyboardEvent): void {
  const { previousElementSibling, nextElementSibling } = currentTarget;
  const next = key === 'ArrowRight' ? nextElementSibling : key === 'ArrowLeft' && previousElementSibling;
  if (next instanceof HTMLElement) next.focus();
}
