/**
 * The contents of the settings pages, which are in `web/src/settings`.
 *
 * Keep in mind:
 * - No event tells of voices, speech, the memory's status or public links, so their pages keep the answers of their own
 *   calls.
 * - Read a status that changes by itself with `usePolled` (`web/src/client/loading/polling.ts`) and pass the answer of
 *   each change to `replace`, which drops the requests that began before it.
 * - The states of the harnesses are in the store: put an answer there with `showHarnessAnswer`
 *   (`web/src/widgets/harness/state.ts`), for the same reason.
 * - `useActions` runs one action of a page at a time.
 * - Enter keys and tokens with `KeyForm`.
 * - Nothing that arrives may change what a person is typing: put a field that saves itself on `useSavedText`, and join
 *   edits of a memory file with its newest text through `mergeMemory`, right before saving.
 * - A dialog that must outlive its daemon, such as a reset, calls `useLockedSettings`; shortcuts and the command palette
 *   then leave the settings as they are.
 */

import type { ReactNode } from 'react';
import { lazyView } from '../lazy-view.tsx';
import type { SettingsPage } from '../settings-page.ts';

const AboutYou = lazyView(
  async () => (await import('../../settings/profile/about-you-section.tsx')).AboutYouSection,
);
const People = lazyView(async () => (await import('../../settings/people/people-section.tsx')).PeopleSection);
const General = lazyView(
  async () => (await import('../../settings/general/general-section.tsx')).GeneralSection,
);
const Departments = lazyView(
  async () => (await import('../../settings/departments/departments-section.tsx')).DepartmentsSection,
);
const Connection = lazyView(
  async () => (await import('../../settings/connection/connection-section.tsx')).ConnectionSection,
);
const Devices = lazyView(
  async () => (await import('../../settings/devices/devices-section.tsx')).DevicesSection,
);
const ApprovalLog = lazyView(
  async () => (await import('../../settings/approval-log/approval-log-section.tsx')).ApprovalLogSection,
);
const Rules = lazyView(async () => (await import('../../settings/rules/rules-section.tsx')).RulesSection);
const Models = lazyView(async () => (await import('../../settings/models/models-section.tsx')).ModelsSection);
const VoiceMemos = lazyView(
  async () => (await import('../../settings/speech/voice-memo-section.tsx')).VoiceMemoSection,
);
const Voices = lazyView(
  async () => (await import('../../settings/voices/voices-settings.tsx')).VoicesSettings,
);
const QuickCall = lazyView(
  async () => (await import('../../settings/quick-call/quick-call-settings.tsx')).QuickCallSettings,
);
const Memory = lazyView(async () => (await import('../../settings/memory/memory-section.tsx')).MemorySection);
const Costs = lazyView(async () => (await import('../../settings/costs/costs-section.tsx')).CostsSection);
const PublicLinks = lazyView(
  async () => (await import('../../settings/public-links/public-links-section.tsx')).PublicLinksSection,
);
const Security = lazyView(
  async () => (await import('../../settings/security/security-section.tsx')).SecuritySection,
);

/**
 * The content of each settings page, loaded as a separate bundle. A page consists of `SettingsGroup`s, and uses
 * `openSettings` and `closeSettings` to lead to other places. To add one:
 *
 *   const Costs = lazyView(async () => (await import('../../settings/costs/costs-section.tsx')).CostsSection);
 *   …
 *   costs: () => <Costs />,
 */
export const SETTINGS_CONTENTS: Partial<Record<SettingsPage, () => ReactNode>> = {
  profile: () => <AboutYou />,
  people: () => <People />,
  general: () => <General />,
  departments: () => <Departments />,
  connection: () => <Connection />,
  devices: () => <Devices />,
  'approval-log': () => <ApprovalLog />,
  rules: () => <Rules />,
  models: () => <Models />,
  speech: () => <VoiceMemos />,
  voices: () => <Voices />,
  'quick-call': () => <QuickCall />,
  memory: () => <Memory />,
  costs: () => <Costs />,
  security: () => <Security />,
  'public-links': () => <PublicLinks />,
};
