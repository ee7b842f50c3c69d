/** The app's own start page, in four steps: welcome, place, connection, done. */
import type { StartBridge } from '../../channels/bridge.ts';

declare global {
  interface Window {
    norvStart: StartBridge;
  }
}

/**
 * The values must equal the `value` attributes of the `place` radio buttons, since the change
 * listener below casts them without a check.
 */
type Place = 'server' | 'local' | 'new';

const start = window.norvStart;

/** The texts of the third step for each place. Backticks mark a command. */
const CONNECT: Record<Place, { title: string; text: string; button: string }> = {
  server: {
    title: 'Mit deinem Server verbinden',
    text: 'Adresse und Einladungscode findest du im Terminal nach `norvd setup`. Oder öffne den Link aus dem Installer.',
    button: 'Verbinden',
  },
  local: {
    title: 'Norvd hier starten',
    text: 'Norvd wird hier auf diesem Rechner eingerichtet und startet, sobald du im nächsten Schritt „Norvd öffnen“ wählst.',
    button: 'Norvd hier starten',
  },
  new: {
    title: 'Server einrichten',
    text: 'Die Anleitung zeigt den Befehl für deinen Server. Danach kommst du mit dem Link aus dem Installer direkt hierher zurück.',
    button: 'Anleitung öffnen',
  },
};

const STEPS = 4;
let step = 1;
/** The lowest step to which the back button returns. */
let firstStep = 1;
let place: Place = 'server';
let device = 'Mac';

function element<Type extends HTMLElement = HTMLElement>(id: string): Type {
  return document.getElementById(id) as Type;
}

const button = (id: string) => element<HTMLButtonElement>(id);
const field = (id: string) => element<HTMLInputElement>(id);

/**
 * Makes one step visible and brings progress, back button and focus in line with it. At step 3 the
 * label reads `3/4` and the bars with index 0, 1 and 2 are on.
 */
function showStep(next: number): void {
  step = next;
  for (let number = 1; number <= STEPS; number++) element(`step-${number}`).hidden = number !== step;
  element('progress').setAttribute('aria-label', `Schritt ${step} von ${STEPS}`);
  element('step').textContent = `${step}/${STEPS}`;
  for (const [index, bar] of document.querySelectorAll('#progress i').entries())
    bar.toggleAttribute('data-on', index < step);
  button('back').hidden = step <= firstStep || step === STEPS;
  // Leaving the connection step ends a phone pairing that may still be waiting, and clears the
  // status line.
  if (step !== 3) endPhone();
  // Comes after the `hidden` changes, because a hidden element can't take the focus.
  focusFirst();
}

function focusFirst(): void {
  if (step === 1) button('begin').focus();
  if (step === 2) document.querySelector<HTMLInputElement>('input[name=place]:checked')?.focus();
  if (step === 3 && place !== 'server') button('connect-button').focus();
  // A filled address, for example after going back, moves the focus on to the code.
  if (step === 3 && place === 'server') field(field('address').value ? 'code' : 'address').focus();
  if (step === 4) button('open').focus();
}

/**
 * Sets `place` first, as `endPhone` reads it to decide whether the phone button shows. Setting
 * `checked` from code fires no change event, so the listener that calls this isn't triggered
 * again.
 */
function choose(next: Place): void {
  place = next;
  for (const option of document.querySelectorAll<HTMLInputElement>('input[name=place]'))
    option.checked = option.value === place;
  for (const part of document.querySelectorAll<HTMLElement>('[data-server]'))
    part.hidden = place !== 'server';
  const { title, text, button: label } = CONNECT[place];
  element('connect-title').textContent = title;
  element('connect-text').replaceChildren(...withCode(text));
  button('connect-button').textContent = label;
  endPhone();
}

/** Turns the parts between backticks into `code` elements. */
function withCode(text: string): (string | HTMLElement)[] {
  // Splitting puts the commands at the odd indexes: in the server text, index 1 is `norvd setup`.
  // An unpaired backtick would turn the rest into code.
  return text.split('`').map((part, index) => {
    if (index % 2 === 0) return part;
    const code = document.createElement('code');
    code.textContent = part;
    return code;
  });
}

/** Hides the QR code for a phone and shows the button again. */
function endPhone(): void {
  element('qr').hidden = true;
  button('phone').hidden = place !== 'server';
  showStatus('');
  // Also runs when no pairing was started, so a failure here is ignored.
  start.phoneStop().catch(() => {});
}

function showStatus(text: string, isError = false): void {
  const status = element('status');
  status.textContent = text;
  status.toggleAttribute('data-error', isError);
}

/** Shows the main process's error message, without the prefix that the platform adds. */
function showError(error: unknown): void {
  const text = error instanceof Error ? error.message : String(error);
  // `Error invoking remote method 'a': Error: Nein` becomes `Nein`; text without the prefix stays
  // as it is.
  showStatus(text.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, ''), true);
}

/**
 * The disabled button serves as the lock: a second submit during an attempt returns at once.
 * Success doesn't change the step here; `onDone` moves to the last one.
 */
async function connect(): Promise<void> {
  const main = button('connect-button');
  if (main.disabled) return;
  main.disabled = true;
  try {
    if (place === 'server') {
      showStatus('Verbinde…');
      await start.pair(field('code').value, field('address').value);
    } else if (place === 'local') {
      showStatus('Richte Norvd hier ein…');
      await start.local();
    } else {
      await start.guide();
    }
  } catch (error) {
    showError(error);
  } finally {
    enable(main);
  }
}

/** Enables a button, and restores the focus that it lost while it was disabled. */
function enable(control: HTMLButtonElement): void {
  control.disabled = false;
  // Focus falls back to the body when the focused button is disabled. If the person has meanwhile
  // focused something else, it stays there.
  if (document.activeElement === document.body) control.focus();
}

async function invitePhone(): Promise<void> {
  showStatus('Erzeuge QR-Code…');
  try {
    const invitation = await start.phone();
    // The person may have left this step while the relays were being connected.
    if (!invitation || step !== 3 || place !== 'server') return;
    // Encoding is needed because a raw `#` in the SVG, as in a colour, would end the data URL.
    element<HTMLImageElement>('qr-code').src =
      `data:image/svg+xml;charset=utf-8,${encodeURIComponent(invitation.qrSvg)}`;
    element('qr').hidden = false;
    button('phone').hidden = true;
    showStatus('Warte auf das Handy…');
  } catch (error) {
    showError(error);
  }
}

/** Pairs with the link that opened the app. The main process has already asked the person. */
function acceptInvitation(link: string): void {
  firstStep = Math.max(firstStep, 2);
  // `choose` precedes `showStep`, which picks the focus by `place`. The code must be filled in
  // before `connect`, which reads the fields at once.
  choose('server');
  showStep(3);
  field('code').value = link;
  void connect();
}

async function open(): Promise<void> {
  button('open').disabled = true;
  await start.open().catch(() => {});
  enable(button('open'));
}

async function readInfo(): Promise<void> {
  const info = await start.info();
  if (info?.platform === 'win32') {
    device = 'PC';
    element('local-title').textContent = 'Hier auf diesem PC';
    element('local-text').textContent = 'Richtet Norvd in WSL2 ein (install.ps1).';
  }
  if (info?.invitation) acceptInvitation(info.invitation);
  else if (info?.hasProfiles && step === 1) {
    // Skips the welcome, and back no longer leads to it. The check of `step` leaves a person alone
    // who clicked on while the info was loading.
    firstStep = 2;
    showStep(2);
  }
}

button('begin').addEventListener('click', () => showStep(2));
button('back').addEventListener('click', () => step > firstStep && showStep(step - 1));
button('phone').addEventListener('click', () => void invitePhone());
button('open').addEventListener('click', () => void open());
element('places').addEventListener('submit', (event) => {
  event.preventDefault();
  showStep(3);
});
element('connect').addEventListener('submit', (event) => {
  event.preventDefault();
  void connect();
});
for (const option of document.querySelectorAll<HTMLInputElement>('input[name=place]'))
  option.addEventListener('change', () => choose(option.value as Place));

start.onStatus((text) => showStatus(text));
void readInfo();
start.onInvitation(acceptInvitation);
start.onError((text) => showStatus(text, true));
start.onDone(({ name, kind }) => {
  element('done-text').textContent =
    kind === 'local'
      ? `Norvd startet beim Öffnen auf diesem ${device} — beim ersten Mal dauert das etwas.`
      : `Verbunden mit ${name}.`;
  showStep(STEPS);
});
// Run before `readInfo` continues after its await, so this first step can't overwrite the one that
// it chooses.
choose('server');
showStep(1);
