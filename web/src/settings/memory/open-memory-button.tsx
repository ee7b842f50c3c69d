import { navigate } from '../../client/router.ts';
import { closeSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { BrainIcon } from '../../ui/icons.ts';

/** Opens the memory screen, on which memories can be searched and corrected. */
export function OpenMemoryButton() {
  return (
    <Button
      onClick={() => {
        closeSettings();
        navigate({ section: 'memory' });
      }}
    >
      <BrainIcon aria-hidden />
      Gedächtnis öffnen
    </Button>
  );
}
