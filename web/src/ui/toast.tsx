import { Toaster as Sonner } from 'sonner';
import { CircleAlertIcon, CircleCheckIcon, InfoIcon } from './icons.ts';
import { Spinner } from './spinner.tsx';
import { useTheme } from './theme.ts';

/**
 * Short messages at the lower right: `toast('…')`, `toast.success`, `toast.error`, each with a `description` and up to
 * two actions. For something that takes long: `const id = toast.loading('Lade …')`, and later
 * `toast.success('Fertig', { id })`, which turns the same toast into its outcome.
 */
export { toast } from 'sonner';

/** Stands once in the page. */
export function Toaster() {
  const { resolved } = useTheme();
  return (
    <Sonner
      theme={resolved}
      position="bottom-right"
      containerAriaLabel="Meldungen"
      closeButton
      gap={8}
      offset={16}
      mobileOffset={{ left: 12, right: 12, bottom: 'calc(4.5rem + env(safe-area-inset-bottom))' }}
      icons={{
        success: <CircleCheckIcon className="text-done-dot" />,
        error: <CircleAlertIcon className="text-blocked-dot" />,
        warning: <CircleAlertIcon className="text-waiting-dot" />,
        info: <InfoIcon className="text-text-3" />,
        loading: <Spinner className="text-text-3" />,
      }}
      toastOptions={{ className: 'ui-toast', closeButtonAriaLabel: 'Schließen' }}
    />
  );
}
