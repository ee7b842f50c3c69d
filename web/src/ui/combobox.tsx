import { Command as Cmdk } from 'cmdk';
import { Popover as Radix } from 'radix-ui';
import { type ReactNode, useMemo, useState } from 'react';
import { CommandSeparator, matchScore } from './command.tsx';
import { cx } from './cx.ts';
import { useFieldProps } from './field.tsx';
import { CheckIcon, ChevronsUpDownIcon, PlusIcon, SearchIcon } from './icons.ts';

export interface ComboboxOption {
  value: string;
  /** The text that is searched. */
  keywords: string;
  label: ReactNode;
  /** A second, quieter line. */
  text?: ReactNode;
  icon?: ReactNode;
  /** How deep it stands below the entries around it. */
  level?: number;
}

/** An entry at the end of the list that makes something new from the typed text. */
export interface ComboboxCreation {
  /** What the entry says for a text, or null where it isn't offered. The text is trimmed and not empty. */
  label: (text: string) => string | null;
  /** Makes it. The list stays open with its text until this resolves, and closes when it resolves to true. */
  create: (text: string) => Promise<boolean>;
}

export interface ComboboxProps {
  value: string;
  onChange: (value: string) => void;
  options: readonly ComboboxOption[];
  /** What the closed control shows. */
  display: ReactNode;
  /** Nothing is chosen: what is shown is a hint. */
  isEmpty?: boolean;
  /** What is searched: "Agent suchen…" */
  search: string;
  /** What stands there when nothing matches. */
  noMatch: string;
  creation?: ComboboxCreation | undefined;
  /** The accessible name, where neither a `Field` nor a label gives one. */
  label?: string | undefined;
  id?: string | undefined;
  disabled?: boolean | undefined;
  className?: string | undefined;
}

/** One of many: opens a list that is searched by typing. */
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

/** Stands only while it is open, so each search begins anew. */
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

/** Beside a good match, one so much worse is only made of letters that happen to be there. */
const NOISE = 0.01;

/** The best matches first; without a search all, in their own order. */
function findOptions(options: readonly ComboboxOption[], search: string): readonly ComboboxOption[] {
  if (!search.trim()) return options;
  return options
    .map((option) => ({ option, score: matchScore(option.keywords, search) }))
    .sort((a, b) => b.score - a.score)
    .filter(({ score }, _, [best]) => score > (best?.score ?? 0) * NOISE)
    .map(({ option }) => option);
}

/** The menu takes an empty value for none at all. */
function itemKey(value: string): string {
  return `=${value}`;
}
