/** How a stored object is translated, by its old field names. Fields and words that are not listed stay unchanged. */
export type Shape = {
  /** Old to new names of fields. */
  fields: Record<string, string>;
  /** Old to new words in the value of a field. If the value is a list, they apply to its elements. */
  values?: Record<string, Record<string, string>>;
  /** The names of the shapes of nested objects, by field. A name ending in `[]` stands for a list of such objects. */
  nested?: Record<string, string>;
};

/** A union of object types. The field `discriminator` tells them apart, and `variants` has the shape for each of its values. */
export type UnionShape = { discriminator: string; variants: Record<string, Shape> };

/**
 * Shared by the `einstellung` and `routine` cards, which both list it for `status`, so an edit
 * here changes the result for both. Other cards keep their own lists because their words differ:
 * `agent-vorschlag` has `angenommen` and `verworfen`, and `projekt-vorschlag` has `angelegt`. A
 * key has to match the stored word letter for letter, here with the umlaut in `übernommen`;
 * spelled `uebernommen` it would not match, and the status would stay German. That other spelling
 * does occur below, but as the name of a field in `stimmen-vorschlag`, not as a status.
 */
const PROPOSAL_STATUS = {
  offen: 'open',
  übernommen: 'applied',
  abgelehnt: 'rejected',
  veraltet: 'outdated',
};

/**
 * Used by `StimmWunsch` for `geschlecht`, and by `VoicesWish` for both `geschlecht` and `gender`.
 * No new word is also an old one, so a value that is already English, such as `female`, matches no
 * key and stays as it is. `VoicesWish` depends on this, because its objects may be partly
 * translated. A new entry must keep the two sides apart in the same way. The key is written
 * `maennlich`, without an umlaut, unlike `übernommen` above.
 */
const GENDER = { weiblich: 'female', maennlich: 'male' };
/**
 * The meaning of a word depends on its field, which is why words are listed by field and not in
 * one common dictionary. Here `mittel` is an age and becomes `middle`, while the column
 * `agents.effort` in `tables.ts` turns the same word into `medium`. Merging the two lists would
 * give one of them the wrong word. As with the genders, no new word is also a key, so going over a
 * translated age again changes nothing.
 */
const AGE = { jung: 'young', mittel: 'middle', reif: 'mature' };
/**
 * `hell` is the German word for a light tone, hence `bright`; it is a key to look up and not an
 * English word that slipped in. By the rule for lists in `values`, a stored `['ruhig', 'tief']`
 * becomes `['calm', 'deep']`, and a single `'klar'` becomes `'clear'`. A word that someone entered
 * freely is not in the list and is kept. Both wish shapes share this object, so they can't drift
 * apart.
 */
const CHARACTER = {
  ruhig: 'calm',
  klar: 'clear',
  energisch: 'energetic',
  sachlich: 'factual',
  freundlich: 'friendly',
  tief: 'deep',
  hell: 'bright',
};

/**
 * Keys are the names that `nested` refers to, without the `[]`: `Karte(ergebnis).dateien[]` leads
 * to `Karte(ergebnis).dateien`. They are plain strings, so the type checker does not notice a
 * reference without an entry. Discriminators, variants and the keys of `values` use old names: `{
 * typ: 'auftrag', auftragId: 'a1' }` selects the variant `auftrag` and becomes `{ type: 'task',
 * taskId: 'a1' }`. A variant is listed even if its own word stays the same, as for `routine` or
 * `mail`, because its fields still need new names. Where a field may already be renamed, as in
 * `VerbindungKonfig` and `VoicesEntry`, `nested` has both names.
 */
export const SHAPES: Record<string, Shape | UnionShape> = {
  Karte: {
    discriminator: 'typ',
    variants: {
      'agent-vorschlag': {
        fields: { typ: 'type', vorschlag: 'proposal' },
        values: {
          typ: { 'agent-vorschlag': 'agent-proposal' },
          status: { offen: 'open', angenommen: 'accepted', verworfen: 'dismissed' },
        },
        nested: { vorschlag: 'AgentVorschlag' },
      },
      'agent-angelegt': { fields: { typ: 'type' }, values: { typ: { 'agent-angelegt': 'agent-created' } } },
      auftrag: { fields: { typ: 'type', auftragId: 'taskId' }, values: { typ: { auftrag: 'task' } } },
      freigabe: {
        fields: {
          typ: 'type',
          freigabeId: 'approvalId',
          auftragId: 'taskId',
          effekt: 'effect',
          titel: 'title',
          werkzeug: 'tool',
          eingabe: 'input',
          vorschau: 'preview',
          grund: 'reason',
          begruendung: 'rationale',
          geaendert: 'changed',
        },
        values: {
          typ: { freigabe: 'approval' },
          effekt: {
            lesen: 'read',
            intern: 'internal',
            mitteilen: 'communicate',
            veröffentlichen: 'publish',
            'ändern-extern': 'modify-external',
            löschen: 'delete',
            geld: 'money',
            rechte: 'permissions',
            produktion: 'production',
            rechtlich: 'legal',
          },
          status: { offen: 'open', freigegeben: 'approved', abgelehnt: 'rejected', verfallen: 'expired' },
        },
        nested: { vorschau: 'Vorschau' },
      },
      rueckfrage: {
        fields: {
          typ: 'type',
          auftragId: 'taskId',
          frage: 'question',
          optionen: 'options',
          freitext: 'freeText',
          antwort: 'answer',
        },
        values: {
          typ: { rueckfrage: 'question' },
          status: { offen: 'open', beantwortet: 'answered', verfallen: 'expired' },
        },
      },
      ergebnis: {
        fields: { typ: 'type', auftragId: 'taskId', titel: 'title', inhalt: 'content', dateien: 'files' },
        values: { typ: { ergebnis: 'result' }, status: { neu: 'new', gesehen: 'seen' } },
        nested: { dateien: 'Karte(ergebnis).dateien[]', links: 'Karte(ergebnis).links[]' },
      },
      einstellung: {
        fields: {
          typ: 'type',
          art: 'kind',
          ebene: 'scope',
          titel: 'title',
          begruendung: 'rationale',
          fakt: 'fact',
          aenderungen: 'changes',
          auftragId: 'taskId',
          geaendert: 'changed',
          hinweis: 'hint',
        },
        values: {
          typ: { einstellung: 'setting' },
          art: { merken: 'remember', vergessen: 'forget', aendern: 'change' },
          status: PROPOSAL_STATUS,
        },
        nested: { aenderungen: 'EinstellungAenderung[]' },
      },
      uebergabe: {
        fields: {
          typ: 'type',
          richtung: 'direction',
          vonAgentId: 'fromAgentId',
          anAgentId: 'toAgentId',
          grund: 'reason',
        },
        values: { typ: { uebergabe: 'handoff' }, richtung: { ausgang: 'outgoing', eingang: 'incoming' } },
      },
      artefakt: {
        fields: {
          typ: 'type',
          artefaktId: 'artifactId',
          titel: 'title',
          art: 'kind',
          aenderung: 'change',
          auftragId: 'taskId',
        },
        values: { typ: { artefakt: 'artifact' } },
      },
      zusage: {
        fields: {
          typ: 'type',
          zusageId: 'commitmentId',
          ausloeser: 'trigger',
          auftragId: 'taskId',
          faellig: 'due',
          hinweis: 'hint',
        },
        values: {
          typ: { zusage: 'commitment' },
          ausloeser: { auftrag: 'task', zeit: 'time' },
          status: { offen: 'open', eingeloest: 'fulfilled', abgesagt: 'cancelled', verfallen: 'expired' },
        },
      },
      'app-anfrage': {
        fields: {
          typ: 'type',
          auftragId: 'taskId',
          dienst: 'service',
          grund: 'reason',
          umfang: 'scope',
          treffer: 'match',
          verbindungId: 'connectionId',
          hinweis: 'hint',
        },
        values: {
          typ: { 'app-anfrage': 'app-request' },
          umfang: { lesen: 'read', alles: 'all' },
          status: { offen: 'open', erledigt: 'done', abgelehnt: 'rejected', verfallen: 'expired' },
        },
        nested: { treffer: 'Karte(app-anfrage).treffer' },
      },
      anmeldung: {
        fields: { typ: 'type', verbindungId: 'connectionId', grund: 'reason', agenten: 'agents' },
        values: {
          typ: { anmeldung: 'sign-in' },
          status: { offen: 'open', erledigt: 'done', verworfen: 'dismissed', verfallen: 'expired' },
        },
      },
      routine: {
        fields: {
          typ: 'type',
          titel: 'title',
          art: 'kind',
          ausloeser: 'trigger',
          takt: 'schedule',
          taktText: 'scheduleText',
          auchNachts: 'alsoAtNight',
          laeufeProTag: 'runsPerDay',
          begruendung: 'rationale',
          ersetzt: 'replaces',
          geaendert: 'changed',
          hinweis: 'hint',
        },
        values: { art: { nachricht: 'message' }, ausloeser: { zeit: 'time' }, status: PROPOSAL_STATUS },
      },
      'projekt-vorschlag': {
        fields: {
          typ: 'type',
          ziel: 'goal',
          elternId: 'parentId',
          leitung: 'lead',
          mitglieder: 'members',
          auftakt: 'kickoff',
          begruendung: 'rationale',
          projektId: 'projectId',
          zielChatId: 'targetChatId',
          geaendert: 'changed',
        },
        values: {
          typ: { 'projekt-vorschlag': 'project-proposal' },
          status: { offen: 'open', angelegt: 'created', abgelehnt: 'rejected' },
        },
      },
      'stimmen-vorschlag': {
        fields: { typ: 'type', eintraege: 'entries', uebernommen: 'applied' },
        values: {
          typ: { 'stimmen-vorschlag': 'voices-proposal' },
          status: { offen: 'open', erledigt: 'done', verworfen: 'dismissed' },
        },
        nested: { eintraege: 'Karte(stimmen-vorschlag).eintraege[]' },
      },
      anruf: {
        fields: {
          typ: 'type',
          dauerMs: 'durationMs',
          abschrift: 'transcript',
          unterbrechungen: 'interruptions',
          kostenEur: 'costEur',
          kostenGeschaetztEur: 'estimatedCostEur',
          stimme: 'voice',
          waehrend: 'during',
          zuruf: 'quickCall',
        },
        values: { typ: { anruf: 'call' } },
        nested: { abschrift: 'AbschriftZeile[]' },
      },
      uebernahme: {
        fields: { typ: 'type', auftragId: 'taskId', grund: 'reason', notiz: 'note' },
        values: {
          typ: { uebernahme: 'takeover' },
          status: { offen: 'open', erledigt: 'done', verfallen: 'expired' },
        },
      },
    },
  },

  AgentVorschlag: {
    fields: {
      rolle: 'role',
      beschreibung: 'description',
      stufe: 'level',
      budgetEurMonat: 'monthlyBudgetEur',
      ersteNachricht: 'firstMessage',
      stimmeWunsch: 'voiceWish',
    },
    nested: { stimmeWunsch: 'StimmWunsch' },
  },
  Vorschau: {
    discriminator: 'art',
    variants: {
      mail: {
        fields: { art: 'kind', konto: 'account', an: 'to', betreff: 'subject', antwortAuf: 'inReplyTo' },
      },
      datei: {
        fields: { art: 'kind', pfad: 'path', inhalt: 'content', alt: 'old', neu: 'new' },
        values: { art: { datei: 'file' } },
      },
      text: { fields: { art: 'kind' } },
      felder: {
        fields: { art: 'kind', felder: 'fields' },
        values: { art: { felder: 'fields' } },
        nested: { felder: 'Vorschau(felder).felder[]' },
      },
    },
  },
  'Vorschau(felder).felder': { fields: { wert: 'value' } },
  'Karte(ergebnis).dateien': { fields: { pfad: 'path' } },
  'Karte(ergebnis).links': { fields: { titel: 'title' } },
  EinstellungAenderung: {
    fields: { feld: 'field', alt: 'old', neu: 'new' },
    values: {
      feld: {
        rolle: 'role',
        modell: 'model',
        modellChat: 'chatModel',
        aufwand: 'effort',
        herzschlag: 'heartbeat',
        anweisungen: 'instructions',
        gedaechtnis: 'memory',
      },
    },
  },
  'Karte(app-anfrage).treffer': {
    discriminator: 'art',
    variants: {
      verbindung: {
        fields: { art: 'kind', verbindungId: 'connectionId' },
        values: { art: { verbindung: 'connection' } },
      },
      katalog: { fields: { art: 'kind' }, values: { art: { katalog: 'catalog' }, auth: { keine: 'none' } } },
      suche: { fields: { art: 'kind', suche: 'search' }, values: { art: { suche: 'search' } } },
    },
  },
  'Karte(stimmen-vorschlag).eintraege': {
    fields: { anbieter: 'provider', stimme: 'voice', stimmeName: 'voiceName', wunsch: 'wish' },
    nested: { wunsch: 'StimmWunsch' },
  },
  StimmWunsch: {
    fields: { geschlecht: 'gender', alter: 'age', charakter: 'character', sprache: 'language' },
    values: { geschlecht: GENDER, alter: AGE, charakter: CHARACTER },
  },
  AbschriftZeile: {
    fields: { rolle: 'role', unterbrochen: 'interrupted', zeit: 'time' },
    values: { rolle: { mensch: 'human' } },
  },

  ErinnerungGenutzt: {
    fields: { quelleTyp: 'sourceType', kopf: 'heading', zeit: 'time', erinnerungId: 'memoryEntryId' },
    values: {
      quelleTyp: {
        erinnerung: 'memory_entry',
        auftrag: 'task',
        artefakt: 'artifact',
        projektdatei: 'project_file',
        anhang: 'attachment',
      },
    },
  },
  PlanSchritt: { fields: { erledigt: 'done' } },
  PushEinstellungen: {
    fields: { stufe: 'level', inhalt: 'content', ruhe: 'quietHours' },
    values: {
      stufe: { alles: 'all', entscheiden: 'decisions', aus: 'off' },
      inhalt: { kurz: 'short', hinweis: 'hint' },
    },
    nested: { ruhe: 'PushEinstellungen.ruhe' },
  },
  'PushEinstellungen.ruhe': { fields: { von: 'from', bis: 'until' } },
  SkillDatei: {
    fields: { pfad: 'path', inhalt: 'content', kodierung: 'encoding', ausfuehrbar: 'executable' },
  },
  VerbindungKonfig: {
    fields: { optionen: 'options' },
    nested: { optionen: 'VerbindungKonfig.optionen', options: 'VerbindungKonfig.optionen' },
  },
  'VerbindungKonfig.optionen': { fields: { nur_lesen: 'read_only', projekt: 'project' } },
  SecretRef: { fields: { schluessel: 'key', ort: 'location', praefix: 'prefix' } },

  // Voices on cards that were partly translated before, so their fields may have either name.
  VoicesEntry: {
    fields: { anbieter: 'provider', stimme: 'voice', stimmeName: 'voiceName', wunsch: 'wish' },
    nested: { wunsch: 'VoicesWish', wish: 'VoicesWish' },
  },
  VoicesWish: {
    fields: { geschlecht: 'gender', alter: 'age', charakter: 'character', sprache: 'language' },
    values: {
      geschlecht: GENDER,
      gender: GENDER,
      alter: AGE,
      age: AGE,
      charakter: CHARACTER,
      character: CHARACTER,
    },
  },
};
