import type { Tool } from '@norv/shared/records/apps';
import { useDeferredValue, useState } from 'react';
import type { ToolChanges } from '../../../client/api/apps.ts';
import { Button } from '../../../ui/button.tsx';
import { TriangleAlertIcon } from '../../../ui/icons.ts';
import { ReadOnlyToolRow, ToolRow } from './tool-row.tsx';

const NONE: readonly Tool[] = [];

export interface ToolListProps {
  tools: readonly Tool[];
  quarantinedCount: number;
  /** Missing for somebody who may only look. Has to stay the same function. */
  onChange?: ((tool: Tool, changes: ToolChanges) => void) | undefined;
}

/** What an app can do, and what of it agents may do unasked. */
export function ToolList({ tools, quarantinedCount, onChange }: ToolListProps) {
  const [onlyQuarantined, setOnlyQuarantined] = useState(false);
  const isFiltered = onlyQuarantined && quarantinedCount > 0;
  const wanted = isFiltered ? tools.filter(({ status }) => status === 'quarantined') : tools;
  // Hundreds of rows are drawn in small steps, after the dialog itself is there.
  const shown = useDeferredValue(wanted, NONE);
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
        <ul className="overflow-hidden rounded-card border border-line">
          {shown.map((tool) =>
            onChange ? (
              <ToolRow key={tool.id} tool={tool} onChange={onChange} />
            ) : (
              <ReadOnlyToolRow key={tool.id} tool={tool} />
            ),
          )}
        </ul>
      )}
      <p className="text-label text-pretty text-text-3">
        Links der Effekt: was das Werkzeug anrichten kann. Rechts die Regel: ob der Agent dafür fragen muss.
        Bei „nach Stufe“ entscheidet seine Vertrauensstufe (L0 fragt bei allem außer Lesen, L1 auch bei allem
        nach außen, L2 bei allem, was an Menschen geht oder öffentlich wird, L3 nur bei Löschen, Geld,
        Rechten, Produktion und Rechtlichem — das fragt immer). Hast du auf einer Freigabe-Karte „immer
        erlauben“ gewählt, gilt das zusätzlich.
      </p>
    </section>
  );
}
