declare global {
  interface Window {
    /** Requests that `index.html` has sent while the scripts were still loading, by address. */
    norvEarly?: Map<string, Promise<Response>>;
  }
}

/**
 * Sends a GET request, or returns the answer if `index.html` has already asked. Each early answer is used once, and a
 * failed one is requested again.
 */
export function fetchOnce(address: string, request: RequestInit): Promise<Response> {
  const early = typeof window === 'undefined' ? undefined : window.norvEarly?.get(address);
  if (!early) return fetch(address, request);
  window.norvEarly?.delete(address);
  return early.catch(() => fetch(address, request));
}
