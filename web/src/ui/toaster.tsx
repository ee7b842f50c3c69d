/*
 * Mounts Sonner's toast area with the app's look: theme, place on the screen, icons per kind of
 * toast and German labels for screen readers. The messages themselves arrive through Sonner's
 * module state, so nothing is passed in.
 */
import { Toaster as Sonner } from 'sonner';
import { CircleAlertIcon, CircleCheckIcon, InfoIcon } from './icons.ts';
import { Spinner } from './spinner.tsx';
import { useTheme } from './theme.ts';

/** Stands once in the page and shows what `toast` says. */
export function Toaster() {
  // Sonner would otherwise stay with its own default, the light theme.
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
