import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { roundWaitsForMe } from '../../client/rules/rounds.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { stopKey, useWish } from '../../client/wishes/index.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { PlayIcon, XIcon } from '../../ui/icons.ts';

export interface RoundWaitActionsProps {
  chat: Chat;
  /**
   * The round's messages. They show which person an agent has asked when the round itself doesn't say for whom it
   * waits.
   */
  messages?: readonly Message[] | undefined;
  /** Shows icons with tooltips instead of labelled buttons, for headers. */
  icons?: boolean;
}

const ACTIONS = [
  {
    icon: PlayIcon,
    label: 'Weiter ohne mich',
    hint: 'Die Runde macht mit einer Annahme weiter, ohne dich erneut zu fragen',
    call: api.continueGroupWithoutMe,
  },
  { icon: XIcon, label: 'Nicht nötig', hint: 'Die Runde ruht ohne Antwort', call: api.dismissGroupWait },
];

/** Buttons to continue a round without answering the question for which it waits. */
export function RoundWaitActions({ chat, messages, icons }: RoundWaitActionsProps) {
  const myId = useMyUserId();
  const wish = useWish(stopKey(chat.id));
  const [pressed, setPressed] = useState<string | null>(null);
  // A choice that waits for the connection can still be changed. The composer says that it waits, or has failed.
  const running = wish?.state === 'sending' ? pressed : null;
  if (!roundWaitsForMe(chat, myId, messages)) return null;

  function act({ label, call }: (typeof ACTIONS)[number]): void {
    if (running) return;
    setPressed(label);
    call(chat.id).catch(() => {});
  }

  return ACTIONS.map((action) => {
    const { icon: Glyph, label, hint } = action;
    const props = {
      variant: 'ghost',
      busy: running === label,
      'aria-disabled': running !== null,
      onClick: () => act(action),
    } as const;
    return icons ? (
      <IconButton key={label} {...props} label={label} tooltip={`${label} — ${hint}`} side="bottom">
        <Glyph aria-hidden />
      </IconButton>
    ) : (
      <Button key={label} {...props} size="xs" title={hint} className="rounded-full">
        <Glyph aria-hidden />
        {label}
      </Button>
    );
  });
}
