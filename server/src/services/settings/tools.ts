/** The tools with which agents propose facts, changes and rules. Each one only posts a card. */

import { HARNESSES } from '@norv/shared/harness';
import { type Agent, EFFORTS, type Harness } from '@norv/shared/records/agent';
import { RULE_ACTIONS } from '@norv/shared/records/rules';
import { settingOptions } from '@norv/shared/setting-options';
import { MEMORY_SECTIONS } from '@norv/shared/team/memory-sections';
import { isUserId } from '@norv/shared/team/people';
import { oneOf, schema, type ToolText, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { proposeSettingTool } from './change.ts';
import type { SettingCardsEngine } from './index.ts';
import type { SettingLocation } from './post.ts';
import { forgetTool, rememberTool } from './remember.ts';
import { proposeRuleTool } from './rule.ts';
import { sanitizeAll } from './sanitize.ts';

/** The names of the tools. They need no approval, because a person decides the card. */
export const SETTING_TOOLS = ['remember', 'forget', 'propose_setting', 'propose_rule'] as const;

type SettingTool = (typeof SETTING_TOOLS)[number];

/** Returns a German answer for the agent. Refusals are answers as well, not errors. */
type Handler = (
  engine: SettingCardsEngine,
  agent: Agent,
  location: SettingLocation,
  args: Record<string, unknown>,
) => string;

const HANDLERS: Readonly<Record<SettingTool, Handler>> = {
  remember: rememberTool,
  forget: forgetTool,
  propose_setting: proposeSettingTool,
  propose_rule: proposeRuleTool,
};

/** The tools of a warm process outlive the turn, so each call reads the agent and the chat again. */
export function settingTools(
  engine: SettingCardsEngine,
  agentId: string,
  location: SettingLocation,
): McpToolDef[] {
  const { store } = engine;
  const texts = toolTexts(store.agent(agentId)?.harness ?? 'claude');
  // No rules from runs that outsiders may have triggered, because a rule can loosen approvals, and none from rounds,
  // where a rule would apply to several people.
  const mayProposeRule = !location.external && isUserId(store.principalOf(location.chatId));
  return SETTING_TOOLS.filter((name) => name !== 'propose_rule' || mayProposeRule).map((name) => ({
    name,
    ...texts[name],
    handler: async (args) => {
      const agent = store.agent(agentId);
      if (!agent) throw new Error('Agent nicht gefunden');
      return HANDLERS[name](engine, agent, location, sanitizeAll(args));
    },
  }));
}

const SCOPE = oneOf(
  ['person', 'agent', 'norv'],
  'person (Standard): über den Nutzer und seine Vorlieben, gilt für alle Agenten, aber nur für ihn. agent: für deine Arbeit, in deinen Chats mit allen; alle Menschen können es lesen, also nichts Persönliches. norv: Wissen, das alle Menschen teilen (z. B. Firmendaten), nur wenn es ausdrücklich für alle gemeint ist.',
);

function toolTexts(harness: Harness): Record<SettingTool, Omit<ToolText, 'name'>> {
  const models = HARNESSES[harness].models.map(({ id }) => id).join(', ');
  return {
    remember: {
      description:
        'Schlägt dem Nutzer einen dauerhaften Fakt fürs Gedächtnis vor (eine Zeile). Der Nutzer bestätigt per Karte — nichts wird still gespeichert.',
      inputSchema: schema(
        {
          fact: text('Ein kurzer Fakt in einem Satz, z. B. „Mails an Kunden immer auf Deutsch und per Sie.“'),
          scope: SCOPE,
          rationale: text('Warum (ein Halbsatz, z. B. „hast du eben gesagt“)'),
          section: oneOf(
            MEMORY_SECTIONS,
            'Nur bei scope person: der Abschnitt in den Notizen über den Nutzer, Standard „Sonstiges“.',
          ),
        },
        ['fact'],
      ),
    },
    forget: {
      description:
        'Schlägt vor, einen Eintrag aus dem Gedächtnis zu entfernen (falsch oder veraltet). Der Nutzer bestätigt per Karte.',
      inputSchema: schema(
        {
          fact: text('Der Eintrag (Wortlaut oder eindeutiger Teil davon)'),
          scope: oneOf(
            ['person', 'agent', 'norv'],
            'In welchem Gedächtnis er steht: person (Standard) das des Nutzers, agent deines, norv das gemeinsame.',
          ),
          rationale: text('Warum (ein Halbsatz)'),
        },
        ['fact'],
      ),
    },
    propose_setting: {
      description:
        'Schlägt dem Nutzer eine dauerhafte Änderung an dir selbst vor: Name, Rolle, Modell, Aufwand, Herzschlag, Stellenbeschreibung, eine verdichtete Fassung deines Gedächtnisses oder was du auf seinem Rechner darfst (Stufe, Apps, Ordner, Selbstständigkeit). Nur die Felder angeben, die sich ändern — bei Apps und Ordnern die KOMPLETTE neue Liste. Wirksam erst nach seinem Klick auf der Karte. Vertrauensstufe und Budget kann nur der Nutzer ändern.',
      inputSchema: schema(
        {
          rationale: text('Warum — ein Satz'),
          name: text('Neuer Name, höchstens 40 Zeichen'),
          role: text('Rolle in einem Satz'),
          model: text(`Modell für Aufträge: ${models}`),
          chat_model: text(`Modell für den Chat: ${models}`),
          effort: oneOf(EFFORTS, 'Wie gründlich du nachdenkst'),
          heartbeat: text(
            'Wie oft Norvd dich von selbst weckt, damit du nach Arbeit aus deiner Rolle schaust, mindestens 15 Minuten Abstand: off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00. Feste Aufgaben oder Nachrichten zu festen Zeiten gehören in propose_routine.',
          ),
          instructions: text('Der KOMPLETTE neue Text deiner Stellenbeschreibung (2. Person, an dich).'),
          memory: text(
            'Der KOMPLETTE neue Inhalt deines Gedächtnisses (eine Zeile pro Fakt, „- …“) — zum Verdichten/Aufräumen.',
          ),
          computer_use: oneOf(valuesOf('computerUse'), 'Was du auf seinem echten Rechner darfst'),
          computer_use_apps: text(
            'Komplette App-Liste, kommagetrennt (z. B. „Mail, Blender“), oder „*“ für alle Apps',
          ),
          computer_use_dirs: text('Komplette Ordner-Liste für die Shell, kommagetrennt (z. B. „~/Norv/3D“)'),
          computer_use_autonomy: oneOf(
            valuesOf('computerUseAutonomy'),
            'Wie oft du auf seinem Rechner fragst',
          ),
        },
        ['rationale'],
      ),
    },
    propose_rule: {
      description:
        'Schlägt eine dauerhafte Freigabe-Regel vor, wenn der Nutzer eine Vorliebe nennt, etwa „Mails an kunde.de zeigst du mir immer erst“ oder „Der Domain partner.de kannst du vertrauen“. ask: Norvd fragt ihn immer, auch im Autopilot. trust: Für dieses Ziel braucht es keine Karte mehr, aber nie für Löschen, Geld, Rechte, Live-Systeme und Rechtliches. Das Ziel ist eine Mail-Adresse oder eine Domain, Freemail-Anbieter nur als genaue Adresse. Ist das Ziel unklar („Kunden“), frag nach den Domains oder schlag eine Regel nach Wirkung vor. Wirksam erst nach seinem Klick auf der Karte.',
      inputSchema: schema(
        {
          action: oneOf(RULE_ACTIONS, 'ask = immer fragen, trust = vertrauen'),
          target: text('Adresse oder Domain; eine Domain gilt auch für Unterseiten und Subdomains'),
          effect: oneOf(
            ['internal', 'communicate', 'publish', 'modify-external'],
            'Nur „ask“ ohne Ziel oder zusätzlich: für diese Wirkung. communicate = Mitteilen',
          ),
          all_agents: {
            type: 'boolean',
            description: 'true (Standard) = für alle Agenten des Nutzers, false = nur für dich',
          },
          note: text('Der Satz des Nutzers in seinen Worten, höchstens 300 Zeichen'),
        },
        ['action'],
      ),
    },
  };
}

function valuesOf(field: string): string[] {
  return (settingOptions(field) ?? []).map(({ value }) => value);
}
