/*
 * Shows the small marks that stand beside names and records: badges, counts, dots, faces, logos,
 * progress, placeholders and plans. `Marks` has no state and feeds constant values to the
 * components, with short inline lists where one mark is repeated for each status or size. Those
 * lists are `as const`, since the props want the literal words and a plain array would widen them
 * to `string`.
 */
import { Avatar } from '../../src/ui/display/avatar.tsx';
import { Badge, CountBadge, StatusDot } from '../../src/ui/display/badge.tsx';
import { Kbd } from '../../src/ui/display/kbd.tsx';
import { Progress } from '../../src/ui/display/progress.tsx';
import { Skeleton } from '../../src/ui/display/skeleton.tsx';
import { Spinner } from '../../src/ui/display/spinner.tsx';
import { BrandLogo } from '../../src/widgets/brand-logo.tsx';
import { TypingDots } from '../../src/widgets/panel.tsx';
import { InitialsAvatar } from '../../src/widgets/records/people.tsx';
import { PlanSteps } from '../../src/widgets/records/plan-steps.tsx';
import { AgentStatusDot, PrivacyMarks, ToneBadge } from '../../src/widgets/records/status.tsx';
import { TaskStatusBadge } from '../../src/widgets/records/task-words.tsx';
import { Sample, Samples } from '../sample.tsx';

/**
 * Two steps are done and two are open, with the finished ones first, so a single list shows both
 * kinds. The full and the compact plan draw the same data and can be compared line by line.
 */
const PLAN = [
  { text: 'Kontoauszüge laden', done: true },
  { text: 'Belege zuordnen', done: true },
  { text: 'Offene Rechnungen prüfen', done: false },
  { text: 'Erinnerungen schreiben', done: false },
];

/**
 * A picture inside the address itself, so the sample needs no file and no request. The angle
 * brackets are percent-encoded because they may not stand bare in a URL, and the attributes use
 * single quotes so that the string can use double ones. The path goes from the top (12, 2) to (2,
 * 20), then 20 to the right to (22, 20) and back: a triangle.
 */
const MARK =
  "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24'%3E%3Cpath d='M12 2 2 20h20z'/%3E%3C/svg%3E";

/**
 * Includes the awkward inputs on purpose of comparison: a logo whose path leads to no picture,
 * names without a logo, a name that is just a space, a count of three digits and a progress of
 * `null` next to numbers. Records are cut down to the fields the marks take, such as a task with
 * only `status` and `chatId`.
 */
export function Marks() {
  return (
    <Samples>
      <Sample name="Stand eines Auftrags">
        {(['new', 'running', 'waiting', 'paused', 'blocked', 'done', 'cancelled'] as const).map((status) => (
          <TaskStatusBadge key={status} task={{ status, chatId: null }} />
        ))}
      </Sample>
      <Sample name="Plaketten">
        <Badge>Mitteilen</Badge>
        <Badge tone="waiting">wartet</Badge>
        <Badge tone="working">Schritt 5 von 8</Badge>
        <Badge tone="done">erledigt</Badge>
        <Badge tone="blocked">Löschen</Badge>
        <Badge outline>Agent</Badge>
        <ToneBadge tone="working" showDot={false}>
          ohne Punkt
        </ToneBadge>
      </Sample>
      <Sample name="Zahlen und Tasten">
        <CountBadge count={2} label="Entscheidungen warten auf dich" />
        <CountBadge count={128} />
        <CountBadge count={7} tone="neutral" />
        <Kbd>⌘K</Kbd>
      </Sample>
      <Sample name="Punkte">
        {(['working', 'waiting', 'blocked', 'sleeping'] as const).map((status) => (
          <AgentStatusDot key={status} agent={{ id: status, status }} />
        ))}
        <StatusDot tone="accent" title="Neue Nachricht" />
        <PrivacyMarks agent={{ visibility: 'private', incognito: true }} />
      </Sample>
      <Sample name="Gesichter">
        {(['xs', 'sm', 'md', 'default', 'lg', 'xl'] as const).map((size) => (
          <Avatar key={size} size={size} badge={size === 'xs' ? undefined : <StatusDot tone="working" />}>
            A
          </Avatar>
        ))}
        <InitialsAvatar name="Ada Berger" />
        <InitialsAvatar name="Ada Berger" size="sm" />
      </Sample>
      <Sample name="Zeichen von Apps">
        <BrandLogo name="Dreieck" logo={MARK} size="lg" />
        <BrandLogo name="Dreieck" logo={MARK} />
        <BrandLogo name="Fehlt" logo="/gibt-es-nicht.svg" />
        <BrandLogo name="kalender" size="sm" />
        <BrandLogo name=" " size="sm" />
      </Sample>
      <Sample name="Fortschritt">
        <div className="grid w-full gap-3">
          <Progress label="Belege abgleichen" value={0.62} />
          <Progress label="Hochladen" value={null} tone="neutral" />
          <Progress label="Kosten im Monat" value={0.9} tone="waiting" />
        </div>
      </Sample>
      <Sample name="Warten">
        <Spinner label="Lädt" />
        <span className="text-text-3">
          <TypingDots />
        </span>
        <div className="grid w-48 gap-2">
          <Skeleton className="w-2/3" />
          <Skeleton />
        </div>
      </Sample>
      <Sample name="Plan">
        <PlanSteps plan={PLAN} />
      </Sample>
      <Sample name="Plan, klein">
        <PlanSteps plan={PLAN} compact />
      </Sample>
    </Samples>
  );
}
