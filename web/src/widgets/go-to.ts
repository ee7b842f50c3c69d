import { currentRoute, navigate, type Route, routeHash } from '../client/router.ts';

/** Leads to a place in the page. Whoever is there already wants to write: the cursor goes to the composer's field. */
export function goTo(route: Route): void {
  if (routeHash(currentRoute()) !== routeHash(route)) {
    navigate(route);
    return;
  }
  const field = document.querySelector<HTMLElement>('main textarea[enterkeyhint="send"]');
  field?.focus({ preventScroll: true });
}
