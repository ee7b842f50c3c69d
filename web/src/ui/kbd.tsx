/** A key or shortcut as a small hint, such as ⌘K. */
export function Kbd({ children }: { children: string }) {
  return (
    <kbd className="ui-kbd" aria-hidden>
      {children}
    </kbd>
  );
}
