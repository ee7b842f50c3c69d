/** Descriptions and schemas of the engine's own chat tools. Changing wording or order invalidates prompt caches. */

import { LEGACY_RECEPTION_NAME, RECEPTION_NAME } from '@norv/shared/team/reception';
import { oneOf, schema, type ToolText, text } from '#base/mcp/schema.ts';
import { sentences } from '#prompts/text.ts';

/** `colleagues` are agent names and may contain duplicates. */
export function handOffText(colleagues: readonly string[]): ToolText {
  // `to` accepts the names in `colleagues` followed by both reception names, so an empty list
  // still leaves the reception as a choice. The legacy name is a valid value, but the field's own
  // hint mentions only `RECEPTION_NAME`, which steers new calls to that one. Duplicates are not
  // removed here: for two colleagues both called "A", `oneOf` receives "A" twice. `context` is
  // missing from the list of required fields, in line with its text, which starts with "Optional".
  return {
    name: 'hand_off',
    description:
      'Reicht die Nachricht des Nutzers an einen passenderen Kollegen weiter (oder an „Norvd“, wenn keiner passt — dann schlägt Norvd einen neuen Agenten vor). Der Kollege antwortet dem Nutzer in seinem eigenen Chat.',
    inputSchema: schema(
      {
        to: oneOf(
          [...colleagues, RECEPTION_NAME, LEGACY_RECEPTION_NAME],
          `Name des Kollegen oder „${RECEPTION_NAME}“.`,
        ),
        reason: text('Ein kurzer Satz, warum der Kollege passt, z. B. „Er macht bei uns die Buchhaltung.“'),
        context: text(
          'Optional: was der Kollege aus diesem Chat wissen muss, um direkt loszulegen. Dateien, die er braucht, nennst du hier mit vollem Namen, sonst fehlen sie ihm.',
        ),
      },
      ['to', 'reason'],
    ),
  };
}

/**
 * In contrast to `hand_off`, the asking agent keeps the request: it is woken with the colleague's
 * result and carries on itself. The choices are therefore `colleagues` alone, with no reception
 * name added, and an empty list gives `oneOf` nothing to choose from.
 */
export function askColleagueText(colleagues: readonly string[]): ToolText {
  // The limit of 80 characters for `title` is just wording for the model; no number is passed to
  // the schema helper. The description refers to `hand_off` by name, so renaming that tool means
  // changing this text too.
  return {
    name: 'ask_colleague',
    description:
      'Gibt einem Kollegen einen Teil deiner Arbeit als Auftrag (z. B. das Bild für deine Mail) — du wirst geweckt, sobald er fertig ist, bekommst sein Ergebnis mit den Dateien und machst dann selbst weiter. Gehört die ganze Bitte zum Kollegen, nimm hand_off.',
    inputSchema: schema({
      agent: oneOf(colleagues, 'Name des Kollegen'),
      title: text('Kurzer Titel, max. 80 Zeichen'),
      brief: text(
        'Was genau er liefern soll und in welcher Form (z. B. „ein Porträt als PNG, quadratisch“) — alles Nötige aus dem Gespräch, er sieht es nur auszugsweise.',
      ),
      // biome-ignore lint/suspicious/noThenProperty: agents know the argument by this name
      then: text(
        'Was du mit dem Ergebnis machst, ein Satz in Ich-Form, z. B. „Ich hänge das Bild an die Mail an und schicke sie ab.“',
      ),
    }),
  };
}

/** With `mirrorOnly`, the agent can do everything in the chat except change the files of a mirrored project. */
export function createTaskText(mirrorOnly: boolean): ToolText {
  // `mirrorOnly` swaps the description and nothing else. Name and arguments stay the same, so a
  // handler gets `title` and `description` in both cases. The flag steers the model through words;
  // this function doesn't enforce the limit to project files.
  return {
    name: 'create_task',
    description: mirrorOnly
      ? 'Startet Hintergrundarbeit im gespiegelten Projektordner — nur für Änderungen an Dateien des Projekts (Norvd schreibt sie danach auf den Rechner mit dem Ordner zurück). Alles andere erledigst du direkt hier im Chat.'
      : 'Legt einen Auftrag an und startet die Arbeit daran im Hintergrund (mit Werkzeugen: Web, Dateien, Konnektoren). Für alles, was echte Arbeit oder Werkzeuge braucht.',
    inputSchema: schema({
      title: text('Kurzer Titel, max. 80 Zeichen, z. B. „Hetzner-Alternativen mit DE-Rechenzentrum“'),
      description: text(
        'Was genau zu tun ist und wie das Ergebnis aussehen soll — alles Nötige aus dem Chat, der Arbeitslauf sieht den Chat nur auszugsweise.',
      ),
    }),
  };
}

/**
 * A constant, because nothing in it depends on the turn. The sole argument is the task's id: the
 * model is told that the user's words are passed on unchanged, so there is no field for a text of
 * its own. The description quotes the tag `<open_tasks>` and the hint „mit continue_task
 * weitergeben“, by which the model recognises suitable tasks. Wherever the prompt writes them, the
 * wording has to match.
 */
export const CONTINUE_TASK_TEXT: ToolText = {
  name: 'continue_task',
  description:
    'Gibt die Nachricht des Nutzers, auf die du gerade antwortest, unverändert an einen Auftrag weiter, den du hier angelegt oder für ihn an andere vergeben hast und der wartet, läuft, angehalten oder blockiert ist oder auf dessen Ergebnis ein Vorhaben aufbaut. Solche Aufträge stehen unter <open_tasks> mit id und dem Hinweis „mit continue_task weitergeben“, auch die, die du anderen gegeben hast. Im Anruf ist es das, was der Nutzer in diesem Zug gesagt hat. Wartet der Auftrag auf eine Karte (Freigabe, Rückfrage, Übernahme oder App-Anfrage), ist sie damit erledigt; eine Freigabe gilt dann als nicht erteilt. Läuft er, bekommt er die Worte als Ergänzung und macht damit weiter. Ist er blockiert oder fertig, geht er damit weiter. Ist er angehalten, bekommt er sie, sobald der Nutzer ihn fortsetzt. Nimm es, wenn der Nutzer einen solchen Auftrag ergänzt, umlenkt oder dessen Frage beantwortet, und leg dafür keinen zweiten an. Betrifft die Nachricht mehrere Aufträge, ruf es für jeden auf. Nicht für einen Auftrag, den du gerade aus genau dieser Nachricht angelegt oder vergeben hast: Der kennt die Worte schon. Ist keiner gemeint, antworte ganz normal. Einen eigenen Text gibst du nicht mit: Norvd reicht genau die Worte des Nutzers weiter, und antworten sie auf eine Frage von dir, auch diese und seine Nachricht davor.',
  inputSchema: schema({ task_id: text('id des Auftrags aus <open_tasks>') }),
};

/** With `onlyWrites`, the agent has no tools for work in the turn in which it keeps its promise. */
export function commitText(onlyWrites: boolean): ToolText {
  // Just `what` is required, because a promise hangs on either the end of a task (`after_task`, an
  // id or "latest") or a time (`when`). The sample time has no UTC offset; the text declares it to
  // be Berlin time. When `onlyWrites` is false, the second argument of `sentences` is `false`
  // instead of a text.
  return {
    name: 'commit',
    description: sentences(
      'Hält fest, was du dem Nutzer für später versprichst („ich sag Bescheid, sobald …“, „ich stell es dir rein“, „morgen früh erinnere ich dich“). Norvd weckt dich dann automatisch — wenn der Auftrag endet (after_task) oder zur Uhrzeit (when). Ohne diesen Aufruf passiert später nichts. Geweckt wirst du in diesem Chat: Wer ihn nicht liest, erfährt davon nichts.',
      onlyWrites && ONLY_WRITES,
    ),
    inputSchema: schema(
      {
        what: text(
          'Was du dann tust, ein Satz in Ich-Form, z. B. „Ich stelle dir die SEO-Analyse als Artefakt rein.“',
        ),
        after_task: text(
          'id eines laufenden Auftrags von dir (oder "latest") — du wirst geweckt, sobald er endet.',
        ),
        when: text('Zeitpunkt als ISO 8601 in Berliner Zeit, z. B. "2026-09-24T08:00:00".'),
      },
      ['what'],
    ),
  };
}

/**
 * Added to the description of `commit` for agents that can do no more than write when the time
 * comes. An action such as sending a mail has to go to a colleague through `hand_off` now; without
 * a suitable one, the agent promises a mere reminder. `commitText` reads this constant when it is
 * called, so it may stand below the function, but a call while this module is still loading would
 * throw.
 */
const ONLY_WRITES =
  'Zur Uhrzeit kannst du dem Nutzer nur schreiben. Soll dann etwas getan werden, etwa eine Mail verschickt, sagst du das nicht selbst zu: Gib die Bitte jetzt mit hand_off an einen passenden Kollegen, der sie zur Uhrzeit erledigt. Gibt es keinen, versprich nur, dass du den Nutzer dann daran erinnerst, und sag ihm, dass es erst auf sein Wort hin passiert.';
