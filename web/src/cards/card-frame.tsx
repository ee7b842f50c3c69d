import type { CardOf, CardType } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { type ReactNode, type Ref, use } from 'react';
import { cx } from '../ui/cx.ts';
import { ChevronDownIcon, ChevronRightIcon } from '../ui/icons.ts';
import { Card } from '../ui/layout/card.tsx';
import { useOthersTurn } from './others-turn.ts';
import { CardContext } from './use-decision.ts';
import { WishNote } from './wish-note.tsx';

/** The props of a card's component. Components that need only the card omit `message`. */
export interface MessageCardProps<T extends CardType> {
  message: Message;
  card: CardOf<T>;
}

export interface CardFrameProps {
  icon: ReactNode;
  /** One line that says who wants what. */
  header: ReactNode;
  /** Badges at the right end of the header. */
  trailing?: ReactNode;
  /** The buttons and forms below the body. */
  footer?: ReactNode;
  /** Use `waiting` when the card needs the person, and `highlight` when it is new or a proposal. */
  tone?: 'waiting' | 'highlight';
  /** Omits the body's padding and spacing, for content that lays itself out. */
  flush?: boolean;
  /** The maximum width, by default 32rem. */
  width?: keyof typeof WIDTHS;
  /** When set, the header has a button that folds the card into a `CollapsedCardRow`. */
  onCollapse?: () => void;
  ref?: Ref<HTMLElement>;
  children?: ReactNode;
}

const WIDTHS = { narrow: 'max-w-md', normal: 'max-w-lg', wide: 'max-w-xl' };

/** The frame of all cards in a chat, with header, body and actions. */
export function CardFrame({
  icon,
  header,
  trailing,
  footer,
  tone,
  flush,
  width = 'normal',
  onCollapse,
  ref,
  children,
}: CardFrameProps) {
  const othersTurn = useOthersTurn();
  const { about } = use(CardContext);
  const actions = othersTurn ? <p className="text-pretty text-text-3">{othersTurn}</p> : footer;
  return (
    <Card
      ref={ref}
      tone={othersTurn ? undefined : tone}
      data-card=""
      tabIndex={-1}
      className={cx('w-full scroll-my-8', WIDTHS[width])}
    >
      <header className="flex min-h-9 flex-wrap items-center gap-x-2 gap-y-1 py-1.5 pr-3 pl-3.5 text-text-2 max-xs:px-2">
        {onCollapse && <FoldButton onCollapse={onCollapse} />}
        <CardIcon>{icon}</CardIcon>
        {/* The badges wrap below the header's text when the text would get too narrow. */}
        <span
          title={typeof header === 'string' ? header : undefined}
          className="min-w-40 flex-1 truncate max-xs:min-w-20"
        >
          {header}
        </span>
        {trailing && (
          <span className="flex max-w-full flex-none flex-wrap items-center gap-1.5">{trailing}</span>
        )}
      </header>
      {/* `empty:hidden` also covers children that render nothing. */}
      <div
        className={cx(
          'border-t border-line empty:hidden',
          !flush && 'grid grid-cols-[minmax(0,1fr)] gap-2.5 px-3.5 py-3 max-xs:px-2',
        )}
      >
        {children}
      </div>
      {actions && (
        <footer className="flex flex-wrap items-center gap-2 border-t border-line px-3.5 py-2.5 max-xs:px-2 empty:hidden xs:*:data-[variant=ghost]:first:-ml-2.5 xs:*:data-[variant=ghost]:last:-mr-2.5">
          {actions}
        </footer>
      )}
      {/* At the end, because buttons must not move when it appears. */}
      <WishNote about={about} className="border-t border-line px-3.5 py-2.5 max-xs:px-2" />
    </Card>
  );
}

/** The button at the start of an unfolded card's header that folds it. */
export function FoldButton({ onCollapse }: { onCollapse: () => void }) {
  return (
    <button
      type="button"
      title="Einklappen"
      aria-label="Einklappen"
      aria-expanded
      data-card-fold=""
      onClick={onCollapse}
      className="relative -ml-1.5 grid size-5 flex-none place-items-center rounded-small text-text-3 after:absolute after:-inset-2 hover:bg-quiet hover:text-text"
    >
      <ChevronDownIcon aria-hidden className="size-3.5" />
    </button>
  );
}

export interface CollapsedCardRowProps {
  icon: ReactNode;
  /** Badges beside the button. */
  trailing?: ReactNode;
  onExpand: () => void;
  /** The card's summary in one line. */
  children: ReactNode;
}

/** A decided or finished card, folded into one line. A click unfolds it. */
export function CollapsedCardRow({ icon, trailing, onExpand, children }: CollapsedCardRowProps) {
  const { about } = use(CardContext);
  return (
    <Card
      data-card=""
      tabIndex={-1}
      className="flex min-h-9 w-full max-w-lg flex-wrap items-center text-text-2 pointer-coarse:min-h-11 transition-colors has-[button:hover]:bg-quiet"
    >
      <button
        type="button"
        title="Aufklappen"
        aria-expanded={false}
        data-card-fold=""
        onClick={onExpand}
        className="flex min-w-0 grow basis-40 max-xs:basis-full items-center gap-2 self-stretch rounded-card py-1 pr-3 pl-2 text-left"
      >
        <ChevronRightIcon aria-hidden className="size-3.5 text-text-3" />
        <CardIcon>{icon}</CardIcon>
        <span className="min-w-0 flex-1 truncate">{children}</span>
      </button>
      {trailing && (
        <span className="ml-auto flex flex-none items-center gap-1.5 py-1 pr-3 max-xs:ml-0 max-xs:max-w-full max-xs:flex-wrap max-xs:px-2 max-xs:pb-2">
          {trailing}
        </span>
      )}
      <WishNote about={about} className="basis-full px-3 pb-2 max-xs:px-2" />
    </Card>
  );
}

function CardIcon({ children }: { children: ReactNode }) {
  return <span className="flex flex-none text-text-3 [&>.lucide]:size-3.5">{children}</span>;
}
