import type { ToolChanges } from '@norv/shared/api/apps';
import type { Effect } from '@norv/shared/records/approval';
import type { Tool } from '@norv/shared/records/apps';
import { cutWithEllipsis } from '@norv/shared/text';
import { Button } from '../../../ui/controls/button.tsx';

/** The answers that matter for approvals. The list of tools offers all effects. */
const ANSWERS: readonly (readonly [Effect, string])[] = [
  ['read', 'Liest nur'],
  ['modify-external', 'Ändert etwas'],
  ['delete', 'Löscht'],
  ['money', 'Kostet Geld'],
];
/** How many tools are asked about at a time. Each answer brings up the next tool. */
const SHOWN_MAX = 4;
/** More characters than two lines can show. */
const DESCRIPTION_MAX = 300;

interface UnclearToolsProps {
  tools: readonly Tool[];
  onChange: (tool: Tool, changes: ToolChanges) => void;
}

/** Asks what the tools do of which Norvd knows only the names. Until then, each of their calls needs an approval. */
export function UnclearTools({ tools, onChange }: UnclearToolsProps) {
  const unclear = tools.filter(({ isUnclear }) => isUnclear);
  if (unclear.length === 0) return null;
  const more = unclear.length - SHOWN_MAX;
  return (
    <section className="grid gap-2 rounded-card bg-quiet px-3 py-2.5">
      <h3 className="text-ui font-medium">Was tun diese Werkzeuge?</h3>
      <p className="text-label text-pretty text-text-2">
        Norvd kennt nur ihre Namen und fragt dich deshalb vor jedem Aufruf. Sag es einmal, dann gilt das.
      </p>
      <ul className="grid gap-2">
        {unclear.slice(0, SHOWN_MAX).map((tool) => (
          <li key={tool.id} className="flex flex-wrap items-center gap-x-3 gap-y-1">
            <span className="min-w-0 flex-[1_1_12rem]">
              <span className="font-mono text-label wrap-anywhere">{tool.name}</span>
              <span className="line-clamp-2 text-label wrap-anywhere text-text-3">
                {cutWithEllipsis(tool.description, DESCRIPTION_MAX)}
              </span>
            </span>
            <span className="flex flex-wrap gap-1.5">
              {ANSWERS.map(([effect, label]) => (
                <Button
                  key={effect}
                  size="sm"
                  aria-label={`${tool.name}: ${label}`}
                  onClick={() => onChange(tool, { effect })}
                >
                  {label}
                </Button>
              ))}
            </span>
          </li>
        ))}
      </ul>
      {more > 0 && <p className="text-label text-text-3">Danach noch {more}.</p>}
    </section>
  );
}
