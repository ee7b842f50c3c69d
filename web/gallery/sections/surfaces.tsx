/*
 * Shows the surfaces that hold content: section cards, settings lists, notes, chips, empty and
 * loading states, and a diff box. The content is literal text chosen to fill each surface
 * plausibly. The single piece of state is the position of the switches, which the section card and
 * the settings list share. Everything else is rendered once per variant, so that tones, actions
 * and optional parts can be compared side by side.
 */
import { useState } from 'react';
import { Button, IconButton } from '../../src/ui/controls/button.tsx';
import { Switch } from '../../src/ui/controls/switch.tsx';
import { Chip } from '../../src/ui/display/chip.tsx';
import { Spinner } from '../../src/ui/display/spinner.tsx';
import {
  CircleAlertIcon,
  FileTextIcon,
  InboxIcon,
  PlusIcon,
  RotateCwIcon,
  TriangleAlertIcon,
} from '../../src/ui/icons.ts';
import { Alert } from '../../src/ui/layout/card.tsx';
import { DetailLine, HintLine, InsteadNote } from '../../src/widgets/card-parts.tsx';
import { DiffBox } from '../../src/widgets/diff.tsx';
import { EmptyState, ErrorNote, LoadingSkeleton, SectionCard } from '../../src/widgets/page.tsx';
import { SectionLabel } from '../../src/widgets/panel.tsx';
import { SettingsList, SettingsRow } from '../../src/widgets/records/settings.tsx';
import { DashedNote } from '../../src/widgets/records/tools.tsx';
import { Sample, Samples } from '../sample.tsx';

/**
 * Amounts and limits in the texts are not calculated from one another. The section card speaks of
 * 3,42 € spent and the alert of 8,20 €, both against a limit of 10,00 €, as two independent
 * situations.
 */
export function Surfaces() {
  // Both switches, "Kostengrenze" and "Abschrift", read and write this value, so flipping one also
  // flips the other. It starts as true to show the switched-on look first. A sample that needs its
  // own position needs a state of its own.
  const [on, setOn] = useState(true);
  // Several samples wrap their content in a w-full element, or pass that class, so that the
  // surface takes the full width offered by the sample. The four chips cover the combinations in
  // use: one that can be clicked, one that is loading and can be removed, one blocked and
  // removable, and one with only a title. Their handlers are empty functions and change nothing.
  // The diff rows are written by hand, each with its own sign and its own pair of ground and text
  // colours; no comparison of two texts takes place here. An added row therefore has to bring both
  // the sign and the matching colours.
  return (
    <Samples>
      <Sample name="Abschnitt">
        <SectionCard
          className="w-full"
          title="Kostengrenze"
          description="Gilt für die ganze Belegschaft und zählt jeden Monat neu."
          action={<Switch checked={on} onChange={setOn} label="Kostengrenze" />}
          footer={<Button size="sm">Ändern</Button>}
        >
          <DetailLine label="Grenze" strong>
            10,00 €
          </DetailLine>
          <DetailLine label="Bisher">3,42 €</DetailLine>
        </SectionCard>
      </Sample>
      <Sample name="Liste">
        <div className="w-full">
          <SectionLabel className="mb-2">Sprachmemos</SectionLabel>
          <SettingsList>
            <SettingsRow label="Quelle">OpenAI-Key im Tresor</SettingsRow>
            <SettingsRow label="Modell">whisper-1</SettingsRow>
            <SettingsRow label="Abschrift">
              <Switch checked={on} onChange={setOn} label="Abschrift" />
            </SettingsRow>
          </SettingsList>
        </div>
      </Sample>
      <Sample name="Hinweise">
        <div className="grid w-full gap-2">
          <ErrorNote text="norvd antwortet nicht. Läuft der Daemon?" />
          <Alert
            tone="waiting"
            icon={<TriangleAlertIcon aria-hidden />}
            title="Fast aufgebraucht"
            action={<Button size="xs">Erhöhen</Button>}
          >
            Von 10,00 € sind 8,20 € ausgegeben.
          </Alert>
          <Alert icon={<CircleAlertIcon aria-hidden />}>Nur Besitzer sehen die Kosten aller.</Alert>
          <HintLine icon={<TriangleAlertIcon aria-hidden />} warn>
            Aus einem Lauf von außen: prüf genau, bevor du übernimmst.
          </HintLine>
          <InsteadNote text="Bitte erst nach dem 15. erinnern." />
        </div>
      </Sample>
      <Sample name="Dinge mit Bild">
        <Chip
          media={<FileTextIcon aria-hidden />}
          title="Angebot Weber Metallbau.pdf"
          detail="PDF · 284 KB"
          onClick={() => {}}
        />
        <Chip media={<Spinner />} title="Bildschirmfoto.png" detail="Lädt … 62 %" onRemove={() => {}} />
        <Chip
          tone="blocked"
          media={<CircleAlertIcon aria-hidden />}
          title="Film.mov"
          detail="Größer als 25 MB"
          onRemove={() => {}}
        />
        <Chip title="werktags 08:00" />
      </Sample>
      <Sample name="Noch nichts da">
        <EmptyState
          icon={<InboxIcon aria-hidden />}
          title="Nichts wartet auf dich"
          text="Fragen und Freigaben deiner Agenten stehen hier."
          action={
            <Button>
              <PlusIcon aria-hidden />
              Neuer Auftrag
            </Button>
          }
        />
      </Sample>
      <Sample name="Kommt gleich">
        <div className="w-full">
          <LoadingSkeleton />
        </div>
      </Sample>
      <Sample name="Leere Liste">
        <div className="w-full">
          <DashedNote>Noch keine Skills. Importiere einen oder schreib deinen eigenen.</DashedNote>
        </div>
      </Sample>
      <Sample name="Unterschiede">
        <DiffBox className="w-full">
          <p className="px-3 text-text-3">⋯ 4 unveränderte Zeilen</p>
          <p className="bg-blocked-ground px-3 text-blocked">− Erinnere nach 7 Tagen.</p>
          <p className="bg-done-ground px-3 text-done">+ Erinnere nach 14 Tagen.</p>
        </DiffBox>
        <IconButton label="Neu laden" size="sm">
          <RotateCwIcon aria-hidden />
        </IconButton>
      </Sample>
    </Samples>
  );
}
