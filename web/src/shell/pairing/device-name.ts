// The first that fits: Edge also calls itself Chrome, Chrome also Safari, and phones and tablets also name the Mac.
const BROWSERS: readonly [mark: string, name: string][] = [
  ['Edg/', 'Edge'],
  ['Chrome/', 'Chrome'],
  ['Firefox/', 'Firefox'],
  ['Safari/', 'Safari'],
];
const PLATFORMS = ['iPhone', 'iPad', 'Android', 'Mac', 'Windows'];

/** "Firefox auf Windows" */
export function guessDeviceName(userAgent = navigator.userAgent): string {
  const browser = BROWSERS.find(([mark]) => userAgent.includes(mark))?.[1] ?? 'Browser';
  const platform = PLATFORMS.find((name) => userAgent.includes(name)) ?? 'Gerät';
  return `${browser} auf ${platform}`;
}
