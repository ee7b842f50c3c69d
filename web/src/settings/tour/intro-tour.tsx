/*
 * Leads the person through a row of introductory cards in a dialog. Whether it is open is state
 * shared through open.ts, while the card index is local and returns to the first card at each
 * opening. Each render builds the cards from a fixed list and adapts two of them to the interface
 * and the platform. Skipping, finishing and dismissing all go through finish, which records the
 * tour as seen and closes it.
 */
import { useRef, useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { useTasksView } from '../../client/selectors.ts';
import { writeStorage } from '../../client/storage.ts';
import { SETTINGS_SECTIONS } from '../../shell/settings/pages.ts';
import { Button } from '../../ui/controls/button.tsx';
import { BotIcon, DownloadIcon, type Icon } from '../../ui/icons.ts';
import { Dialog } from '../../ui/layers/dialog.tsx';
import { closeIntroTour, TOUR_SEEN_KEY, useIntroTourOpen } from './open.ts';

interface IntroCard {
  icon: Icon;
  title: string;
  text: string;
}

/**
 * The order matters: IntroTour replaces the texts at index 1 and at the last index, so adding or
 * moving a card can change which ones are replaced.
 */
const INTRO_CARDS: readonly IntroCard[] = [
  {
    icon: BotIcon,
    title: 'Deine Agenten',
    text: 'Deine Agenten sind Kollegen mit Namen. Du schreibst ihnen wie im Chat — kurz, in deinen Worten, auch per Sprachmemo.',
  },
  {
    icon: SETTINGS_SECTIONS.security.icon,
    title: 'Arbeit im Chat und Freigaben',
    text: 'Deine Agenten arbeiten direkt im Chat — mit Dateien, Web, Browser und Apps. Bevor etwas nach außen geht, eine Mail etwa, fragen sie dich und warten auf deine Freigabe.',
  },
  {
    icon: SETTINGS_SECTIONS.devices.icon,
    title: 'Weitere Geräte',
    text: 'Handy, Laptop oder Browser koppelst du unter Einstellungen › Geräte. Dann sind deine Agenten überall dabei.',
  },
  {
    icon: DownloadIcon,
    title: 'Verbindung und Updates',
    text: 'Die Verbindung änderst du unter Einstellungen › Verbindung & Daten. Gibt es ein Update, erscheint unten links ein Hinweis.',
  },
];

/** Replaces the second card when the person's interface has no task section. */
const BACKGROUND_WORK = {
  title: 'Hintergrundarbeit und Freigaben',
  text: 'Deine Agenten arbeiten im Chat — größere Sachen auch im Hintergrund. Bevor etwas nach außen geht, eine Mail etwa, fragen sie dich und warten auf deine Freigabe.',
};

/** Replaces the last card in a browser, because only the app can change the connection. */
const UPDATES_ONLY = {
  title: 'Updates',
  text: 'Gibt es eine neue Version, erscheint unten links ein Hinweis.',
};

/** Four cards that introduce the interface. Closing them in any way marks the tour as seen. */
export function IntroTour() {
  const open = useIntroTourOpen();
  const tasksView = useTasksView();
  const [index, setIndex] = useState(0);
  // Holds the value of open from the previous render, so that the moment of opening can be
  // noticed.
  const [wasOpen, setWasOpen] = useState(open);
  // The dialog puts the initial focus on this button, so the keyboard can lead straight through
  // the cards.
  const next = useRef<HTMLButtonElement>(null);
  // Setting state during rendering makes React render again before it shows anything, so the card
  // of an earlier visit doesn't flash up. Updating wasOpen ends the repetition. The index is reset
  // on opening only, so closing doesn't switch the card.
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) setIndex(0);
  }

  const cards = INTRO_CARDS.map((card, at) => {
    // The spread order keeps the card's icon and overrides just the title and text.
    if (at === 1 && !tasksView) return { ...card, ...BACKGROUND_WORK };
    return at === INTRO_CARDS.length - 1 && !desktopBridge() ? { ...card, ...UPDATES_ONLY } : card;
  });
  const card = cards[index];
  // The buttons keep the index between 0 and the last card; this check lets the code below rely on
  // a defined card.
  if (!card) return null;
  const isLast = index === cards.length - 1;

  function finish(): void {
    // The stored "1" is what openTourForNewcomer looks for, so the tour doesn't open by itself at
    // the next visit.
    writeStorage(TOUR_SEEN_KEY, '1');
    closeIntroTour();
  }

  return (
    <Dialog
      open={open}
      onOpenChange={(stays) => stays || finish()}
      hideClose
      size="sm"
      initialFocus={next}
      title={
        <span className="grid justify-items-center gap-4 pt-4 text-center">
          <span className="grid size-14 place-items-center rounded-card bg-accent-ground text-accent">
            <card.icon aria-hidden className="size-7" />
          </span>
          {card.title}
        </span>
      }
      description={<span className="block min-h-24 text-center text-pretty">{card.text}</span>}
      className="[&>.ui-dialog-header]:pr-(--padding)"
      footer={
        <div className="flex w-full flex-wrap items-center gap-2">
          <Button variant="ghost" onClick={finish}>
            Überspringen
          </Button>
          <span className="flex-1" />
          {index > 0 && <Button onClick={() => setIndex(index - 1)}>Zurück</Button>}
          <Button ref={next} variant="primary" onClick={() => (isLast ? finish() : setIndex(index + 1))}>
            {isLast ? 'Los geht’s' : 'Weiter'}
          </Button>
        </div>
      }
    >
      <fieldset aria-label={`Karte ${index + 1} von ${cards.length}`} className="flex justify-center">
        {cards.map(({ title }, at) => (
          <button
            key={title}
            type="button"
            aria-label={`Karte ${at + 1}`}
            aria-current={at === index ? 'step' : undefined}
            onClick={() => setIndex(at)}
            className="group grid size-6 place-items-center"
          >
            <span className="h-1.5 w-1.5 rounded-full bg-line-strong transition-all group-hover:bg-text-3 group-aria-[current]:w-4 group-aria-[current]:bg-strong" />
          </button>
        ))}
      </fieldset>
    </Dialog>
  );
}
