import type { MemoryModel, MemoryStatus } from '@norv/shared/records/memory';
import type { ReactNode } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { RotateCwIcon } from '../../ui/icons.ts';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { MEMORY_INDEX_STATES } from '../../widgets/records/memory.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import type { MemoryPanelProps } from './memory-admin-panel.tsx';

const MISSING = '–';
const timeFormat = new Intl.DateTimeFormat('de-DE', { dateStyle: 'short', timeStyle: 'medium' });

/** The progress and the speed of the memory's search index. */
export function MemoryIndexGroup({ status, actions, change }: MemoryPanelProps) {
  const active = status?.models.find((model) => model.status === 'active');
  const building = status?.models.find((model) => model.status === 'building');
  return (
    <SettingsGroup
      title="Index"
      action={
        <ConfirmButton
          title="Archiv neu aufbauen?"
          text="Alle Stücke aus Chats, Aufträgen und Artefakten werden neu gebildet. Vektoren kommen großteils aus dem Cache; Fakten bleiben unverändert."
          confirmLabel="Neu aufbauen"
          onConfirm={() => void change('rebuild', () => api.rebuildMemory(), 'Wird neu aufgebaut')}
        >
          <Button size="sm" variant="ghost" {...actions.button('rebuild')}>
            <RotateCwIcon aria-hidden />
            Neu aufbauen
          </Button>
        </ConfirmButton>
      }
    >
      <SettingsList>
        <SettingsRow label="Modell">
          {active ? (
            <Code>{active.id}</Code>
          ) : status ? (
            <ToneBadge tone="waiting">nur Stichwortsuche</ToneBadge>
          ) : (
            MISSING
          )}
        </SettingsRow>
        {status?.models
          .filter((model) => model !== active)
          .map((model) => (
            <SettingsRow key={model.id} label={<Code>{model.id}</Code>}>
              <ModelState model={model} />
            </SettingsRow>
          ))}
        {status?.loading && <LoadingRow loading={status.loading} />}
        <SettingsRow label="Einbetter">{embedderState(status)}</SettingsRow>
        <SettingsRow label="Stücke · Vektoren">
          {status
            ? `${count(status.chunks)} · ${count(status.vectors)}${active ? ` (${percent(active.coverage)})` : ''}`
            : MISSING}
        </SettingsRow>
        <SettingsRow label="Fakten">
          {status
            ? `${count(status.facts)}${status.factsToday > 0 ? ` · heute ${count(status.factsToday)} neu` : ''}`
            : MISSING}
        </SettingsRow>
        <SettingsRow label="Zuletzt">
          {status?.lastIndexed ? timeFormat.format(new Date(status.lastIndexed)) : MISSING}
        </SettingsRow>
        <SettingsRow label="Warteschlange">{status ? queueText(status) : MISSING}</SettingsRow>
        {status && status.queue.dead > 0 && (
          <SettingsRow label="Fehlgeschlagen">
            {count(status.queue.dead)}
            <Button
              size="sm"
              variant="ghost"
              className="ml-2"
              {...actions.button('retry')}
              onClick={() => void change('retry', () => api.retryDeadMemory(), 'Wird erneut versucht')}
            >
              Erneut
            </Button>
          </SettingsRow>
        )}
        <SettingsRow label="Dauer einer Suche">{durations(status?.search)}</SettingsRow>
        <SettingsRow label="Dauer, eine Frage einzuordnen">
          {durations(status?.query)}
          {status && status.query.timeouts > 0 && (
            <span className="text-text-3">
              {' '}
              · {count(status.query.timeouts)}× &gt; {count(status.query.timeoutMs)} ms
            </span>
          )}
        </SettingsRow>
        <SettingsRow label="Arbeitsspeicher">
          {status ? `${status.ramMb.toLocaleString('de-DE')} MB` : MISSING}
        </SettingsRow>
      </SettingsList>
      {status?.queue.lastError && (
        <p className="mt-2 text-label text-pretty text-text-3 wrap-anywhere">
          Letzter Fehler: {status.queue.lastError}
        </p>
      )}
      {building && (
        <p className="mt-2 text-label text-pretty text-text-3 wrap-anywhere">
          Sobald {building.id} alle Stücke hat, schaltet Norvd atomar um.
        </p>
      )}
    </SettingsGroup>
  );
}

function Code({ children }: { children: ReactNode }) {
  return <span className="font-mono text-label">{children}</span>;
}

function ModelState({ model: { status, coverage, hint } }: { model: MemoryModel }) {
  if (hint) {
    return (
      <span title={hint} className="text-waiting">
        wartet · {hint}
      </span>
    );
  }
  return `${MEMORY_INDEX_STATES[status]}${status === 'building' ? ` · ${percent(coverage)}` : ''}`;
}

function LoadingRow({ loading }: { loading: NonNullable<MemoryStatus['loading']> }) {
  return (
    <SettingsRow label={<Code>{loading.model}</Code>}>
      {loading.error ? (
        <span title={loading.error} className="text-blocked">
          {loading.error}
        </span>
      ) : (
        `wird in Ollama geladen · ${Math.round(loading.percent ?? 0)} %`
      )}
    </SettingsRow>
  );
}

function embedderState(status: MemoryStatus | undefined): ReactNode {
  if (!status) return MISSING;
  if (status.embedder.ok) return <ToneBadge tone="done">erreichbar</ToneBadge>;
  const hint = status.embedder.hint ?? 'nicht erreichbar';
  return (
    <ToneBadge tone="waiting" title={hint}>
      {hint}
    </ToneBadge>
  );
}

function queueText({ queue, embeddingsPerSec }: MemoryStatus): string {
  const parts = [`${count(queue.open)} offen`];
  if (queue.remainingMin !== null) parts.push(`~${count(queue.remainingMin)} min`);
  if (embeddingsPerSec > 0) parts.push(`${count(embeddingsPerSec)}/s`);
  return parts.join(' · ');
}

function durations(times: { p50: number | null; p95: number | null } | undefined): string {
  if (times?.p50 == null) return MISSING;
  return `meist ${duration(times.p50)}, selten über ${duration(times.p95)}`;
}

function duration(ms: number | null | undefined): string {
  return ms === null || ms === undefined ? MISSING : `${count(ms)} ms`;
}

function count(value: number): string {
  return value.toLocaleString('de-DE');
}

function percent(share: number): string {
  return `${Math.round(share * 100)} %`;
}
