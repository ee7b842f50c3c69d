import { useEffect } from 'react';
import { useSidebar } from '../ui/layout/sidebar.tsx';
import { toggleSettings } from './settings/settings-host.tsx';

/** Keyboard shortcuts that work everywhere, also in text fields. */
export function Shortcuts({ onSearch }: { onSearch: () => void }) {
  const sidebar = useSidebar();

  useEffect(() => {
    const actions: Partial<Record<string, () => void>> = {
      k: onSearch,
      b: sidebar?.toggle,
      ',': toggleSettings,
    };
    const press = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.altKey || event.repeat) return;
      const act = actions[event.key.toLowerCase()];
      if (!act) return;
      event.preventDefault();
      act();
    };
    // In the capture phase, before a field can handle the key.
    addEventListener('keydown', press, true);
    return () => removeEventListener('keydown', press, true);
  }, [onSearch, sidebar]);

  return null;
}
