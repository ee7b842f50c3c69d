import type { Level } from '../records/agent.ts';

/** The description of a level for people. */
export interface LevelInfo {
  id: Level;
  name: string;
  text: string;
  /** Further rules and limits. */
  extra?: string;
}

export const LEVEL_INFO: readonly LevelInfo[] = [
  {
    id: 'L0',
    name: 'Beobachter',
    text: 'Liest nur. Jede Wirkung braucht deine Freigabe.',
    extra: 'Vergibt keine Aufträge und startet keine Runden.',
  },
  {
    id: 'L1',
    name: 'Assistent',
    text: 'Arbeitet in Norvd frei. Alles nach außen fragt dich.',
  },
  {
    id: 'L2',
    name: 'Kollege',
    text: 'Arbeitet in Norvd frei und ändert selbst etwas in deinen verbundenen Apps. Was an Menschen geht oder öffentlich wird, fragt dich.',
    extra:
      'Werkzeuge, die Norvd nicht kennt, etwa in eigenen Apps, fragen, bis du sie immer erlaubst. Legt zusätzlich selbst Aufträge an (Herzschlag, Runden). Bei Aufträgen von außen und aus dem Anruf fragt auch Extern-Ändern.',
  },
  {
    id: 'L3',
    name: 'Autopilot',
    text: 'Handelt auch nach außen selbst. Löschen, Geld, Rechte, Live-Systeme und Recht fragen immer.',
    extra:
      'Fragt trotzdem bei Mein Rechner, bei „immer fragen“ und im Anruf (dort gilt höchstens L2). Werkzeuge, die Norvd nicht kennt, etwa in eigenen Apps, fragen, bis du sie immer erlaubst.',
  },
];

/** Says in one or two sentences which actions agents of this level take without an approval. */
export function levelRights(level: Level): string {
  return LEVEL_INFO.find(({ id }) => id === level)?.text ?? '';
}

/** Returns all levels in one line, for the prompt of an agent that gives advice about them. */
export function levelsForPrompt(): string {
  const entries = LEVEL_INFO.map(({ id, name, text, extra }) => {
    return `${id} ${name} (${extra ? `${text} ${extra}` : text})`;
  });
  return `Vertrauensstufen: ${entries.join(' · ')}`;
}
