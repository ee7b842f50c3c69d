import { useIsOwner } from '../../client/selectors.ts';
import { SettingsGroup } from '../../widgets/records/settings.tsx';
import { MemoryAdminPanel } from './memory-admin-panel.tsx';
import { OpenMemoryButton } from './open-memory-button.tsx';

/** The settings page about the long-term memory. Only the owner administers it. */
export function MemorySection() {
  if (useIsOwner()) return <MemoryAdminPanel />;
  return (
    <SettingsGroup
      title="Verwaltung"
      description="Suche, Nachlese und Messung gelten für das ganze Team und verwaltet der Besitzer. Suchen, korrigieren und selbst etwas festhalten kannst du auf der Gedächtnis-Seite."
    >
      <OpenMemoryButton />
    </SettingsGroup>
  );
}
