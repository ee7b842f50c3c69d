/*
 * Renders the tools of a connection as a list that grows while scrolling, with a filter for
 * quarantined tools. The tools are filtered first and then cut to the current limit, which the end
 * mark raises as long as rows remain. Whether `onChange` is given decides between rows that can be
 * edited and rows that can only be read. The rows change nothing themselves, they pass each change
 * to the caller.
 */
import type { ToolChanges } from '@norv/shared/api/apps';
import type { Tool } from '@norv/shared/records/apps';
import { useState } from 'react';
import { Button } from '../../../ui/controls/button.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { EndMark } from '../../../ui/layout/end-mark.tsx';
import { ReadOnlyToolRow, ToolRow } from './tool-row.tsx';

/** Number of rows that are added while scrolling, which is more than a screen full. */
const STEP = 24;

export interface ToolListProps {
  tools: readonly Tool[];
  /**
   * Comes from the caller and isn't counted here. It has to match `tools`, because it decides
   * whether the filter button appears.
   */
  quarantinedCount: number;
  /** Undefined for people who may not change the tools. Must keep its identity between renders. */
  onChange?: ((tool: Tool, changes: ToolChanges) => void) | undefined;
}

/** The tools of an app, with the rules for using them without asking. */
export function ToolList({ tools, quarantinedCount, onChange }: ToolListProps) {
  const [onlyQuarantined, setOnlyQuarantined] = useState(false);
  // The filter applies only while something is in quarantine. Once the last such tool is released,
  // the full list returns by itself. Otherwise the list would be empty, and the button to leave
  // the filter would be gone.
  const isFiltered = onlyQuarantined && quarantinedCount > 0;
  const wanted = isFiltered ? tools.filter(({ status }) => status === 'quarantined') : tools;
  // With 60 tools the list shows 24 rows, then 48, then all 60 at a limit of 72, where the end
  // mark disappears. Switching the filter doesn't reset the limit.
  const [limit, setLimit] = useState(STEP);
  return (
    <section className="grid gap-2">
      <header className="flex min-h-7 flex-wrap items-center gap-2">
        <h3 className="text-ui font-medium">Werkzeuge ({tools.length})</h3>
        {quarantinedCount > 0 && (
          <Button
            size="sm"
            variant="ghost"
            className="text-waiting"
            aria-pressed={isFiltered}
            onClick={() => setOnlyQuarantined(!isFiltered)}
          >
            <TriangleAlertIcon aria-hidden />
            {isFiltered ? 'alle zeigen' : `${quarantinedCount} in Quarantäne zeigen`}
          </Button>
        )}
      </header>
      {tools.length === 0 && (
        <p className="text-label text-text-3">
          {onChange
            ? 'Noch nicht geladen — „Testen & aktualisieren“ holt die Werkzeuge.'
            : 'Noch keine Werkzeuge geladen.'}
        </p>
      )}
      {tools.length > 0 && (
        <div className="relative">
          <ul className="overflow-hidden rounded-card border border-line">
            {wanted
              .slice(0, limit)
              .map((tool) =>
                onChange ? (
                  <ToolRow key={tool.id} tool={tool} onChange={onChange} />
                ) : (
                  <ReadOnlyToolRow key={tool.id} tool={tool} />
                ),
              )}
          </ul>
          {wanted.length > limit && <EndMark onNear={() => setLimit(limit + STEP)} />}
        </div>
      )}
      <p className="text-label text-pretty text-text-3">
        Links der Effekt: was das Werkzeug anrichten kann. Rechts die Regel: ob der Agent dafür fragen muss.
        Bei „nach Stufe“ entscheidet seine Vertrauensstufe (L0 fragt bei allem außer Lesen, L1 auch bei allem
        nach außen, L2 bei allem, was an Menschen geht oder öffentlich wird, L3 nur bei Löschen, Geld,
        Rechten, Produktion und Rechtlichem — das fragt immer). Werkzeuge, die Norvd nicht kennt, etwa in
        eigenen Apps, fragen auf jeder Stufe, bis du auf der Karte „Immer erlauben“ wählst oder hier den
        Effekt festlegst. „immer erlauben“ gilt erst ab L1.
      </p>
    </section>
  );
}
