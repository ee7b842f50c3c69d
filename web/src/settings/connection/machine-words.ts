/** The words that depend on the operating system under the desktop app. A missing platform counts as a Mac. */

export function thisMachineName(platform: string | undefined): string {
  return platform === 'win32' ? 'diesem PC' : 'diesem Mac';
}

export function showInFolderLabel(platform: string | undefined): string {
  return platform === 'win32' ? 'Im Explorer zeigen' : 'Im Finder zeigen';
}
