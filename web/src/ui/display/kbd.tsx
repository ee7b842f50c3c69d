import { keyNames } from '../keys.ts';

/** A key or shortcut as a small hint. Written like ⌘K, it shows the names of this system's keys. */
export function Kbd({ children }: { children: string }) {
  return (
    <kbd className="ui-kbd" aria-hidden>
      {keyNames(children)}
    </kbd>
  );
}
