/** The schema of the reception's structured answer, and the parser for proposed agents, which the CEO shares. */

import { EFFORTS, HARNESS_IDS, LEVELS } from '@norv/shared/records/agent';
import { AGES, CHARACTERS, GENDERS } from '@norv/shared/team/voice';

/**
 * The descriptions are instructions to the model, so editing them changes its behaviour. Limits
 * such as 40 characters for the name stand only in the text; the schema itself checks types, enums
 * and the maximum of three characters for a voice. `first_message` is required but may be empty,
 * which makes the model decide about it for each agent. Most optional fields have a meaning when
 * they are left out: no `harness` means claude, and no `department` means that the agent belongs
 * to none.
 */
export const AGENT_PROPOSAL_SCHEMA = {
  type: 'object',
  properties: {
    name: {
      type: 'string',
      description:
        'Höchstens 40 Zeichen. Steht im gemeinsamen Wissen ein Namensschema des Nutzers (etwa Rollenwort und Vorname), folge ihm genau; sonst ein kurzer deutscher Vorname. Eindeutig, nie der Name des Nutzers.',
    },
    role: {
      type: 'string',
      description: 'Ein Satz, höchstens 80 Zeichen: was der Agent für den Nutzer tut.',
    },
    description: {
      type: 'string',
      description:
        'Die Stellenbeschreibung; sie ist die Systemanweisung des Agenten. In der zweiten Person („Du …“), als Markdown, auf dem höchsten Niveau des Fachs, mit den Abschnitten „Rolle & Auftrag“, „Fachliche Expertise“ (Fachwissen, Standards, Normen und Gesetze, Begriffe, bewährtes Vorgehen, typische Fehler), „Zuständigkeiten“ (als Liste), „Arbeitsweise“ (Vorgehen, Quellen, Werkzeuge, Rhythmus), „Qualitätsmaßstab“ (woran man gute Arbeit erkennt, Kennzahlen), „Grenzen & Freigaben“ und „Ton“. 350–700 Wörter für einen einzelnen Agenten, 250–450 Wörter je Agent in einem Team. Übernimm jeden konkreten Fakt aus Gespräch und Datei, erfinde nichts, keine Floskeln.',
    },
    level: {
      type: 'string',
      enum: LEVELS,
      description: 'Die Vertrauensstufe: normalerweise L1, L0 bei Heiklem (Geld, Kunden, Recht).',
    },
    first_message: {
      type: 'string',
      description:
        'Der konkrete Auftrag als erste Nachricht an den neuen Agenten, in den Worten des Nutzers. Bei mehreren Vorschlägen nur für den Agenten, dem der Nutzer genau diesen Auftrag gegeben hat, sonst leer.',
    },
    harness: {
      type: 'string',
      enum: HARNESS_IDS,
      description:
        'Nur, wenn der Nutzer ausdrücklich Codex, GPT oder OpenAI (codex) oder Grok oder xAI (grok) will. Weggelassen heißt claude.',
    },
    voice_wish: {
      type: 'object',
      properties: {
        gender: { type: 'string', enum: GENDERS },
        age: { type: 'string', enum: AGES },
        character: { type: 'array', items: { type: 'string', enum: CHARACTERS }, maxItems: 3 },
        language: {
          type: 'string',
          description:
            'Sprachcode wie en, nur wenn der Nutzer für diesen Agenten eine andere Sprache will. Weggelassen heißt: die Hauptsprache.',
        },
      },
      required: ['gender', 'character'],
      description:
        'Wie der Agent im Anruf klingt: aus den Worten des Nutzers, sonst aus Name und Rolle (weiblicher Vorname: female; Buchhaltung: factual und calm; Kundenservice: friendly und warm). Nie die Kennung einer Stimme.',
    },
    department: {
      type: 'string',
      description:
        'id einer bestehenden Abteilung oder der key einer neuen aus departments. Weggelassen heißt: ohne Abteilung.',
    },
    leads: {
      type: 'boolean',
      description:
        'Leitet seine Abteilung (steht dort im Organigramm über den anderen). Höchstens einer je Abteilung und nur zusammen mit department.',
    },
    private: {
      type: 'boolean',
      description:
        'Nur wer den Agenten anlegt, sieht und nutzt ihn. Nur, wenn der Nutzer das sagt, sonst weglassen.',
    },
    incognito: {
      type: 'boolean',
      description:
        'Gespräche mit dem Agenten landen in keinem Gedächtnis, er lernt nichts daraus, und sie tauchen nicht in der Suche auf. Nur auf Wunsch des Nutzers, sonst weglassen.',
    },
  },
  required: ['name', 'role', 'description', 'level', 'first_message'],
};

/**
 * Only `response` is required, so plain advice is a complete answer and the other fields add cards
 * or a handover. New departments and agents are linked by key: `{ key: 'marketing' }` is the
 * target of a proposal with `department: 'marketing'`. `setting_changes` works with names instead,
 * for the agent as well as for the department, and `instructions` there replaces the whole job
 * description, so a partial text would lose the rest. That `forward_to` excludes proposals and
 * changes is stated only in its description; the schema accepts the combination.
 */
export const CONCIERGE_SCHEMA = {
  type: 'object',
  properties: {
    response: {
      type: 'string',
      description:
        'Die Nachricht an den Nutzer: deutsch, per du, Markdown erlaubt. Beim Beraten so lang wie nötig, aber höchstens etwa 250 Wörter, Rückfragen nummeriert. Mit Vorschlägen ein bis zwei Sätze ohne Liste: Die Karte zeigt die Einzelheiten.',
    },
    agent_proposals: {
      type: 'array',
      items: AGENT_PROPOSAL_SCHEMA,
      maxItems: 12,
      description:
        'Ein Agent, wenn der Nutzer eine Aufgabe beschreibt, die kein bestehender Agent abdeckt. Mehrere für ein Team, für mehrere Rollen oder eine Datei mit mehreren Aufgabenfeldern. Weglassen, wenn kein neuer Agent nötig ist.',
    },
    departments: {
      type: 'array',
      items: {
        type: 'object',
        properties: {
          key: {
            type: 'string',
            description: 'Kurzer Platzhalter wie marketing; darauf verweist department bei den Agenten.',
          },
          name: { type: 'string' },
          parent: {
            type: 'string',
            description:
              'id der bestehenden Abteilung, unter der die neue hängt. Weggelassen heißt: oberste Ebene.',
          },
        },
        required: ['key', 'name'],
      },
      maxItems: 8,
      description:
        'Neue Abteilungen, nur wenn der Nutzer Abteilungen will oder mehrere vorgeschlagene Agenten klar in Bereiche fallen, für die keine bestehende passt. Nie eine bestehende noch einmal.',
    },
    setting_changes: {
      type: 'array',
      items: {
        type: 'object',
        properties: {
          agent: { type: 'string', description: 'Der jetzige Name des Agenten.' },
          rationale: { type: 'string', description: 'Warum, in einem halben Satz.' },
          name: { type: 'string', description: 'Neuer Name, höchstens 40 Zeichen.' },
          role: { type: 'string', description: 'Neue Rolle, ein Satz.' },
          instructions: {
            type: 'string',
            description:
              'Die vollständige neue Stellenbeschreibung. Nur, wenn du den ganzen Text des Agenten vor dir hast.',
          },
          model: { type: 'string', description: 'Modell für Aufträge.' },
          chat_model: { type: 'string', description: 'Modell für den Chat.' },
          effort: { type: 'string', enum: EFFORTS },
          heartbeat: {
            type: 'string',
            description: 'Zum Beispiel: off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00',
          },
          level: {
            type: 'string',
            enum: LEVELS,
            description: 'Neue Vertrauensstufe, nur wenn der Nutzer es ausdrücklich will.',
          },
          department: {
            type: 'string',
            description: 'Name einer bestehenden Abteilung oder „Ohne Abteilung“.',
          },
        },
        required: ['agent'],
      },
      maxItems: 12,
      description:
        'Änderungen an bestehenden Agenten, die der Nutzer will: ein Eintrag je Agent, nur mit den Feldern, die sich ändern. Sie gelten erst, wenn der Nutzer die Karte bestätigt.',
    },
    remember: {
      type: 'array',
      items: {
        type: 'object',
        properties: {
          fact: { type: 'string', description: 'Ein kurzer Satz.' },
          rationale: { type: 'string', description: 'Warum, in einem halben Satz.' },
        },
        required: ['fact'],
      },
      maxItems: 5,
      description:
        'Dauerhafte Vorlieben oder Fakten über den Nutzer für das gemeinsame Wissen. Sie gelten für alle Agenten und für dich, etwa wie Agenten heißen sollen. Der Nutzer bestätigt sie auf einer Karte.',
    },
    forward_to: {
      type: 'string',
      description:
        'Name des bestehenden Agenten, zu dessen Rolle die Bitte passt; Norvd gibt ihm die Nachricht direkt weiter. Nie zusammen mit agent_proposals oder setting_changes.',
    },
  },
  required: ['response'],
};
