/*
 * Renders the gallery section for text and icon buttons. Two tables drive the rows for variants
 * and sizes, and the other rows are written out. Only two samples react to clicks: `Buttons` holds
 * the state of the busy one, and `GuardedButtons` keeps its own counter, so a click there does not
 * render the whole section again.
 */
import { useState } from 'react';
import { ClickGuard } from '../../src/ui/click-guard.tsx';
import { Button, type ButtonSize, type ButtonVariant, IconButton } from '../../src/ui/controls/button.tsx';
import { CopyIcon, EllipsisIcon, MonitorIcon, PhoneIcon, PlusIcon, Trash2Icon } from '../../src/ui/icons.ts';
import { Sample, Samples } from '../sample.tsx';

/**
 * Mapped twice, for the enabled and the disabled row, so a new entry appears in both. The variant
 * is the React key and may occur only once. The tuple type keeps variant and label apart; without
 * it both would be inferred as plain strings.
 */
const VARIANTS: [ButtonVariant, string][] = [
  ['primary', 'Erlauben'],
  ['outline', 'Ändern'],
  ['ghost', 'Ablehnen'],
  ['danger', 'Löschen'],
  ['danger-ghost', 'Verwerfen'],
  ['link', 'Alles anzeigen'],
];
const SIZES: ButtonSize[] = ['xs', 'sm', 'md', 'lg'];

export function Buttons() {
  // No timer ends this state: "Speichern" sets it, and it lasts until "Beenden" is clicked, a
  // button that exists only while `busy` is true. The button "Kopiere" is fixed as busy and does
  // not depend on it.
  const [busy, setBusy] = useState(false);
  return (
    <Samples>
      <Sample name="Arten">
        {VARIANTS.map(([variant, label]) => (
          <Button key={variant} variant={variant}>
            {label}
          </Button>
        ))}
      </Sample>
      <Sample name="Gesperrt">
        {VARIANTS.map(([variant, label]) => (
          <Button key={variant} variant={variant} disabled>
            {label}
          </Button>
        ))}
      </Sample>
      <Sample name="Größen">
        {SIZES.map((size) => (
          <Button key={size} size={size}>
            <PlusIcon aria-hidden />
            Neu
          </Button>
        ))}
      </Sample>
      <Sample name="Beschäftigt: behält Fokus und Platz">
        <Button variant="primary" busy={busy} onClick={() => setBusy(true)}>
          Speichern
        </Button>
        <Button busy>
          <CopyIcon aria-hidden />
          Kopiere
        </Button>
        {busy && (
          <Button variant="ghost" onClick={() => setBusy(false)}>
            Beenden
          </Button>
        )}
      </Sample>
      <Sample name="Geschützt: Ein Doppelklick trifft den nächsten Knopf nicht">
        <GuardedButtons />
      </Sample>
      <Sample name="Nur Symbol, mit Tooltip">
        <IconButton label="Anrufen">
          <PhoneIcon aria-hidden />
        </IconButton>
        <IconButton label="Computer zeigen" shortcut="⌘D">
          <MonitorIcon aria-hidden />
        </IconButton>
        <IconButton label="Weitere Aktionen" variant="outline">
          <EllipsisIcon aria-hidden />
        </IconButton>
        <IconButton label="Neu" variant="primary" className="rounded-full">
          <PlusIcon aria-hidden />
        </IconButton>
        <IconButton label="Löschen" variant="danger-ghost" size="sm">
          <Trash2Icon aria-hidden />
        </IconButton>
      </Sample>
      <Sample name="Link, der wie ein Knopf aussieht">
        <Button asChild>
          <a href="#/chats">Chats öffnen</a>
        </Button>
      </Sample>
    </Samples>
  );
}

/**
 * One button serves one mail after another in the same place. It starts as "Mail 1 freigeben" with
 * 0 approved; after a click it reads "Mail 2 freigeben" with 1. A second click at that spot would
 * therefore mean the next mail, which is the case `ClickGuard` is shown for.
 */
function GuardedButtons() {
  const [approved, setApproved] = useState(0);
  return (
    <ClickGuard className="flex flex-wrap items-center gap-3">
      <Button variant="primary" onClick={() => setApproved(approved + 1)}>
        Mail {approved + 1} freigeben
      </Button>
      <span className="text-ui text-text-3">{approved} freigegeben</span>
    </ClickGuard>
  );
}
