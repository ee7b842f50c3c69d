/*
 * Lays the class names for grounds, states and text styles next to each other in three samples.
 * Each table is a list of tuples that `Colours` unpacks and maps, so a new row needs an entry here
 * and no change in the markup. Nothing holds state.
 */
import { Sample } from '../sample.tsx';

/**
 * Class names stand in full, because Tailwind finds them by scanning the source; one put together
 * from parts would get no CSS. The label is also the React key, so it must stay unique.
 */
const GROUNDS = [
  ['bg-ground', 'Grund'],
  ['bg-side', 'Seite'],
  ['bg-raised', 'Karte'],
  ['bg-quiet', 'Leise'],
  ['bg-pressed', 'Gedrückt'],
] as const;

/**
 * Ground and text colour share one string, because both go on the box. The dot's class is
 * separate, for the inner span.
 */
const STATES = [
  ['bg-waiting-ground text-waiting', 'bg-waiting-dot', 'wartet'],
  ['bg-working-ground text-working', 'bg-working-dot', 'arbeitet'],
  ['bg-done-ground text-done', 'bg-done-dot', 'fertig'],
  ['bg-blocked-ground text-blocked', 'bg-blocked-dot', 'blockiert'],
] as const;

/**
 * Here the classes are the key, so two rows must not have the same ones.
 */
const TYPE = [
  ['text-hero font-semibold', 'Was steht an?'],
  ['text-title font-semibold', 'Titel eines Bildschirms'],
  ['text-read', 'Was Menschen lesen: Nachrichten und Antworten, ohne Anstrengung.'],
  ['text-head font-medium', 'Überschrift einer Karte'],
  ['text-ui', 'Seitenleiste, Karten, Knöpfe'],
  ['text-label text-text-3', 'Beschriftungen, Zeiten 09:41'],
] as const;

export function Colours() {
  return (
    <>
      <Sample name="Flächen mit den drei Stufen von Text" wide>
        <div className="grid grid-cols-2 gap-2 sm:grid-cols-5">
          {GROUNDS.map(([ground, name]) => (
            <div key={name} className={`${ground} grid gap-0.5 rounded-card border border-line p-3 text-ui`}>
              <b className="font-medium">{name}</b>
              <span className="text-text-2">zweiter Text</span>
              <span className="text-text-3">dritter Text</span>
            </div>
          ))}
        </div>
      </Sample>
      <Sample name="Zustände" wide>
        <div className="grid grid-cols-2 gap-2 sm:grid-cols-4">
          {STATES.map(([ground, dot, name]) => (
            <div
              key={name}
              className={`${ground} flex items-center gap-2 rounded-card px-3 py-2.5 text-ui font-medium`}
            >
              <span className={`${dot} size-2 rounded-full`} />
              {name}
            </div>
          ))}
        </div>
      </Sample>
      <Sample name="Schrift" wide>
        <div className="grid gap-3">
          {TYPE.map(([type, text]) => (
            <p key={type} className={type}>
              {text}
            </p>
          ))}
        </div>
      </Sample>
    </>
  );
}
