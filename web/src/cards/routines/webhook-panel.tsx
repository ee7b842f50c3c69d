import type { RoutineWebhook } from '@norv/shared/api/routines';
import { api } from '../../client/api/index.ts';
import { RequestError } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { IconButton } from '../../ui/controls/button.tsx';
import { RotateCwIcon, SendIcon, WebhookIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { WithTooltip } from '../../widgets/card-parts.tsx';
import { CopyButton } from '../../widgets/copy-button.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { LoadFailure } from '../../widgets/load-failure.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { useDecision } from '../use-decision.ts';
import { maskedUrl } from './routine-texts.ts';

export interface RoutineWebhookPanelProps {
  routineId: string;
  /** Omits the button that creates a new address. */
  compact?: boolean;
  /** Shows a button that sends a test call. */
  withProbe?: boolean;
}

/**
 * The webhook address that starts a routine. Anyone with the address can call it, so its end is hidden; copying gives
 * the full address. In a round only its creator may see the address, so the panel stays empty for the others.
 */
export function RoutineWebhookPanel({ routineId, compact, withProbe = true }: RoutineWebhookPanelProps) {
  const { data: webhook, ...load } = useLoaded<RoutineWebhook | 'gone' | 'secret'>(
    `webhook ${routineId}`,
    async () => {
      try {
        return await api.routineWebhook(routineId);
      } catch (error) {
        if (error instanceof RequestError && error.status === 404) return 'gone';
        if (error instanceof RequestError && error.status === 403) return 'secret';
        throw error;
      }
    },
  );
  const probe = useDecision(toastError);

  if (load.error && !webhook) return <LoadFailure {...load} />;
  if (webhook === 'secret') return null;
  if (webhook === 'gone') return <p className="text-text-3">Webhook nicht mehr aktiv.</p>;

  async function sendProbe(): Promise<void> {
    if (await probe.decide(() => api.testRoutine(routineId))) toast.success('Probe-Aufruf gesendet');
  }

  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-1.5">
      <div className="flex items-center gap-1 rounded-control border border-line-strong py-1 pr-1 pl-2.5">
        <WebhookIcon aria-hidden className="size-3.5 text-text-3" />
        <WithTooltip title={webhook?.url}>
          <code
            // biome-ignore lint/a11y/noNoninteractiveTabindex: with the focus on it, the keyboard reads the whole address too
            tabIndex={0}
            className="mx-1 min-w-0 flex-1 truncate rounded-small font-mono text-label"
          >
            {webhook ? maskedUrl(webhook.url) : '…'}
          </code>
        </WithTooltip>
        <CopyButton label="URL kopieren" text={webhook?.url} />
        {!compact && (
          <ConfirmButton
            title="Neue Webhook-URL erzeugen?"
            text="Die bisherige URL funktioniert danach nicht mehr — trag die neue überall ein, wo die alte stand."
            confirmLabel="Neu erzeugen"
            onConfirm={() => void api.renewRoutineWebhook(routineId).then(load.replace, toastError)}
          >
            <IconButton size="sm" label="Neu erzeugen">
              <RotateCwIcon aria-hidden />
            </IconButton>
          </ConfirmButton>
        )}
        {withProbe && (
          <IconButton size="sm" label="Probe senden" busy={probe.busy} onClick={() => void sendProbe()}>
            <SendIcon aria-hidden />
          </IconButton>
        )}
      </div>
      <p className="text-label text-pretty text-text-3">
        Per <code className="font-mono">POST</code> aufrufen (JSON, Formular oder Text, max. 256 KB). Wer die
        URL kennt, kann die Routine auslösen.
      </p>
      {webhook?.hint && <p className="text-label text-pretty text-waiting">{webhook.hint}</p>}
    </div>
  );
}
