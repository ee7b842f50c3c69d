import type { ReactNode } from 'react';
import { lazyView } from '../lazy-view.tsx';
import type { SettingsPage } from '../settings-page.ts';

const Models = lazyView(async () => (await import('../../settings/models/models-section.tsx')).ModelsSection);

/**
 * The content of each page, a chunk of its own. It builds itself from `SettingsGroup`, and goes elsewhere with
 * `openSettings` and `closeSettings`:
 *
 *   const Costs = lazyView(async () => (await import('../../settings/costs.tsx')).CostSettings);
 *   …
 *   costs: () => <Costs />,
 */
export const SETTINGS_CONTENTS: Partial<Record<SettingsPage, () => ReactNode>> = {
  models: () => <Models />,
};
