/** How a stored object is translated, by its old field names. Fields and words that are not listed stay unchanged. */
export type Shape = {
  /** Old to new names of fields. */
  f: Record<string, string>;
  /** Old to new words in the value of a field. If the value is a list, they apply to its elements. */
  v?: Record<string, Record<string, string>>;
  /** The names of the shapes of nested objects, by field. A name ending in `[]` stands for a list of such objects. */
  n?: Record<string, string>;
};

/** A union of object types. The field `d` tells them apart, and `u` has the shape for each of its values. */
export type UnionShape = { d: string; u: Record<string, Shape> };

const PROPOSAL_STATUS = {
  offen: 'open',
  übernommen: 'applied',
  abgelehnt: 'rejected',
  veraltet: 'outdated',
};

const GENDER = { weiblich: 'female', maennlich: 'male' };
const AGE = { jung: 'young', mittel: 'middle', reif: 'mature' };
const CHARACTER = {
  ruhig: 'calm',
  klar: 'clear',
  energisch: 'energetic',
  sachlich: 'factual',
  freundlich: 'friendly',
  tief: 'deep',
  hell: 'bright',
};

export const SHAPES: Record<string, Shape | UnionShape> = {
  Karte: {
    d: 'typ',
    u: {
      'agent-vorschlag': {
        f: { typ: 'type', vorschlag: 'proposal' },
        v: {
          typ: { 'agent-vorschlag': 'agent-proposal' },
          status: { offen: 'open', angenommen: 'accepted', verworfen: 'dismissed' },
        },
        n: { vorschlag: 'AgentVorschlag' },
      },
      'agent-angelegt': { f: { typ: 'type' }, v: { typ: { 'agent-angelegt': 'agent-created' } } },
      auftrag: { f: { typ: 'type', auftragId: 'taskId' }, v: { typ: { auftrag: 'task' } } },
      freigabe: {
        f: {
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
        v: {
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
        n: { vorschau: 'Vorschau' },
      },
      rueckfrage: {
        f: {
          typ: 'type',
          auftragId: 'taskId',
          frage: 'question',
          optionen: 'options',
          freitext: 'freeText',
          antwort: 'answer',
        },
        v: {
          typ: { rueckfrage: 'question' },
          status: { offen: 'open', beantwortet: 'answered', verfallen: 'expired' },
        },
      },
      ergebnis: {
        f: { typ: 'type', auftragId: 'taskId', titel: 'title', inhalt: 'content', dateien: 'files' },
        v: { typ: { ergebnis: 'result' }, status: { neu: 'new', gesehen: 'seen' } },
        n: { dateien: 'Karte(ergebnis).dateien[]', links: 'Karte(ergebnis).links[]' },
      },
      einstellung: {
        f: {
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
        v: {
          typ: { einstellung: 'setting' },
          art: { merken: 'remember', vergessen: 'forget', aendern: 'change' },
          status: PROPOSAL_STATUS,
        },
        n: { aenderungen: 'EinstellungAenderung[]' },
      },
      uebergabe: {
        f: {
          typ: 'type',
          richtung: 'direction',
          vonAgentId: 'fromAgentId',
          anAgentId: 'toAgentId',
          grund: 'reason',
        },
        v: { typ: { uebergabe: 'handoff' }, richtung: { ausgang: 'outgoing', eingang: 'incoming' } },
      },
      artefakt: {
        f: {
          typ: 'type',
          artefaktId: 'artifactId',
          titel: 'title',
          art: 'kind',
          aenderung: 'change',
          auftragId: 'taskId',
        },
        v: { typ: { artefakt: 'artifact' } },
      },
      zusage: {
        f: {
          typ: 'type',
          zusageId: 'commitmentId',
          ausloeser: 'trigger',
          auftragId: 'taskId',
          faellig: 'due',
          hinweis: 'hint',
        },
        v: {
          typ: { zusage: 'commitment' },
          ausloeser: { auftrag: 'task', zeit: 'time' },
          status: { offen: 'open', eingeloest: 'fulfilled', abgesagt: 'cancelled', verfallen: 'expired' },
        },
      },
      'app-anfrage': {
        f: {
          typ: 'type',
          auftragId: 'taskId',
          dienst: 'service',
          grund: 'reason',
          umfang: 'scope',
          treffer: 'match',
          verbindungId: 'connectionId',
          hinweis: 'hint',
        },
        v: {
          typ: { 'app-anfrage': 'app-request' },
          umfang: { lesen: 'read', alles: 'all' },
          status: { offen: 'open', erledigt: 'done', abgelehnt: 'rejected', verfallen: 'expired' },
        },
        n: { treffer: 'Karte(app-anfrage).treffer' },
      },
      anmeldung: {
        f: { typ: 'type', verbindungId: 'connectionId', grund: 'reason', agenten: 'agents' },
        v: {
          typ: { anmeldung: 'sign-in' },
          status: { offen: 'open', erledigt: 'done', verworfen: 'dismissed', verfallen: 'expired' },
        },
      },
      routine: {
        f: {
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
        v: { art: { nachricht: 'message' }, ausloeser: { zeit: 'time' }, status: PROPOSAL_STATUS },
      },
      'projekt-vorschlag': {
        f: {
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
        v: {
          typ: { 'projekt-vorschlag': 'project-proposal' },
          status: { offen: 'open', angelegt: 'created', abgelehnt: 'rejected' },
        },
      },
      'stimmen-vorschlag': {
        f: { typ: 'type', eintraege: 'entries', uebernommen: 'applied' },
        v: {
          typ: { 'stimmen-vorschlag': 'voices-proposal' },
          status: { offen: 'open', erledigt: 'done', verworfen: 'dismissed' },
        },
        n: { eintraege: 'Karte(stimmen-vorschlag).eintraege[]' },
      },
      anruf: {
        f: {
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
        v: { typ: { anruf: 'call' } },
        n: { abschrift: 'AbschriftZeile[]' },
      },
      uebernahme: {
        f: { typ: 'type', auftragId: 'taskId', grund: 'reason', notiz: 'note' },
        v: {
          typ: { uebernahme: 'takeover' },
          status: { offen: 'open', erledigt: 'done', verfallen: 'expired' },
        },
      },
    },
  },

  AgentVorschlag: {
    f: {
      rolle: 'role',
      beschreibung: 'description',
      stufe: 'level',
      budgetEurMonat: 'monthlyBudgetEur',
      ersteNachricht: 'firstMessage',
      stimmeWunsch: 'voiceWish',
    },
    n: { stimmeWunsch: 'StimmWunsch' },
  },
  Vorschau: {
    d: 'art',
    u: {
      mail: { f: { art: 'kind', konto: 'account', an: 'to', betreff: 'subject', antwortAuf: 'inReplyTo' } },
      datei: {
        f: { art: 'kind', pfad: 'path', inhalt: 'content', alt: 'old', neu: 'new' },
        v: { art: { datei: 'file' } },
      },
      text: { f: { art: 'kind' } },
      felder: {
        f: { art: 'kind', felder: 'fields' },
        v: { art: { felder: 'fields' } },
        n: { felder: 'Vorschau(felder).felder[]' },
      },
    },
  },
  'Vorschau(felder).felder': { f: { wert: 'value' } },
  'Karte(ergebnis).dateien': { f: { pfad: 'path' } },
  'Karte(ergebnis).links': { f: { titel: 'title' } },
  EinstellungAenderung: {
    f: { feld: 'field', alt: 'old', neu: 'new' },
    v: {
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
    d: 'art',
    u: {
      verbindung: {
        f: { art: 'kind', verbindungId: 'connectionId' },
        v: { art: { verbindung: 'connection' } },
      },
      katalog: { f: { art: 'kind' }, v: { art: { katalog: 'catalog' }, auth: { keine: 'none' } } },
      suche: { f: { art: 'kind', suche: 'search' }, v: { art: { suche: 'search' } } },
    },
  },
  'Karte(stimmen-vorschlag).eintraege': {
    f: { anbieter: 'provider', stimme: 'voice', stimmeName: 'voiceName', wunsch: 'wish' },
    n: { wunsch: 'StimmWunsch' },
  },
  StimmWunsch: {
    f: { geschlecht: 'gender', alter: 'age', charakter: 'character', sprache: 'language' },
    v: { geschlecht: GENDER, alter: AGE, charakter: CHARACTER },
  },
  AbschriftZeile: {
    f: { rolle: 'role', unterbrochen: 'interrupted', zeit: 'time' },
    v: { rolle: { mensch: 'human' } },
  },

  ErinnerungGenutzt: {
    f: { quelleTyp: 'sourceType', kopf: 'heading', zeit: 'time', erinnerungId: 'memoryEntryId' },
    v: {
      quelleTyp: {
        erinnerung: 'memory_entry',
        auftrag: 'task',
        artefakt: 'artifact',
        projektdatei: 'project_file',
        anhang: 'attachment',
      },
    },
  },
  PlanSchritt: { f: { erledigt: 'done' } },
  PushEinstellungen: {
    f: { stufe: 'level', inhalt: 'content', ruhe: 'quietHours' },
    v: {
      stufe: { alles: 'all', entscheiden: 'decisions', aus: 'off' },
      inhalt: { kurz: 'short', hinweis: 'hint' },
    },
    n: { ruhe: 'PushEinstellungen.ruhe' },
  },
  'PushEinstellungen.ruhe': { f: { von: 'from', bis: 'until' } },
  SkillDatei: {
    f: { pfad: 'path', inhalt: 'content', kodierung: 'encoding', ausfuehrbar: 'executable' },
  },
  VerbindungKonfig: {
    f: { optionen: 'options' },
    n: { optionen: 'VerbindungKonfig.optionen', options: 'VerbindungKonfig.optionen' },
  },
  'VerbindungKonfig.optionen': { f: { nur_lesen: 'read_only', projekt: 'project' } },
  SecretRef: { f: { schluessel: 'key', ort: 'location', praefix: 'prefix' } },

  // Voices on cards that were partly translated before, so their fields may have either name.
  VoicesEntry: {
    f: { anbieter: 'provider', stimme: 'voice', stimmeName: 'voiceName', wunsch: 'wish' },
    n: { wunsch: 'VoicesWish', wish: 'VoicesWish' },
  },
  VoicesWish: {
    f: { geschlecht: 'gender', alter: 'age', charakter: 'character', sprache: 'language' },
    v: {
      geschlecht: GENDER,
      gender: GENDER,
      alter: AGE,
      age: AGE,
      charakter: CHARACTER,
      character: CHARACTER,
    },
  },
};
