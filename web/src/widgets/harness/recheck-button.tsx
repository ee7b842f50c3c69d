/*
 * Requests a new check with `loadHarness(true)` and shows the button as busy until the answer is
 * there. The result is not handed to the caller, and a failed request appears as a toast.
 */
import { useState } from 'react';
import { NO_ANSWER } from '../../client/http.ts';
import { loadHarness } from '../../client/loading/loaders.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { RotateCwIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';

/** Makes the daemon check all harnesses and their logins again. */
export function RecheckButton({ iconOnly }: { iconOnly?: boolean }) {
  const [isChecking, setIsChecking] = useState(false);

  async function check(): Promise<void> {
    setIsChecking(true);
    if (!(await loadHarness(true))) toast.error(NO_ANSWER);
    setIsChecking(false);
  }

  // Shared by both variants, so the icon and the text button behave alike.
  const props = { size: 'sm', busy: isChecking, onClick: () => void check() } as const;
  if (iconOnly) {
    return (
      <IconButton {...props} label="Neu prüfen" tooltip="Anmeldung neu prüfen">
        <RotateCwIcon aria-hidden />
      </IconButton>
    );
  }
  return (
    <Button {...props}>
      <RotateCwIcon aria-hidden />
      Neu prüfen
    </Button>
  );
}
