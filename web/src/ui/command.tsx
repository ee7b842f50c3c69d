import { Command as Cmdk, defaultFilter } from 'cmdk';
import { Dialog as Radix } from 'radix-ui';
import type { KeyboardEvent, ReactNode } from 'react';
import { useFocusReturn } from './focus-return.ts';
import { SearchIcon } from './icons.ts';
import { Kbd } from './kbd.tsx';

export interface CommandDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Both are read out only. */
  title: string;
  description: string;
  placeholder: string;
  search: string;
  onSearchChange: (search: string) => void;
  /** What stands there when nothing matches. */
  empty: ReactNode;
  /** Whether the caller has filtered the entries already. */
  filtered?: boolean;
  /** `CommandGroup` with `CommandItem`. The menu moves every entry's element on each key: filter long lists first. */
  children: ReactNode;
}

/** A search over everything that can be opened or done. */
export function CommandDialog(props: CommandDialogProps) {
  const focusReturn = useFocusReturn();
  return (
    // Called modal here, not by Radix: that would touch every element behind it, and has to open at once.
    <Radix.Root modal={false} open={props.open} onOpenChange={props.onOpenChange}>
      <Radix.Portal>
        <div className="ui-scrim" data-state={props.open ? 'open' : 'closed'} />
        <Radix.Content
          {...focusReturn}
          aria-modal
          onKeyDown={stayInside}
          className="ui-layer ui-dialog ui-command"
          data-size="lg"
        >
          <Radix.Title className="sr-only">{props.title}</Radix.Title>
          <Radix.Description className="sr-only">{props.description}</Radix.Description>
          <Cmdk
            label={props.title}
            loop
            shouldFilter={!props.filtered}
            filter={matchKeywords}
            vimBindings={false}
          >
            <div className="ui-command-field">
              <SearchIcon aria-hidden />
              <Cmdk.Input
                value={props.search}
                onValueChange={props.onSearchChange}
                placeholder={props.placeholder}
              />
              <Kbd>esc</Kbd>
            </div>
            <Cmdk.List className="ui-command-list">
              <Cmdk.Empty className="ui-command-empty">{props.empty}</Cmdk.Empty>
              {props.children}
            </Cmdk.List>
          </Cmdk>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

export function CommandGroup({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <Cmdk.Group heading={heading} className="ui-command-group">
      {children}
    </Cmdk.Group>
  );
}

export interface CommandItemProps {
  /** The id of the record behind the entry, so that two entries of one name stay two. */
  id: string;
  /** The text that is searched. The id isn't, or its letters would match. */
  keywords: string;
  onSelect: () => void;
  icon?: ReactNode;
  /** Quieter words after the name. */
  detail?: ReactNode;
  /** A word or mark at the right end. */
  trailing?: ReactNode;
  shortcut?: string;
  children: ReactNode;
}

export function CommandItem(props: CommandItemProps) {
  return (
    <Cmdk.Item
      value={props.id}
      keywords={[props.keywords]}
      onSelect={props.onSelect}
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
  return <Cmdk.Separator className="ui-menu-separator" />;
}

/** How well an entry matches, from 0 to 1, by its keywords alone: for callers that filter before drawing. */
export function matchScore(keywords: string, search: string): number {
  const wanted = search.trim();
  return wanted ? defaultFilter(inPlainLetters(keywords), inPlainLetters(wanted)) : 1;
}

/** "Gespräch", "Gespraech" and "gesprach" are one word to whoever searches. */
function inPlainLetters(text: string): string {
  const plain = /^\p{ASCII}*$/u.test(text)
    ? text
    : text.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('ß', 'ss');
  return plain.replace(/([aou])e/gi, '$1');
}

/** The field is all that takes the focus; the arrows choose. */
function stayInside(event: KeyboardEvent): void {
  if (event.key === 'Tab') event.preventDefault();
}

function matchKeywords(_id: string, search: string, keywords: string[] = []): number {
  return matchScore(keywords.join(' '), search);
}
