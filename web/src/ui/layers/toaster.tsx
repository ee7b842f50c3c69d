import { Toaster as Sonner } from 'sonner';
import { Spinner } from '../display/spinner.tsx';
import { CircleAlertIcon, CircleCheckIcon, InfoIcon } from '../icons.ts';
import { useTheme } from '../theme/theme.ts';

const BELOW_HEADER = 'calc(4.75rem + env(safe-area-inset-top))';

/** Renders the messages of `toast`. The page contains it once. */
export function Toaster() {
  const { resolved } = useTheme();
  return (
    <Sonner
      theme={resolved}
      // Toasts appear below the header. At the bottom they would cover the send button or be hidden by a phone's
      // keyboard.
      position="top-right"
      containerAriaLabel="Meldungen"
      closeButton
      gap={8}
      offset={{ top: BELOW_HEADER, right: 16 }}
      mobileOffset={{ left: 12, right: 12, top: BELOW_HEADER }}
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
