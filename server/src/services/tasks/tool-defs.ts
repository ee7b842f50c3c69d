/** Names and definitions of the tools that task runs and chat turns share. */

/** The harness's own tools in a task's run. */
export const WORK_TOOLS = ['WebSearch', 'WebFetch', 'Read', 'Write', 'Edit', 'Glob', 'Grep'];

/** The tool with which an agent passes a person's words to a task. */
export const CONTINUE_TASK_TOOL = 'continue_task';

/** The tool that an agent calls before each click with an effect. */
export const ANNOUNCE_DEF = {
  name: 'announce',
  description:
    'Kündigt eine Wirkung an, die du gleich im Browser auslöst (Absenden, Kaufen, Posten, Löschen, Termin buchen …). PFLICHT vor jedem solchen Klick. Norvd holt bei Bedarf die Freigabe des Nutzers ein; erst bei „freigegeben“ darfst du klicken.',
  inputSchema: {
    type: 'object',
    properties: {
      effect: {
        type: 'string',
        enum: [
          'communicate',
          'publish',
          'modify-external',
          'delete',
          'money',
          'permissions',
          'production',
          'legal',
          'internal',
        ],
      },
      title: {
        type: 'string',
        description: 'Ein Satz, z. B. „Bestellung über 49,90 € bei Hetzner absenden“',
      },
      wording: {
        type: 'string',
        description: 'Exakt, was passiert: Empfänger, Text, Betrag, Formularinhalt.',
      },
    },
    required: ['effect', 'title', 'wording'],
  },
};

/** The tool with which an agent asks the person to take over its screen. */
export const TAKEOVER_DEF = {
  name: 'request_takeover',
  description:
    'Bittet den Nutzer, kurz deinen Bildschirm zu übernehmen — für Login, Passwort, 2FA-Code, Captcha oder Zahlungsdaten. Frag NIE im Chat nach Passwörtern. Wartet, bis er zurückgibt.',
  inputSchema: {
    type: 'object',
    properties: {
      reason: {
        type: 'string',
        description: 'Was er tun soll, z. B. „Bitte bei lexoffice einloggen (2FA)“',
      },
    },
    required: ['reason'],
  },
};
