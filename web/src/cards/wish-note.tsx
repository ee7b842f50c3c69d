import { useSlow } from '../client/use-slow.ts';
import { useWish, type WishName, type WishState } from '../client/wishes/index.ts';
import { cx } from '../ui/cx.ts';

/** A closed page sends nothing until Norvd is opened again. */
const KEEP_OPEN = 'Lass die Seite so lange offen.';

/** The beginning of the sentences about what is too old to be sent (`WISH_MAX_AGE_MS`). */
const TOO_LONG = 'Dauert es länger als zwei Stunden,';

/** Says that a message waits for the connection. */
export const MESSAGE_WAITS = `Keine Antwort von norvd. Deine Nachricht geht raus, sobald die Verbindung wieder steht. ${KEEP_OPEN} ${TOO_LONG} sende sie dann noch einmal.`;

/** Says that a message waits for its files. */
export const MESSAGE_UPLOADS = `Deine Nachricht geht raus, sobald alles hochgeladen ist. ${KEEP_OPEN}`;

/** The first words of the notes about wishes that change work under way. */
const CHANGES: { [Name in WishName]?: string } = {
  Arbeitsrunde: 'Arbeitsrunde wird gestartet',
  Stopp: 'wird gestoppt',
  Anhalten: 'wird angehalten',
  Fortsetzen: 'wird fortgesetzt',
  Abbrechen: 'wird abgebrochen',
  Absagen: 'wird abgesagt',
};

/**
 * Says what has become of the person's wish about a thing while it hasn't arrived, or why it has failed. Without
 * this note, people would take an answer that stands still because the connection is lost for a stopped one.
 */
export function WishNote({ about, className }: { about: string; className: string }) {
  const wish = useWish(about);
  const isSlow = useSlow(wish?.state === 'sending');
  if (!wish || (wish.state === 'sending' && !isSlow)) return null;
  const isFailed = wish.state === 'failed';
  return (
    <p
      role={isFailed ? 'alert' : 'status'}
      className={cx(className, 'text-label text-pretty', isFailed ? 'text-blocked' : 'text-text-2')}
    >
      {isFailed ? wish.error : wish.state === 'sending' ? sendingText(wish) : waitingText(wish.name)}
    </p>
  );
}

function sendingText({ name, isUnderWay }: WishState): string {
  const change = CHANGES[name];
  if (change) return `${change} …`;
  const isFinal = isUnderWay && name !== 'Nachricht';
  return isFinal ? `${name} ist unterwegs. Umentscheiden geht gerade nicht …` : `${name} wird gesendet …`;
}

function waitingText(name: WishName): string {
  const change = CHANGES[name];
  if (change) return `${change}, sobald norvd antwortet … ${KEEP_OPEN}`;
  if (name === 'Nachricht') return MESSAGE_WAITS;
  return `Keine Antwort von norvd. Deine ${name} wird wiederholt, bis sie ankommt. Umentscheiden geht nur bis dahin. ${KEEP_OPEN} ${TOO_LONG} entscheide dann noch einmal.`;
}
