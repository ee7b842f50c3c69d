import { useEffect, useRef } from 'react';
import { AgentAvatar } from '../../figures/agent-avatar.tsx';
import { cx } from '../../ui/cx.ts';
import { Avatar } from '../../ui/display/avatar.tsx';
import { UsersIcon } from '../../ui/icons.ts';
import { InitialsAvatar } from '../../widgets/records/people.tsx';
import { type MentionSuggestion, optionId } from './suggestions.ts';

export interface MentionMenuProps {
  id: string;
  suggestions: readonly MentionSuggestion[];
  current: number;
  onPoint: (index: number) => void;
  onPick: (suggestion: MentionSuggestion) => void;
}

/** The list of suggestions. The text field keeps the focus and handles the keys. */
export function MentionMenu({ id, suggestions, current, onPoint, onPick }: MentionMenuProps) {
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
