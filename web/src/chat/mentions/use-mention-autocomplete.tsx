import type { Chat } from '@norv/shared/records/chat';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useState,
  useSyncExternalStore,
} from 'react';
import { useMyUserId } from '../../client/selectors.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { isEnter } from '../../ui/keys.ts';
import { loadPeople, usePeople } from '../../widgets/records/people.tsx';
import { useGroupAgents } from '../../widgets/records/rounds.tsx';
import { type MentionSuggestion, mentionQuery, mentionSuggestions, optionId } from './suggestions.ts';

const MentionMenu = lazyView(async () => (await import('./mention-menu.tsx')).MentionMenu);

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
export function useMentionAutocomplete(chat: Chat, text: string, inputRef: Input): MentionAutocomplete {
  const agents = useGroupAgents(chat);
  const people = usePeople();
  const myId = useMyUserId();
  const listId = useId();
  const [index, setIndex] = useState(0);
  const [dismissed, setDismissed] = useState<string>();
  const isGroup = chat.type === 'group';
  const before = text.slice(0, useCaret(isGroup ? inputRef : undefined) ?? text.length);
  // The same letters open the menu again once they have been typed anew.
  if (dismissed !== undefined && before !== dismissed) setDismissed(undefined);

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
    const field = inputRef.current;
    if (!field) return;
    setIndex(0);
    field.focus();
    field.setSelectionRange(before.length - (query ?? '').length - 1, before.length);
    // Unlike a new value, typed text leaves the cursor behind it at once, and the person can undo it.
    document.execCommand('insertText', false, insert);
  }

  function onKeyDown(event: KeyboardEvent): boolean {
    if (event.nativeEvent.isComposing) return false;
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
    if (event.key === 'Escape') setDismissed(before);
    // Without anybody to choose, the keys do what they do without the list: Enter sends the message.
    else if (!highlighted) return false;
    else if (step) setIndex((current + step + selectable) % selectable);
    else if (!event.shiftKey && (event.key === 'Tab' || isEnter(event))) insert(highlighted);
    else return false;
    event.preventDefault();
    return true;
  }

  return {
    menu: (
      <OverlayBoundary>
        <MentionMenu
          id={listId}
          suggestions={suggestions}
          current={current}
          onPoint={setIndex}
          onPick={insert}
        />
      </OverlayBoundary>
    ),
    onKeyDown,
    fieldProps: {
      'aria-autocomplete': 'list',
      'aria-controls': listId,
      ...(highlighted && { 'aria-activedescendant': optionId(listId, current) }),
    },
  };
}

/** The cursor's position, which also changes when the text doesn't. */
function useCaret(input: Input | undefined): number | undefined {
  return useSyncExternalStore(subscribe, () => input?.current?.selectionStart);
}

function subscribe(notify: () => void): () => void {
  document.addEventListener('selectionchange', notify);
  return () => document.removeEventListener('selectionchange', notify);
}
