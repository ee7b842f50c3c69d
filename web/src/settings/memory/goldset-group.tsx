/*
 * Lets the owner create a set of test questions, measure the memory search with it and adopt
 * better weights. The shared status says whether a set exists and what the last score was, while a
 * full measurement lives in local state and takes precedence once it is there. Requests run
 * through the shared actions under fixed names, which tie them to the busy state of their buttons.
 * Adopting a variant changes the configuration first and then measures again.
 */
import type { MemoryMeasurement, MemoryScore, MemoryWeights } from '@norv/shared/records/memory';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { Button } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { ToneBadge } from '../../widgets/records/status.tsx';
import type { MemoryPanelProps } from './memory-admin-panel.tsx';

/**
 * For display only; no request below sends this path.
 */
const GOLDSET_PATH = 'memory/goldset.json';

/** Measures how well the memory search answers real questions, and proposes better weights. */
export function GoldsetGroup({ status, actions, change }: MemoryPanelProps) {
  // Lost when the group unmounts. The page then falls back to the single hybrid score in
  // status.goldset, if there is one.
  const [measurement, setMeasurement] = useState<MemoryMeasurement | null>(null);
  // Tests the type rather than the truth of the count, so a set with 0 questions still counts as
  // existing. While the status is missing this is false, and the "Erzeugen" button shown then is
  // disabled.
  const hasGoldset = typeof status?.goldsetCount === 'number';
  // The state is set after the request succeeds, so a failed repeat leaves the previous result on
  // screen.
  const measure = async () => setMeasurement(await api.measureMemory());

  // The number of questions is updated with the next status.
  const generate = (overwrite: boolean, success: string) =>
    void actions.run('generate', async () => {
      // The first creation passes false. True comes from the confirm dialog alone, since
      // overwriting also drops questions the person wrote.
      await api.generateMemoryGoldset(overwrite);
      toast.success(success);
    });

  // The shown measurement still carries the active flag and recommendation from before the change,
  // so it is measured again once the weights are accepted. If change resolves to false, the old
  // table stays and no second request is sent. The variant name is the action name, which puts the
  // busy state on the button that was clicked.
  async function applyVariant(name: string, weights: MemoryWeights): Promise<void> {
    if (await change(name, () => api.configureMemory({ weights }), `„${name}“ übernommen`)) {
      await actions.run('measure', measure);
    }
  }

  // Shared by both descriptions, with and without a set.
  const path = <code className="font-mono text-label wrap-anywhere">{GOLDSET_PATH}</code>;
  return (
    <SettingsGroup
      title="Messung (Goldset)"
      description={
        hasGoldset ? (
          <>
            {status.goldsetCount} Fragen in {path} — misst Recall@5 und MRR für Vektor, Stichwort und Hybrid.
            Eigene Fragen einfach dazuschreiben.
          </>
        ) : (
          <>
            Noch kein Goldset. Norvd kann eins aus deinen Aufträgen und Fakten erzeugen (Haiku formuliert je
            eine Frage mit anderen Worten) — echte Fragen von dir sind noch besser: {path}.
          </>
        )
      }
    >
      <div className="mb-3 flex flex-wrap gap-2">
        {hasGoldset ? (
          <>
            <Button
              size="sm"
              {...actions.button('measure')}
              onClick={() => void actions.run('measure', measure)}
            >
              Messen
            </Button>
            <ConfirmButton
              title="Goldset neu erzeugen?"
              text="goldset.json wird überschrieben — auch Fragen, die du selbst eingetragen hast."
              confirmLabel="Neu erzeugen"
              destructive
              onConfirm={() => generate(true, 'Goldset neu erzeugt')}
            >
              <Button size="sm" variant="ghost" {...actions.button('generate')}>
                Neu erzeugen
              </Button>
            </ConfirmButton>
          </>
        ) : (
          <Button
            size="sm"
            {...actions.button('generate')}
            {...(!status && { disabled: true })}
            onClick={() => generate(false, 'Goldset erzeugt')}
          >
            Erzeugen
          </Button>
        )}
      </div>
      {measurement ? (
        <Measurement measurement={measurement} actions={actions} onUse={applyVariant} />
      ) : actions.button('measure').busy ? (
        <p role="status" className="text-text-3">
          Misst Vektor, Stichwort und fünf Gewichtungen — dauert ein paar Sekunden.
        </p>
      ) : (
        status?.goldset && (
          <SettingsList>
            <SettingsRow label="Hybrid (letzte Messung)">{scoreText(status.goldset)}</SettingsRow>
          </SettingsList>
        )
      )}
    </SettingsGroup>
  );
}

/**
 * Takes just the actions from the panel props, because the status and the change function are
 * already covered by onUse in the parent.
 */
interface MeasurementProps extends Pick<MemoryPanelProps, 'actions'> {
  measurement: MemoryMeasurement;
  onUse: (name: string, weights: MemoryWeights) => Promise<void>;
}

/**
 * Compares the two single searches with the hybrid variants. The active variant gets a badge in
 * place of its button, so it cannot be adopted again. The recommendation is matched by name to
 * colour its score; if it is empty, the text says the active weights are the best.
 */
function Measurement({ measurement, actions, onUse }: MeasurementProps) {
  // Here n is the total that the failure count is set against, as in "3 von 40".
  const { results, variants, recommendation, hybridWorseThanVector, failures, n } = measurement;
  return (
    <div className="grid gap-3">
      <SettingsList>
        <SettingsRow label="nur Vektor">{scoreText(results.vector)}</SettingsRow>
        <SettingsRow label="nur Stichwort">{scoreText(results.keyword)}</SettingsRow>
      </SettingsList>
      <p className="text-label text-text-3">
        Hybrid mit verschiedenen Gewichten (Vektor · Stichwort · Teilwort)
      </p>
      <SettingsList>
        {variants.map((variant) => (
          <div key={variant.name} className="ui-row min-h-11 items-center gap-x-3 gap-y-1 px-4 py-2">
            <span className={cx('ui-row-field basis-32', variant.active && 'font-semibold')}>
              {variant.name}{' '}
              <span className="font-mono text-label font-normal text-text-3">
                {weightsText(variant.weights)}
              </span>
            </span>
            <span className={variant.name === recommendation ? 'text-done' : undefined}>
              {scoreText(variant)}
            </span>
            {variant.active ? (
              <ToneBadge tone="done">aktiv</ToneBadge>
            ) : (
              <Button
                size="sm"
                variant="ghost"
                {...actions.button(variant.name)}
                onClick={() => void onUse(variant.name, variant.weights)}
              >
                Übernehmen
              </Button>
            )}
          </div>
        ))}
      </SettingsList>
      <p className="text-label text-pretty text-text-3">
        * Teilwortsuche nur, wenn die Stichwortsuche nichts findet.{' '}
        {recommendation
          ? `Besser als die aktive: „${recommendation}“.`
          : 'Die aktive Gewichtung ist die beste.'}
        {hybridWorseThanVector &&
          ' Hybrid liegt noch unter „nur Vektor“ — das Goldset ist absichtlich umformuliert und bevorzugt Vektoren; echte Fragen mit Namen oder Nummern gleichen das aus.'}
      </p>
      {failures.length > 0 && <Failures failures={failures} total={n} />}
    </div>
  );
}

/**
 * Starts closed and builds the list when opened. The list key joins question and expected entry,
 * so the same question with two expected entries gives two distinct keys. A rank of 7 reads "Platz
 * 7", while null means the entry was not found among the first 20. The raw expected value is added
 * in brackets unless it equals the readable text.
 */
function Failures({ failures, total }: { failures: MemoryMeasurement['failures']; total: number }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div>
      <Button size="sm" variant="ghost" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        {isOpen ? '▾' : '▸'} {failures.length} von {total} nicht unter den ersten fünf
      </Button>
      {isOpen && (
        <ol className="mt-2 grid list-decimal gap-3 pl-6 wrap-anywhere marker:text-text-3">
          {failures.map(({ question, expected, expectedText, rank, top }) => (
            <li key={`${question} ${expected}`}>
              <p>„{question}“</p>
              <p className="text-text-2">
                Erwartet: {expectedText}
                {expectedText !== expected && (
                  <span className="font-mono text-label text-text-3"> ({expected})</span>
                )}
                {' · '}
                {rank === null ? 'nicht unter den ersten 20' : `Platz ${rank}`}
              </p>
              {top.map((hit, index) => (
                <p key={`${hit.sourceType} ${hit.sourceId}`} className="text-label text-text-3">
                  {index + 1}. {hit.heading} — {hit.text}
                </p>
              ))}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
}

/**
 * A recall5 of 0.8 and an mrr of 0.654 give "Recall@5 0,80 · MRR 0,65".
 */
function scoreText({ recall5, mrr }: MemoryScore): string {
  return `Recall@5 ${decimals(recall5)} · MRR ${decimals(mrr)}`;
}

/**
 * Joins the weights in the order named above the table: vector, keyword, substring. Weights 1, 0.5
 * and 0.25 with substringOnlyFallback give "1·0,5·0,25*"; the footnote in Measurement explains the
 * asterisk, so the two belong together.
 */
function weightsText({ vector, keyword, substring, substringOnlyFallback }: MemoryWeights): string {
  const weights = [vector, keyword, substring].map((weight) => weight.toLocaleString('de-DE'));
  return `${weights.join('·')}${substringOnlyFallback ? '*' : ''}`;
}

/**
 * Keeps two digits even for whole numbers, so 1 becomes "1,00" and the scores stay comparable at a
 * glance. toFixed writes a single point, so one replacement is enough.
 */
function decimals(value: number): string {
  return value.toFixed(2).replace('.', ',');
}
