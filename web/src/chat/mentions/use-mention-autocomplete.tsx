import type { Chat } from '@norv/shared/records/chat';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { useMyUserId } from '../../client/selectors.ts';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { cx } from '../../ui/cx.ts';
import { Avatar } from '../../ui/display/avatar.tsx';
import { UsersIcon } from '../../ui/icons.ts';
import { isEnter } from '../../ui/keys.ts';
import { InitialsAvatar, loadPeople, usePeople } from '../../widgets/records/people.tsx';
import { useGroupAgents } from '../../widgets/records/rounds.tsx';
import { type MentionSuggestion, mentionQuery, mentionSuggestions } from './suggestions.ts';

type Input = RefObject<HTMLTextAreaElement | null>;

export interface MentionAutocomplete {
  /**
   * The suggestion menu, to render in the positioned element around the field. Null while no mention is being typed.
   */
  menu: ReactNode;
  /** Call for each key before handling it: returns true when the menu has handled the key. */
  onKeyDown: (event: KeyboardEvent) => boolean;
  /** ARIA attributes for the text field, with which screen readers announce the highlighted suggestion. */
  fieldProps: { 'aria-autocomplete'?: 'list'; 'aria-controls'?: string; 'aria-activedescendant'?: string };
}

/** Suggests members when the person types "@" in a chat with several members. */
export function useMentionAutocomplete(
  chat: Chat,
  text: string,
  setText: (text: string) => void,
  inputRef: Input,
): MentionAutocomplete {
  const agents = useGroupAgents(chat);
  const people = usePeople();
  const myId = useMyUserId();
  const listId = useId();
  const [index, setIndex] = useState(0);
  const [dismissed, setDismissed] = useState<string>();
  const isGroup = chat.type === 'group';
  const before = text.slice(0, useCaret(isGroup ? inputRef : undefined) ?? text.length);

  const query = isGroup && before !== dismissed ? mentionQuery(before) : undefined;
  const isOpen = query !== undefined;
  useEffect(() => {
    // Only the owner's page hears of new people.
    if (isOpen) void loadPeople();
  }, [isOpen]);
  const suggestions = query === undefined ? [] : mentionSuggestions(chat, agents, myId, query, people);
  const selectable = suggestions.filter(({ isOutside }) => !isOutside).length;
  const current = Math.min(index, selectable - 1);
  const highlighted = suggestions[current];
  if (suggestions.length === 0) return { menu: null, onKeyDown: () => false, fieldProps: {} };

  function insert({ insert }: MentionSuggestion): void {
    const start = before.length - (query ?? '').length - 1;
    const caret = start + insert.length;
    const next = text.slice(0, start) + insert + text.slice(before.length);
    setText(next);
    setIndex(0);
    // The cursor moves in the next frame. Until then the text before it would open the menu again.
    setDismissed(next.slice(0, before.length));
    requestAnimationFrame(() => {
      inputRef.current?.focus();
      inputRef.current?.setSelectionRange(caret, caret);
    });
  }

  function onKeyDown(event: KeyboardEvent): boolean {
    if (event.nativeEvent.isComposing) return false;
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
    if (event.key === 'Escape') setDismissed(before);
    // Nobody in the list can be chosen, so the keys do what they do without it: Enter sends the message.
    else if (!highlighted) return false;
    else if (step) setIndex((current + step + selectable) % selectable);
    else if (!event.shiftKey && (event.key === 'Tab' || isEnter(event))) insert(highlighted);
    else return false;
    event.preventDefault();
    return true;
  }

  return {
    menu: <Menu id={listId} suggestions={suggestions} current={current} onPoint={setIndex} onPick={insert} />,
    onKeyDown,
    fieldProps: {
      'aria-autocomplete': 'list',
      'aria-controls': listId,
      ...(highlighted && { 'aria-activedescendant': optionId(listId, current) }),
    },
  };
}

interface MenuProps {
  id: string;
  suggestions: readonly MentionSuggestion[];
  current: number;
  onPoint: (index: number) => void;
  onPick: (suggestion: MentionSuggestion) => void;
}

function Menu({ id, suggestions, current, onPoint, onPick }: MenuProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.children[current]?.scrollIntoView({ block: 'nearest' });
  }, [current]);
  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      aria-label="Wen ansprechen?"
      className="ui-layer ui-menu absolute bottom-full left-0 mb-2 max-h-[min(20rem,40dvh)] w-64"
    >
      {suggestions.map((suggestion, index) => (
        // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the text field, which names the current one
        // biome-ignore lint/a11y/useKeyWithClickEvents: the text field takes the keys
        <div
          key={suggestion.key}
          id={optionId(id, index)}
          role="option"
          aria-selected={index === current}
          aria-disabled={suggestion.isOutside}
          data-highlighted={index === current ? '' : undefined}
          className={cx('ui-menu-item', suggestion.isOutside && 'cursor-default text-text-3')}
          onPointerMove={() => suggestion.isOutside || onPoint(index)}
          // Keeps the focus in the text field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => suggestion.isOutside || onPick(suggestion)}
        >
          <Face suggestion={suggestion} />
          {/* The hint has room first where it says that the person can't be mentioned. */}
          <span
            className={cx('truncate font-medium', suggestion.isOutside ? 'min-w-0' : 'max-w-36 flex-none')}
          >
            {suggestion.label}
          </span>
          <span
            className={cx(
              'ml-auto text-label text-text-3',
              suggestion.isOutside ? 'flex-none' : 'min-w-0 truncate',
            )}
          >
            {suggestion.hint}
          </span>
        </div>
      ))}
    </div>
  );
}

function Face({ suggestion: { agent, person, label } }: { suggestion: MentionSuggestion }) {
  if (agent) return <AgentAvatar agent={agent} size="sm" status={false} />;
  if (person) return <InitialsAvatar name={label} size="sm" className="rounded-full [--edge:1.25rem]" />;
  return (
    <Avatar size="sm">
      <UsersIcon aria-hidden />
    </Avatar>
  );
}

function optionId(listId: string, index: number): string {
  return `${listId}-${index}`;
}

/** The cursor's position, which also changes when the text doesn't. */
function useCaret(input: Input | undefined): number | undefined {
  return useSyncExternalStore(subscribe, () => input?.current?.selectionStart);
}

function subscribe(notify: () => void): () => void {
  document.addEventListener('selectionchange', notify);
  return () => document.removeEventListener('selectionchange', notify);
}
