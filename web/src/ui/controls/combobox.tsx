import { Command as Cmdk } from 'cmdk';
import { Popover as Radix } from 'radix-ui';
import { type ReactNode, useMemo, useState } from 'react';
import { cx } from '../cx.ts';
import { CheckIcon, ChevronsUpDownIcon, PlusIcon, SearchIcon } from '../icons.ts';
import { CommandSeparator, matchScore } from '../layers/command.tsx';
import { useFieldProps } from './field.tsx';

export interface ComboboxOption {
  value: string;
  /** The text that is searched. */
  keywords: string;
  label: ReactNode;
  /** A second line in a lighter colour. */
  text?: ReactNode;
  icon?: ReactNode;
  /** The entry's depth in a tree; 0 or nothing is the top level. */
  level?: number;
}

/** An entry at the end of the list that makes something new from the typed text. */
interface ComboboxCreation {
  /**
   * The entry's label for a searched text, or null if nothing can be created from it. The text is trimmed and not
   * empty.
   */
  label: (text: string) => string | null;
  /** Creates the option. The list stays open until the promise resolves, and closes if it resolves to true. */
  create: (text: string) => Promise<boolean>;
}

export interface ComboboxProps {
  value: string;
  onChange: (value: string) => void;
  options: readonly ComboboxOption[];
  /** The content of the closed control. */
  display: ReactNode;
  /** Nothing is chosen yet, so `display` is shown as a placeholder. */
  isEmpty?: boolean;
  /** The placeholder of the search field, such as "Agent suchen…". */
  search: string;
  /** The text that is shown when no option matches. */
  noMatch: string;
  creation?: ComboboxCreation | undefined;
  /** The accessible name, needed when neither a `Field` nor a label element gives one. */
  label?: string | undefined;
  id?: string | undefined;
  disabled?: boolean | undefined;
  className?: string | undefined;
}

/** A control for choosing one of many options, with a list that can be searched. */
export function Combobox(props: ComboboxProps) {
  const { onChange, display, isEmpty, label, id, disabled, className } = props;
  const [open, setOpen] = useState(false);
  const field = useFieldProps(id === undefined ? {} : { id });
  return (
    // Modal, so that its list also scrolls over a dialog.
    <Radix.Root modal open={open} onOpenChange={setOpen}>
      <Radix.Trigger asChild>
        <button
          type="button"
          role="combobox"
          aria-expanded={open}
          aria-label={label}
          {...field}
          disabled={disabled}
          data-placeholder={isEmpty || undefined}
          className={cx('ui-input ui-select', className)}
        >
          <span className="ui-combobox-value">{display}</span>
          <ChevronsUpDownIcon aria-hidden className="ui-select-chevron" />
        </button>
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          aria-label={props.search}
          align="start"
          sideOffset={4}
          collisionPadding={8}
          data-region="floating"
          className="ui-layer ui-popover ui-combobox"
          data-flush=""
        >
          <Choices
            {...props}
            onChange={(next) => {
              setOpen(false);
              onChange(next);
            }}
            close={() => setOpen(false)}
          />
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

/** The open list. It is mounted anew for each opening, so each search starts empty. */
function Choices(props: ComboboxProps & { close: () => void }) {
  const { value, onChange, options, search, noMatch, creation, close } = props;
  const [text, setText] = useState('');
  const [isCreating, setIsCreating] = useState(false);
  const wanted = text.trim();
  const newLabel = wanted && creation?.label(wanted);
  const found = useMemo(() => findOptions(options, text), [options, text]);
  return (
    <Cmdk label={search} loop shouldFilter={false} vimBindings={false} defaultValue={itemKey(value)}>
      <div className="ui-command-field">
        <SearchIcon aria-hidden />
        <Cmdk.Input value={text} onValueChange={setText} placeholder={search} />
      </div>
      <Cmdk.List className="ui-command-list">
        <Cmdk.Empty className="ui-command-empty">{noMatch}</Cmdk.Empty>
        {found.map((option) => (
          <Cmdk.Item
            key={option.value}
            value={itemKey(option.value)}
            onSelect={() => onChange(option.value)}
            className="ui-menu-item ui-command-item"
            style={option.level ? { '--level': option.level } : undefined}
          >
            {option.icon}
            <span className="ui-menu-label">
              {option.label}
              {option.text && <span className="ui-menu-text ui-combobox-text">{option.text}</span>}
            </span>
            <span className="ui-menu-check">
              {option.value === value && <CheckIcon aria-label="gewählt" />}
            </span>
          </Cmdk.Item>
        ))}
        {creation && newLabel && (
          <>
            {found.length > 0 && <CommandSeparator />}
            <Cmdk.Item
              value="+"
              disabled={isCreating}
              onSelect={async () => {
                setIsCreating(true);
                const isDone = await creation.create(wanted);
                setIsCreating(false);
                if (isDone) close();
              }}
              className="ui-menu-item ui-command-item"
            >
              <PlusIcon aria-hidden />
              <span className="ui-menu-label">{newLabel}</span>
            </Cmdk.Item>
          </>
        )}
      </Cmdk.List>
    </Cmdk>
  );
}

/** Options that score below this share of the best match only contain the letters by chance. */
const NOISE = 0.01;

/** Returns the matching options, best match first, or all options in their given order for an empty search. */
function findOptions(options: readonly ComboboxOption[], search: string): readonly ComboboxOption[] {
  if (!search.trim()) return options;
  return options
    .map((option) => ({ option, score: matchScore(option.keywords, search) }))
    .sort((a, b) => b.score - a.score)
    .filter(({ score }, _, [best]) => score > (best?.score ?? 0) * NOISE)
    .map(({ option }) => option);
}

/** Prefixes the value, because the menu library treats an empty value as no value. */
function itemKey(value: string): string {
  return `=${value}`;
}
