import { currentRoute, navigate, type Route, routeHash } from '../client/router.ts';

/** Opens a route. If it is already open, the composer gets the focus, because the person probably wants to write. */
export function goTo(route: Route): void {
  if (routeHash(currentRoute()) !== routeHash(route)) {
    navigate(route);
    return;
  }
  const field = document.querySelector<HTMLElement>('main textarea[enterkeyhint="send"]');
  field?.focus({ preventScroll: true });
}
