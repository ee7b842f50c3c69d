/**
 * A code as it is compared, however somebody typed it: in small letters, with other hyphens or blanks, with O for 0
 * and with I or L for 1.
 */
export function normalizeCode(code: string | null | undefined): string {
  return (code ?? '')
    .toUpperCase()
    .replace(/[^0-9A-Z]/g, '')
    .replaceAll('O', '0')
    .replace(/[IL]/g, '1');
}
