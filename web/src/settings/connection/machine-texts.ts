/** Texts that depend on the operating system of the desktop app. An unknown platform counts as a Mac. */

export function thisMachineName(platform: string | undefined): string {
  return platform === 'win32' ? 'diesem PC' : 'diesem Mac';
}

export function showInFolderLabel(platform: string | undefined): string {
  return platform === 'win32' ? 'Im Explorer zeigen' : 'Im Finder zeigen';
}
