/**
 * The settings that Norvd reads from environment variables, for the manual. On an installed machine they stand in
 * `norv.env`. A test fails for a variable of the sources that is neither here nor in `INTERNAL`.
 */

interface Variable {
  /**
   * Must be spelled exactly as in the sources, because the test in `manual.test.ts` compares plain
   * strings. That test searches the source files as text, so a mention in a comment there counts
   * as well, while names declared as `const NORV_…` do not. When the last mention disappears from
   * the sources, the entry has to go too, or the test fails. The page puts the name into inline
   * code itself, so it stands here without backticks.
   */
  name: string;
  /** The default value as Markdown. Absent when there is none. */
  standard?: string;
  /** Markdown. */
  text: string;
}

/**
 * One topic of the page about environment variables. Groups appear there in the order of the
 * table, and grouping has no effect on the checks, which flatten all groups into one list of
 * names. A variable can therefore move to another group without any change elsewhere, apart from
 * generating the page again.
 */
interface VariableGroup {
  /**
   * Becomes a second-level heading. If the list below it is too long for one section, the rest
   * follows under the same title with `Weitere ` before it, so the title should also read well in
   * that form: `Relay` would continue as `Weitere Relay`. The search of the manual gives headings
   * the most weight, so the words chosen here influence which questions find this section.
   */
  title: string;
  /**
   * Printed in this order, one list item each. `listSections` in `pages.ts` fills a section while
   * the length so far plus that of the next item stays below 1,200 characters. After 1,100
   * characters, an item of 99 still fits, since 1,199 is below the limit, but one of 100 opens a
   * new section. An item is never split, so a single long text would make a section that is too
   * long by itself. A group without variables produces no heading at all.
   */
  variables: readonly Variable[];
}

/**
 * Only documentation: nothing here sets a default. The tests compare the names with the sources
 * but not `standard`, so a default that changes in the code must be changed here by hand. The page
 * joins the fields into one line: the entry of `NORV_PORT` becomes "- `NORV_PORT`: Port von Norvd.
 * Standard: `4317`." Hence `text` ends with a full stop and `standard` has none. Both go into the
 * page as they are, without the escaping that command texts get, so angle brackets and braces need
 * backticks here. After a change, `npm run docs` must write the page again, or its test fails.
 */
export const VARIABLES: readonly VariableGroup[] = [
  {
    title: 'Adresse, Port und Datenordner',
    variables: [
      {
        name: 'NORV_DATA_DIR',
        standard: '`~/.norv`, auf einem Server `/var/lib/norv`',
        text: 'Ordner mit allen Daten. Jedes laufende Norvd braucht einen eigenen.',
      },
      {
        name: 'NORV_HOST',
        standard: '`127.0.0.1`',
        text: 'Adresse, auf der Norvd lauscht. `0.0.0.0` steht für alle Adressen des Rechners.',
      },
      { name: 'NORV_PORT', standard: '`4317`', text: 'Port von Norvd.' },
      {
        name: 'NORV_MODE',
        standard: '`local`',
        text: '`server`: Jeder Browser muss gekoppelt werden, auch am Rechner selbst.',
      },
      {
        name: 'NORV_DIRECT_BASE_URL',
        text: 'Adresse, unter der Handys Norvd direkt erreichen, wenn Norvd sie nicht selbst findet.',
      },
      {
        name: 'NORV_LOCAL_HOSTS',
        text: 'Weitere Namen, unter denen dieser Rechner sich selbst aufruft, mit Komma getrennt.',
      },
    ],
  },
  {
    title: 'Sichtbarkeit des Servers',
    variables: [
      {
        name: 'NORV_VISIBILITY',
        standard: '`hidden`',
        text: '`open`, `hidden` oder `invisible`. Ändere sie mit `sudo norvd visibility`, damit auch Caddy davon erfährt.',
      },
      { name: 'NORV_DOMAIN', text: 'Domain des Servers. Der Assistent `sudo norvd setup` trägt sie ein.' },
      {
        name: 'NORV_TAILSCALE',
        standard: '`off`',
        text: '`on`: Der Server ist über Tailscale erreichbar und hat keinen Caddy.',
      },
      {
        name: 'NORV_TAILSCALE_BIN',
        standard: '`tailscale`',
        text: 'Pfad des Programms `tailscale`.',
      },
      {
        name: 'NORV_OPEN_PATHS',
        text: 'Pfade, die ein verborgener Server trotzdem beantwortet. Ändere sie mit `sudo norvd visibility --open`.',
      },
    ],
  },
  {
    title: 'Geräte koppeln und Benachrichtigungen',
    variables: [
      {
        name: 'NORV_SETUP_CODE',
        text: 'Koppelt das erste Gerät eines neuen Servers. Mindestens 12 Buchstaben und Ziffern.',
      },
      {
        name: 'NORV_PAIRING_CONFIRM',
        standard: '`on` auf einem Server, sonst `off`',
        text: 'Ob ein neues Gerät auf einem schon gekoppelten bestätigt werden muss.',
      },
      {
        name: 'NORV_SHOW_LINK',
        text: 'Mit irgendeinem Wert zeigt `norvd pair` den Link zum Koppeln auch als Text.',
      },
      { name: 'NORV_PUSH', standard: '`on`', text: '`off`: Handys bekommen keine Benachrichtigungen.' },
      { name: 'NORV_PUSH_URL', standard: 'Adresse von Expo', text: 'Wohin Benachrichtigungen gehen.' },
      {
        name: 'NORV_EXPO_TOKEN',
        text: 'Zugriffstoken für ein Expo-Projekt, das nur bestimmte Absender zulässt.',
      },
      {
        name: 'NORV_AUTH',
        standard: '`on`',
        text: '`off` lässt jeden ohne Kopplung als Besitzer herein. Nur für den Notfall; ein Server beachtet es nicht.',
      },
    ],
  },
  {
    title: 'Relay',
    variables: [
      {
        name: 'NORV_NOSTR',
        standard: '`on`',
        text: '`off`: Kein Relay. Geräte erreichen Norvd dann nur direkt.',
      },
      {
        name: 'NORV_RELAY_URL',
        standard: '`ws://127.0.0.1:7447`',
        text: 'Relay, mit dem Norvd sich verbindet.',
      },
      { name: 'NORV_RELAY_PUBLIC', text: 'Adresse desselben Relays, wie Geräte ihn erreichen.' },
      {
        name: 'NORV_RELAY_EXTERNAL',
        text: 'Fremder Relay für die Sichtbarkeit „unsichtbar“. `sudo norvd visibility invisible --relay` trägt ihn ein.',
      },
      { name: 'NORV_RELAY_GUARD', text: 'Öffentlicher Schlüssel des Wächters auf einem fremden Relay.' },
      { name: 'NORV_RELAY_PORT', standard: '`7447`', text: 'Port des eigenen Relays.' },
      {
        name: 'NORV_RELAY_DIR',
        standard: '`relay` im Datenordner',
        text: 'Ordner mit den Einstellungen des eigenen Relays.',
      },
      {
        name: 'NORV_RENDEZVOUS_RELAYS',
        text: 'Öffentliche Relays, über die die Desktop-App ein Handy findet, mit Komma getrennt.',
      },
    ],
  },
  {
    title: 'Modelle und Anmeldung',
    variables: [
      {
        name: 'NORV_RUNTIME',
        standard: 'Claude',
        text: '`mock`: gespielte Agenten ohne Modell, zum Ausprobieren.',
      },
      { name: 'NORV_CLAUDE_BIN', standard: '`claude`', text: 'Pfad oder Name der Claude-Kommandozeile.' },
      { name: 'NORV_MODEL', standard: '`sonnet`', text: 'Modell neuer Agenten. Der CEO hat sein eigenes.' },
      {
        name: 'NORV_CONCIERGE_MODEL',
        standard: '`haiku`',
        text: 'Modell für kleine Arbeiten im Hintergrund, etwa Chats benennen.',
      },
      { name: 'NORV_USD_EUR', standard: '`0.86`', text: 'Euro je US-Dollar, für die Kosten der Agenten.' },
      {
        name: 'NORV_CLAUDE_LOCATION',
        standard: '`auto`',
        text: '`container` oder `host`: wo Claude läuft. `auto` nimmt den Computer des Agenten, wenn das geht.',
      },
      {
        name: 'NORV_CLAUDE_KEEP_API_KEY',
        text: '`1`: Claude nimmt auch einen API-Key aus der Umgebung von Norvd.',
      },
      {
        name: 'NORV_CONTAINER_API_KEY',
        text: '`1`: Claude darf im Computer eines Agenten mit einem API-Key arbeiten.',
      },
      {
        name: 'NORV_LLM_UPSTREAM',
        standard: 'Adresse des Anbieters',
        text: 'Wohin Norvd die Anfragen von Claude aus Computern weiterleitet.',
      },
    ],
  },
  {
    title: 'Wartezeiten und Herzschlag',
    variables: [
      {
        name: 'NORV_WAIT_MIN',
        standard: '`10`',
        text: 'Minuten, die ein Agent auf deine Antwort wartet, bevor er pausiert.',
      },
      {
        name: 'NORV_WARM_CHAT_MIN',
        standard: '`10`',
        text: 'Minuten, die ein Chat nach einer Antwort startbereit bleibt. `0` schaltet das ab.',
      },
      {
        name: 'NORV_HEARTBEAT',
        standard: '`on`',
        text: '`off`: keine Erinnerungen, keine Routinen nach Zeit und keine Agenten, die die Uhr weckt.',
      },
      { name: 'NORV_HEARTBEAT_SEC', standard: '`60`', text: 'Sekunden zwischen zwei Herzschlägen.' },
    ],
  },
  {
    title: 'Computer der Agenten und Docker',
    variables: [
      {
        name: 'NORV_COMPUTER',
        standard: '`on`',
        text: '`off`: Agenten bekommen keine Computer, und Norvd fragt nie nach Docker.',
      },
      { name: 'NORV_DOCKER_BIN', standard: '`docker`', text: 'Pfad oder Name des Programms `docker`.' },
      {
        name: 'NORV_COMPUTER_IDLE_MIN',
        standard: '`20`',
        text: 'Minuten, nach denen ein unbenutzter Computer anhält.',
      },
      {
        name: 'NORV_COMPUTER_IMAGE',
        standard: 'selbst gebaut',
        text: 'Fertiges Image für die Computer, das geladen statt gebaut wird.',
      },
      {
        name: 'NORV_COMPUTER_DOCKER_ARGS',
        text: 'Weitere Optionen für `docker run`, mit Leerzeichen getrennt.',
      },
      {
        name: 'NORV_COMPUTER_USE',
        standard: '`on`',
        text: '`off`: Agenten bedienen den Mac nicht, auf dem Norvd läuft.',
      },
      {
        name: 'NORV_CHROMIUM_PATH',
        standard: 'installierter Chrome oder Edge',
        text: 'Browser, in dem Norvd die Seiten von Agenten prüft. Debians `chromium` findet es nur hierüber.',
      },
      {
        name: 'NORV_INSTANCE',
        standard: '`default`',
        text: 'Name, der die Computer mehrerer Norvd an einem Docker trennt.',
      },
    ],
  },
  {
    title: 'Wie Computer Norvd erreichen',
    variables: [
      {
        name: 'NORV_CONTAINER_URL',
        standard: 'findet Norvd selbst',
        text: 'Adresse, unter der die Computer der Agenten Norvd erreichen.',
      },
      {
        name: 'NORV_CONTAINER_HOSTS',
        text: 'Weitere Namen, unter denen Computer Norvd aufrufen, mit Komma getrennt.',
      },
      {
        name: 'NORV_CONTAINER_HOST_GATEWAY',
        standard: '`1` unter Linux, sonst `0`',
        text: 'Ob Docker den Computern den Namen des Rechners mitgibt.',
      },
      {
        name: 'NORV_CONTAINER_ENV',
        text: 'Variablen von Norvd, die auch in Computern gelten, mit Komma getrennt. Agenten können ihre Werte lesen.',
      },
    ],
  },
  {
    title: 'Spracherkennung und Gedächtnis',
    variables: [
      {
        name: 'NORV_OPENAI_URL',
        standard: 'Adresse von OpenAI',
        text: 'Wohin Sprachmemos, Anrufe und Stimmen gehen, wenn ein OpenAI-Key hinterlegt ist.',
      },
      { name: 'NORV_SPEECH_MODEL', standard: '`gpt-4o-transcribe`', text: 'Modell für Sprachmemos.' },
      { name: 'NORV_CALL_STT_MODEL', text: 'Modell für die Erkennung in Anrufen.' },
      { name: 'NORV_CALL_STT_URL', text: 'Eigener Dienst für die Erkennung in Anrufen.' },
      {
        name: 'NORV_OLLAMA_URL',
        standard: '`http://127.0.0.1:11434`',
        text: 'Ollama, mit dem das Gedächtnis auch findet, was mit anderen Worten gesagt wurde.',
      },
      {
        name: 'NORV_MEMORY_TIMEOUT_MS',
        standard: '`1500`',
        text: 'Millisekunden, nach denen die Suche im Gedächtnis nur noch nach Stichworten geht.',
      },
    ],
  },
  {
    title: 'Apps, Skills und Webhooks',
    variables: [
      {
        name: 'NORV_WEBHOOK_BASE_URL',
        standard: 'wie `NORV_OAUTH_BASE_URL`',
        text: 'Öffentliche Adresse in den Links von Webhooks, etwa `https://norv.example.org`.',
      },
      {
        name: 'NORV_OAUTH_BASE_URL',
        standard: 'Adresse im Browser',
        text: 'Wohin Anbieter nach der Anmeldung einer App zurückleiten.',
      },
      {
        name: 'NORV_OAUTH_DEFAULTS',
        standard: '`1`',
        text: '`0`: ohne die eingebauten Zugänge für Google und GitHub.',
      },
      {
        name: 'NORV_GOOGLE_OAUTH_CLIENT_ID',
        text: 'Eigener Google-Client für alle Google-Apps, zusammen mit `NORV_GOOGLE_OAUTH_SECRET`.',
      },
      { name: 'NORV_GOOGLE_OAUTH_SECRET', text: 'Geheimnis dieses Google-Clients.' },
      { name: 'NORV_GITHUB_OAUTH_CLIENT_ID', text: 'Eigene GitHub-App für die Anmeldung mit einem Code.' },
      {
        name: 'NORV_MCP_REGISTRY',
        standard: 'öffentliches Verzeichnis',
        text: 'Wo die Suche nach weiteren Apps fragt.',
      },
      {
        name: 'NORV_SKILLS_SH',
        standard: 'öffentliches Verzeichnis',
        text: 'Wo die Suche nach Skills fragt.',
      },
      {
        name: 'NORV_CLAUDE_SKILLS_DIR',
        standard: '`~/.claude/skills`',
        text: 'Ordner, aus dem du Skills der Claude-Kommandozeile übernehmen kannst.',
      },
    ],
  },
  {
    title: 'Backup und Master-Key',
    variables: [
      {
        name: 'NORV_BACKUP_TARGET',
        text: 'Restic-Repository, in das jedes Backup zusätzlich geht, etwa `sftp:name@host:/norv`.',
      },
      { name: 'NORV_BACKUP_PASSWORD', text: 'Passwort dieses Repositorys.' },
      {
        name: 'NORV_SECRETS_MASTER_KEY',
        standard: 'Datei `master.key` im Datenordner',
        text: 'Schlüssel des Tresors, 32 Bytes in Hex oder Base64.',
      },
      {
        name: 'NORV_SECRETS_MASTER_KEY_FILE',
        standard: '`master.key` im Datenordner',
        text: 'Datei mit dem Schlüssel des Tresors.',
      },
    ],
  },
  {
    title: 'Updates und Installation',
    variables: [
      {
        name: 'NORV_AUTO_UPDATE',
        standard: '`off`',
        text: '`on`: Ein Server installiert nachts, was es Neues gibt. Sonst meldet er es nur.',
      },
      { name: 'NORV_CHANNEL', standard: '`stable`', text: '`beta`: auch Vorabversionen.' },
      { name: 'NORV_RELEASES', standard: 'Server des Herstellers', text: 'Woher Updates kommen.' },
      {
        name: 'NORV_MINISIGN_PUB',
        standard: 'Schlüssel des Herstellers',
        text: 'Öffentlicher Schlüssel, mit dem Updates unterschrieben sein müssen.',
      },
      { name: 'NORV_VERSION', text: 'Installierte Version. `norvd update` ändert sie.' },
      {
        name: 'NORV_REGISTRY',
        standard: 'Registry des Herstellers',
        text: 'Woher ein Server die Container-Images lädt.',
      },
      {
        name: 'NORV_CONFIG',
        text: 'Datei `norv.env`, die der Befehl `norvd` liest, wenn sie woanders liegt.',
      },
      { name: 'NORV_ROOT', text: 'Ordner, in dem Norvd seine eigenen Dateien findet.' },
    ],
  },
  {
    title: 'Eigener Rechner als Knoten',
    variables: [
      { name: 'NORV_NODE_DIR', standard: '`~/.norv-node`', text: 'Ordner eines Knotens.' },
      { name: 'NORV_NODE_IMAGE', text: 'Image für die Computer auf diesem Knoten.' },
      { name: 'NORV_NODE_MCP_PORT', standard: '`4318`', text: 'Port, auf dem der Knoten Werkzeuge annimmt.' },
      {
        name: 'NORV_NODE_HELPER_PORT',
        standard: '`4319`',
        text: 'Port, auf dem der Knoten den Helfer für den Mac annimmt.',
      },
    ],
  },
];

/** Variables that Norvd sets for its own programs, that only developers and tests need, or that the setup keeps. */
export const INTERNAL: ReadonlySet<string> = new Set([
  // between the daemon, its containers and its children
  'NORV_AGENT_COLOR',
  'NORV_AGENT_NAME',
  'NORV_AGENT_ROLE',
  'NORV_CLAUDE_VERSION',
  'NORV_DOWNLOADS',
  'NORV_HELPER_TOKEN_FILE',
  'NORV_NODE_CONFIG',
  'NORV_RUN_SECRET',
  'NORV_VNC_SECRET',
  // written by the setup and never changed by hand
  'NORV_DATA_HOME',
  'NORV_GUARD_SK',
  'NORV_NORVD_PUB',
  'NORV_RELAY_DB_PASSWORD',
  'NORV_RELAY_SECRET',
  'NORV_ROLE',
  // names of entries in the vault
  'NORV_NOSTR_KEY',
  'NORV_PUBLIC_LINKS_SECRET',
  // for development and tests
  'NORV_APP_URL',
  'NORV_BROWSER_WRITES',
  'NORV_CODEX_BIN',
  'NORV_COMPUTER_IMAGE_DIR',
  'NORV_DEV',
  'NORV_GITHUB_DEVICE_URL',
  'NORV_GITHUB_TOKEN_URL',
  'NORV_GITHUB_USER_URL',
  'NORV_GOOGLE_API_BASE',
  'NORV_GOOGLE_OAUTH_ISSUER',
  'NORV_GROK_BIN',
  'NORV_SKILL_GIT_LOCAL',
  'NORV_URL',
]);
