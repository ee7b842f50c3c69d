/** Joins class names and skips empty values: `cx('row', open && 'open', className)`. */
export function cx(...names: (string | false | null | undefined)[]): string | undefined {
  return names.filter(Boolean).join(' ') || undefined;
}
