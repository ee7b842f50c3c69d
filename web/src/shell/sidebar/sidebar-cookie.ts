/** Whether the sidebar starts unfolded, as it was left. */
export function readSidebarCookie(): boolean {
  try {
    return !/(?:^|; )sidebar_state=false(?:;|$)/.test(document.cookie);
  } catch {
    return true;
  }
}
