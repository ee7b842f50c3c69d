/*
 * Lists the keyboard shortcuts of the quick call panel in a footer. No key is listened for here:
 * Enter with or without ⌘ and Tab are handled by `pressKey` in the card, so a change there needs
 * its label changed here as well.
 */
import type { ReactNode } from 'react';
import { Kbd } from '../../ui/display/kbd.tsx';

export interface KeyHintsProps {
  /** The Tab key switches to another agent. */
  canSwitch: boolean;
  onOpenChat: () => void;
  onCall: () => void;
  onClose: () => void;
}

/** The panel's key hints. Hints for leaving the panel are also buttons. */
export function KeyHints({ canSwitch, onOpenChat, onCall, onClose }: KeyHintsProps) {
  return (
    <footer className="flex flex-wrap items-center gap-x-2.5 gap-y-1 text-label text-text-3">
      <Hint keys="↵">senden</Hint>
      <Hint keys="⌘↵" onClick={onOpenChat}>
        im Chat
      </Hint>
      <Hint keys="⌘⇧A" onClick={onCall}>
        Anruf
      </Hint>
      {canSwitch && <Hint keys="Tab">Agent</Hint>}
      <Hint keys="esc" onClick={onClose}>
        <span className="sr-only">schließen</span>
      </Hint>
    </footer>
  );
}

function Hint({ keys, onClick, children }: { keys: string; onClick?: () => void; children: ReactNode }) {
  const content = (
    <>
      <Kbd>{keys}</Kbd> {children}
    </>
  );
  const className = 'flex items-center gap-1 whitespace-nowrap';
  // The presence of `onClick` alone decides the element, so hints such as Tab stay plain text and
  // add no stop to the focus order.
  if (!onClick) return <span className={className}>{content}</span>;
  return (
    <button type="button" onClick={onClick} className={`${className} rounded-sm hover:text-text`}>
      {content}
    </button>
  );
}
