/** Joins class names and leaves out what is empty: `cx('row', open && 'open', className)`. */
export function cx(...names: (string | false | null | undefined)[]): string | undefined {
  return names.filter(Boolean).join(' ') || undefined;
}
