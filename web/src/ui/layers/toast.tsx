import type { ExternalToast } from 'sonner';

let count = 0;

/** The toast library is loaded when it is first needed, because the first screen can do without it. */
function sayAs(kind: 'message' | 'success' | 'error' | 'loading') {
  return (title: string, options?: ExternalToast): string | number => {
    count += 1;
    const id = options?.id ?? `toast-${count}`;
    // Without a connection the library may fail to load. The message is then dropped, because showing it much later
    // would be confusing.
    import('sonner').then(
      ({ toast }) => toast[kind](title, { ...options, id }),
      () => {},
    );
    return id;
  };
}

/**
 * Shows short messages: `toast('…')`, `toast.success` and `toast.error`, each with a `description` and up to two
 * actions. For long work, call `const id = toast.loading('Lade …')` and later `toast.success('Fertig', { id })`, which
 * turns the same toast into the outcome.
 */
export const toast = Object.assign(sayAs('message'), {
  success: sayAs('success'),
  error: sayAs('error'),
  loading: sayAs('loading'),
  /** Removes a message that no longer applies. */
  dismiss: (id: string | number) =>
    void import('sonner').then(
      ({ toast }) => toast.dismiss(id),
      () => {},
    ),
});
