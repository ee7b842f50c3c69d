/** Whether the sidebar was unfolded at the last visit. */
export function readSidebarCookie(): boolean {
  try {
    return !/(?:^|; )sidebar_state=false(?:;|$)/.test(document.cookie);
  } catch {
    return true;
  }
}
