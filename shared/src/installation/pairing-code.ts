/**
 * Returns the normalised form of a typed code, for comparisons. It ignores case, hyphens and blanks, and accepts O for
 * 0 and I or L for 1.
 */
export function normalizeCode(code: string | null | undefined): string {
  return (code ?? '')
    .toUpperCase()
    .replace(/[^0-9A-Z]/g, '')
    .replaceAll('O', '0')
    .replace(/[IL]/g, '1');
}
