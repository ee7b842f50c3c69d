// Checked in order, because user agents contain the names of others: Edge also names Chrome, Chrome names Safari, and
// phones and tablets name the Mac.
const BROWSERS: readonly [mark: string, name: string][] = [
  ['Edg/', 'Edge'],
  ['Chrome/', 'Chrome'],
  ['Firefox/', 'Firefox'],
  ['Safari/', 'Safari'],
];
const PLATFORMS = ['iPhone', 'iPad', 'Android', 'Mac', 'Windows'];

/** Suggests a device name such as "Firefox auf Windows". */
export function guessDeviceName(userAgent = navigator.userAgent): string {
  const browser = BROWSERS.find(([mark]) => userAgent.includes(mark))?.[1] ?? 'Browser';
  const platform = PLATFORMS.find((name) => userAgent.includes(name)) ?? 'Gerät';
  return `${browser} auf ${platform}`;
}
