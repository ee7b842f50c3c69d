import { Command as Cmdk, defaultFilter, useCommandState } from 'cmdk';
import type { ReactNode } from 'react';
import { Kbd } from '../display/kbd.tsx';
import { CommandField } from './command-field.tsx';

export interface CommandMenuProps {
  /** The accessible name of the field. */
  label: string;
  placeholder: string;
  search: string;
  onSearchChange: (search: string) => void;
  /** The text that is shown when no entry matches. */
  empty: string;
  /** Whether the caller has filtered the entries already. */
  filtered?: boolean;
  /**
   * `CommandGroup`s with `CommandItem`s. The menu library re-sorts the DOM element of every entry on each key press, so
   * filter long lists before rendering them.
   */
  children: ReactNode;
}

/** The search field and the entries of a `CommandDialog`. */
export function CommandMenu(props: CommandMenuProps) {
  return (
    <Cmdk label={props.label} loop shouldFilter={!props.filtered} filter={matchKeywords} vimBindings={false}>
      <CommandField>
        <Cmdk.Input
          value={props.search}
          onValueChange={props.onSearchChange}
          placeholder={props.placeholder}
        />
      </CommandField>
      <Cmdk.List label="Treffer" className="ui-command-list">
        {props.children}
      </Cmdk.List>
      <EmptyNote text={props.empty} />
    </Cmdk>
  );
}

/** Rendered outside the listbox, which may contain only options. The style sheet hides a listbox without options. */
function EmptyNote({ text }: { text: string }) {
  const isEmpty = useCommandState(({ filtered }) => filtered.count === 0);
  return <div role="status">{isEmpty && <p className="ui-command-empty">{text}</p>}</div>;
}

export function CommandGroup({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <Cmdk.Group heading={heading} className="ui-command-group">
      {children}
    </Cmdk.Group>
  );
}

export interface CommandItemProps {
  /** The id of the record behind the entry. It keeps two entries with the same name apart. */
  id: string;
  /** The text that is searched. The id is not part of it, because its letters would cause false matches. */
  keywords: string;
  onSelect: () => void;
  icon?: ReactNode;
  /** Additional text after the name, in a lighter colour. */
  detail?: ReactNode;
  /** A word or mark at the right end. */
  trailing?: ReactNode;
  shortcut?: string;
  disabled?: boolean;
  children: ReactNode;
}

export function CommandItem(props: CommandItemProps) {
  return (
    <Cmdk.Item
      value={props.id}
      keywords={[props.keywords]}
      onSelect={props.onSelect}
      disabled={props.disabled}
      className="ui-menu-item ui-command-item"
    >
      {props.icon && <span className="ui-command-icon">{props.icon}</span>}
      <span className="ui-menu-label">
        {props.children}
        {props.detail && <span className="ui-command-detail"> {props.detail}</span>}
      </span>
      {props.trailing && <span className="ui-menu-trailing">{props.trailing}</span>}
      {props.shortcut && <Kbd>{props.shortcut}</Kbd>}
    </Cmdk.Item>
  );
}

export function CommandSeparator() {
  // Hidden from screen readers, because a listbox may not contain a separator.
  return <div aria-hidden className="ui-menu-separator" />;
}

/** Scores from 0 to 1 how well keywords match a search, for callers that filter entries before rendering them. */
export function matchScore(keywords: string, search: string): number {
  const wanted = search.trim();
  return wanted ? defaultFilter(inPlainLetters(keywords), inPlainLetters(wanted)) : 1;
}

/** Removes accents and umlauts, so that a search finds "Gespräch" as "Gespraech" and "gesprach" too. */
function inPlainLetters(text: string): string {
  const plain = /^\p{ASCII}*$/u.test(text)
    ? text
    : text.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('ß', 'ss');
  return plain.replace(/([aou])e/gi, '$1');
}

function matchKeywords(_id: string, search: string, keywords: string[] = []): number {
  return matchScore(keywords.join(' '), search);
}
