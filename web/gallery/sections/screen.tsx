/*
 * Composes a whole conversation screen from the basic controls: page header, question bubble,
 * written answer, approval card, progress card and message bar. Everything is static, with no
 * state and no handlers, so the buttons only show their look. The answer is the one part that goes
 * through Markdown rendering; the other texts are written directly in the markup. The parts follow
 * the order of a real exchange, from the question at the top to the input at the bottom.
 */
import { Button, IconButton } from '../../src/ui/controls/button.tsx';
import { Avatar } from '../../src/ui/display/avatar.tsx';
import { Badge, StatusDot } from '../../src/ui/display/badge.tsx';
import { Progress } from '../../src/ui/display/progress.tsx';
import {
  ArrowUpIcon,
  EllipsisIcon,
  MailIcon,
  MicIcon,
  MonitorIcon,
  PhoneIcon,
  PlusIcon,
} from '../../src/ui/icons.ts';
import { Card } from '../../src/ui/layout/card.tsx';
import { MarkdownView } from '../../src/widgets/markdown/markdown-view.tsx';
import { PageHeader } from '../../src/widgets/page.tsx';
import { Sample } from '../sample.tsx';

/**
 * Markdown source for MarkdownView. The blank lines around the table separate it from the
 * paragraphs, and the marker with the trailing colon aligns the amounts to the right. The last
 * sentence ends in a colon because the approval card for the reminder follows directly below it,
 * so changing the order of the two would break the sentence.
 */
const ANSWER = `Fast. Von 14 Rechnungen sind zwei offen:

| Kunde | Fällig seit | Betrag |
|---|---|---:|
| Weber Metallbau | 9 Tagen | 1.240,00 € |
| Studio Lindt | 2 Tagen | 380,50 € |

Lindt zahlt erfahrungsgemäß am Monatsende, die lasse ich noch. Für Weber habe ich eine Erinnerung geschrieben:`;

/** An example screen that combines the controls. The real screens have their own cards and composer. */
export function Screen() {
  // The question bubble uses ml-auto and w-fit to sit at the right edge, and grows to at most 85 %
  // of the width before it wraps. The answer sits in a grid whose first column is as wide as the
  // avatar, while the second uses minmax(0,1fr) so that the table can't push the layout wider than
  // its container. The step badge and the progress value are separate literals: step 5 of 8 would
  // be 0.625, and 0.62 is written by hand, so changing one means adjusting the other. The message
  // bar shows its placeholder as a plain paragraph and takes no input. In both the card footer and
  // the bar, ml-auto moves the last button to the right.
  return (
    <Sample name="So wirken die Teile zusammen" wide>
      <div className="overflow-hidden rounded-card border border-line">
        <PageHeader
          title="Lukas"
          subtitle="Buchhaltung · wartet auf dich"
          leading={<Avatar badge={<StatusDot tone="waiting" />}>P</Avatar>}
          actions={
            <>
              <IconButton label="Anrufen">
                <PhoneIcon aria-hidden />
              </IconButton>
              <IconButton label="Computer zeigen">
                <MonitorIcon aria-hidden />
              </IconButton>
              <IconButton label="Weitere Aktionen">
                <EllipsisIcon aria-hidden />
              </IconButton>
            </>
          }
        />
        <div className="mx-auto max-w-3xl px-4 py-6 md:px-6">
          <p className="ml-auto w-fit max-w-[85%] rounded-bubble rounded-br-small bg-quiet px-3.5 py-2 text-read">
            Sind die Rechnungen vom Oktober alle bezahlt? Wenn nicht, erinnere die Kunden freundlich.
          </p>
          <div className="mt-6 grid grid-cols-[auto_minmax(0,1fr)] gap-x-3">
            <Avatar>P</Avatar>
            <div className="grid grid-cols-[minmax(0,1fr)] gap-2.5 text-read">
              <MarkdownView text={ANSWER} />
              <Card tone="waiting">
                <header className="flex items-center gap-2 px-3.5 py-2.5 text-text-2">
                  <MailIcon aria-hidden className="text-waiting" />
                  <span className="mr-auto">Freigabe · Lukas möchte</span>
                  <Badge tone="waiting">wartet</Badge>
                </header>
                <div className="grid gap-2 px-3.5 pb-3">
                  <h3 className="text-head font-medium">Zahlungserinnerung an Weber Metallbau senden</h3>
                  <p className="flex flex-wrap items-center gap-2 text-text-2">
                    <Badge>Mitteilen</Badge>
                    Geht sofort raus und lässt sich nicht zurückholen.
                  </p>
                </div>
                <footer className="flex gap-2 border-t border-line px-3.5 py-2.5">
                  <Button variant="primary">Erlauben</Button>
                  <Button>Ändern</Button>
                  <Button variant="ghost" className="ml-auto">
                    Ablehnen
                  </Button>
                </footer>
              </Card>
              <Card className="px-3.5 py-3">
                <p className="mb-2.5 flex items-center gap-2">
                  <StatusDot tone="working" pulse />
                  <span className="mr-auto text-text-2">Belege Oktober abgleichen</span>
                  <Badge tone="working">Schritt 5 von 8</Badge>
                </p>
                <Progress label="Belege Oktober abgleichen" value={0.62} />
              </Card>
            </div>
          </div>
          <div className="mt-6 rounded-bubble border border-line-strong bg-raised py-2.5 pr-2.5 pl-4 shadow-raised">
            <p className="text-read text-text-3">Nachricht an Lukas</p>
            <div className="mt-2 -ml-2 flex items-center gap-1">
              <IconButton label="Datei anhängen">
                <PlusIcon aria-hidden />
              </IconButton>
              <IconButton label="Sprachmemo">
                <MicIcon aria-hidden />
              </IconButton>
              <IconButton label="Senden" variant="primary" className="ml-auto rounded-full">
                <ArrowUpIcon aria-hidden />
              </IconButton>
            </div>
          </div>
        </div>
      </div>
    </Sample>
  );
}
