import type { ExternalToast } from 'sonner';

let count = 0;

/** What draws the toasts is loaded after the first screen, which can do without. */
function sayAs(kind: 'message' | 'success' | 'error' | 'loading') {
  return (title: string, options?: ExternalToast): string | number => {
    count += 1;
    const id = options?.id ?? `toast-${count}`;
    // Without a connection its code may be missing. A message that comes much later would only confuse.
    import('sonner').then(
      ({ toast }) => toast[kind](title, { ...options, id }),
      () => {},
    );
    return id;
  };
}

/**
 * Short messages at the lower right: `toast('…')`, `toast.success`, `toast.error`, each with a `description` and up to
 * two actions. For something that takes long: `const id = toast.loading('Lade …')`, and later
 * `toast.success('Fertig', { id })`, which turns the same toast into its outcome.
 */
export const toast = Object.assign(sayAs('message'), {
  success: sayAs('success'),
  error: sayAs('error'),
  loading: sayAs('loading'),
});
