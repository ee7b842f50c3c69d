/**
 * The screen with apps, skills and secrets.
 *
 * Keep in mind:
 * - No event tells of apps, skills and secrets, so the tabs keep the answers of their own calls.
 * - A form that shows its failures itself uses `useFormActions` (`web/src/widgets/forms/use-form-actions.ts`).
 * - The text of a skill in the editor is kept by `useSkillText`: loading the skill again replaces it only while the
 *   person has not changed it.
 * - Each answer to a change of an agent's tools holds the agent's whole state, so `AgentToolsPanel` sends the changes
 *   one after another.
 * - Give masked fields `autoComplete="new-password"`, because browsers ignore `off` there and would fill in a stored
 *   password.
 */

import { type ReactNode, Suspense } from 'react';
import { navigate } from '../client/router.ts';
import { lazyView } from '../shell/lazy-view.tsx';
import { Loading } from '../shell/loading.tsx';
import { ViewBoundary } from '../shell/view-boundary.tsx';
import { GraduationCapIcon, type Icon, KeyRoundIcon, PlugIcon } from '../ui/icons.ts';
import { SegmentedChoice } from '../widgets/forms/segmented-choice.tsx';
import { PageHeader } from '../widgets/page.tsx';

const AppsTab = lazyView(async () => (await import('./apps/apps-tab.tsx')).AppsTab);
const SkillsTab = lazyView(async () => (await import('./skills/skills-tab.tsx')).SkillsTab);
const VaultTab = lazyView(async () => (await import('./vault/vault-tab.tsx')).VaultTab);

type ToolsTab = 'apps' | 'skills' | 'vault';

const TOOLS_TABS: readonly { id: ToolsTab; label: string; Icon: Icon; show: () => ReactNode }[] = [
  { id: 'apps', label: 'Apps', Icon: PlugIcon, show: () => <AppsTab /> },
  { id: 'skills', label: 'Skills', Icon: GraduationCapIcon, show: () => <SkillsTab /> },
  { id: 'vault', label: 'Tresor', Icon: KeyRoundIcon, show: () => <VaultTab /> },
];

/** The section for apps, skills and secrets. `tab` comes from the address, so it can be any text. */
export function ToolsScreen({ tab }: { tab: string | undefined }) {
  const shown = TOOLS_TABS.find(({ id }) => id === tab)?.id ?? 'apps';
  return (
    <>
      <PageHeader
        title="Werkzeuge"
        subtitle="Apps, Skills und Zugangsdaten für deine Agenten"
        actions={
          <SegmentedChoice<ToolsTab>
            label="Bereich"
            value={shown}
            onChange={(id) => navigate({ section: 'tools', id })}
            options={TOOLS_TABS.map(({ id, label, Icon }) => ({
              value: id,
              title: label,
              label: (
                <span className="inline-flex items-center gap-1.5 align-middle">
                  <Icon aria-hidden />
                  <span className="max-sm:sr-only">{label}</span>
                </span>
              ),
            }))}
          />
        }
      />
      <div key={shown} className="flex min-h-0 flex-1 flex-col overflow-auto">
        <div className="mx-auto flex w-full max-w-5xl flex-1 flex-col px-4 py-6 max-xs:px-2 md:px-6">
          <ViewBoundary place={shown}>
            <Suspense fallback={<Loading />}>{TOOLS_TABS.find(({ id }) => id === shown)?.show()}</Suspense>
          </ViewBoundary>
        </div>
      </div>
    </>
  );
}
