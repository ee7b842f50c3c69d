/**
 * The tool `public_link`. The file is read once, before the approval card is shown. The approval is valid for this
 * content only, and exactly these bytes are uploaded, even if the file changes meanwhile.
 */

import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import { fields, textOf } from '@norv/shared/json';
import { type PublicLinksConfig, publicLinksTarget } from '@norv/shared/public-links';
import { unsafeName, visible } from '@norv/shared/text';
import { schema, text } from '#base/mcp/schema.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { sha256Hex } from '#base/sha256.ts';
import { clockTimeText } from '#base/time/berlin-time.ts';
import type { Classification } from '#services/approval/policy/record.ts';
import { createPublicLink, limitText, PUBLIC_LINKS_OFF } from '../create.ts';
import type { PublicLinks, PublicLinksEngine } from '../index.ts';
import { type LinkFile, readLinkFile } from './read.ts';
import { PUBLIC_LINK_CHECK, PUBLIC_LINK_TOOL, type PublicLinkRun } from './run.ts';

const DESCRIPTION = [
  'Lädt eine Bild-, Ton-, Video- oder PDF-Datei aus deinem Auftragsordner in den Speicher des Besitzers und gibt eine kurze öffentliche https-URL mit Ablauf zurück — ',
  'für Dienste, die eine öffentliche URL verlangen statt einer Datei. Wer die URL hat, sieht die Datei bis zum Ablauf: Gib sie nur dort weiter, wo sie gebraucht wird, ',
  'und nicht in deine Antwort an den Nutzer. Braucht je nach Stufe deine Freigabe. Geht nur, wenn der Besitzer öffentliche Links eingeschaltet hat.',
].join('');

const PATH =
  'Pfad relativ zu deinem Auftragsordner (oder absolut darin), z. B. „attachments/bild.png“ oder „outputs/plakat.pdf“.';

const TERMS_CHANGED =
  'Speicher oder Gültigkeit der öffentlichen Links haben sich seit der Freigabe geändert — es gibt keinen Link. Ruf public_link noch einmal auf.';

const STOPPED = 'Der Aufruf wurde abgebrochen — es gibt keinen Link.';

const HASH_HEX = 32;

type Links = Pick<PublicLinks, 'status' | 'engine' | 'uploads'>;

export function publicLinkTool(engine: PublicLinksEngine, links: Links, run: PublicLinkRun): McpToolDef {
  return {
    name: PUBLIC_LINK_TOOL,
    description: DESCRIPTION,
    inputSchema: schema({ path: text(PATH) }),
    handler: async (args, { signal }) => {
      const path = textOf(args.path).trim();
      if (!path) return 'Kein Pfad angegeben.';
      const refusal =
        run.denied() ?? (links.status().enabled ? limitText(engine, run.taskId) : PUBLIC_LINKS_OFF);
      if (refusal) return refusal;
      const file = readLinkFile(engine, run, path);
      if ('refusal' in file) return file.refusal;

      const sha256 = contentHash(file.data);
      const { config } = links.status();
      const check = await run.check({ path, sha256 }, classify(config, file, sha256), signal);
      if (!check.allowed) return check.message;
      if (!hasSameTerms(config, links.status().config)) {
        const { agentId, taskId } = run;
        const data = { file: file.name, reason: TERMS_CHANGED };
        engine.store.audit(agentId, 'public_link.failed', taskId, data);
        return TERMS_CHANGED;
      }
      const approved = approvedFile(engine, run, { path, file, sha256 }, fields(check.input));
      if ('refusal' in approved) return approved.refusal;
      // Check again after each wait: a person may have joined the chat, or the run may have been stopped.
      const denied = () => (signal.aborted ? STOPPED : run.denied());
      return denied() ?? (await publish(engine, links, { ...run, denied }, approved, check.approved));
    },
  };
}

/** Whether a link would still go to the storage, and be valid for the time, that the approval card showed. */
function hasSameTerms(shown: PublicLinksConfig, current: PublicLinksConfig): boolean {
  return shown.minutes === current.minutes && publicLinksTarget(shown) === publicLinksTarget(current);
}

function classify(config: PublicLinksConfig, file: LinkFile, hash: string): Classification {
  const { minutes } = config;
  return {
    effect: 'publish',
    title: `„${shownName(file.name)}“ ${minutes} min öffentlich verlinken`,
    preview: {
      kind: 'fields',
      fields: [
        { name: 'Datei', value: shownName(file.rel) },
        { name: 'Größe', value: `${sizeText(file.data.length)} · ${file.mime}` },
        { name: 'Prüfsumme', value: `SHA-256 ${hash}… — verlinkt wird genau dieser Inhalt` },
        { name: 'Gültig', value: `${minutes} min — wer den Link hat, sieht die Datei bis dahin` },
        { name: 'Speicher', value: publicLinksTarget(config) },
      ],
    },
    grant: {
      key: PUBLIC_LINK_CHECK,
      label: 'Dateien öffentlich verlinken — in diesem Auftrag jede Datei',
      scopes: ['once', 'task'],
    },
  };
}

/** A direction or line break in a name could make the card read differently, so such characters are shown as escapes. */
function shownName(name: string): string {
  return unsafeName(name) ? visible(name) : name;
}

/**
 * Returns the approved file. A person may have changed the path on the card, but the content must have the approved
 * checksum.
 */
function approvedFile(
  engine: PublicLinksEngine,
  run: PublicLinkRun,
  asked: { path: string; file: LinkFile; sha256: string },
  input: Record<string, unknown>,
): LinkFile | { refusal: string } {
  const path = typeof input.path === 'string' ? input.path.trim() : asked.path;
  const file = path === asked.path ? asked.file : readLinkFile(engine, run, path);
  if ('refusal' in file) return file;
  const actual = file === asked.file ? asked.sha256 : contentHash(file.data);
  if (input.sha256 === actual) return file;

  const approved = textOf(input.sha256).trim().slice(0, HASH_HEX);
  engine.store.audit(run.agentId, 'public_link.failed', run.taskId, {
    ...{ file: file.name, reason: 'Prüfsumme passt nicht zur Freigabe', approved, actual },
  });
  return {
    refusal: `„${file.name}“ passt nicht zur Freigabe (Prüfsumme ${actual} statt ${approved || '—'}) — Norvd verlinkt nur genau den freigegebenen Inhalt. Ruf public_link noch einmal auf.`,
  };
}

/** Uploads the file and returns the answer for the agent. The address is written nowhere else. */
async function publish(
  { store }: PublicLinksEngine,
  links: Links,
  run: PublicLinkRun,
  { name, rel, mime, data }: LinkFile,
  approved: boolean,
): Promise<string> {
  const { agentId, taskId } = run;
  try {
    const denied = () => run.denied();
    const { url, expires, key, minutes } = await createPublicLink(links, {
      taskId,
      name,
      mime,
      data,
      denied,
    });
    const until = clockTimeText(new Date(expires));
    const input = { path: rel, key, expires, sha256: contentHash(data) };
    run.step(`„${name}“ ${minutes} min öffentlich verlinkt (bis ${until})`, input, approved);
    store.audit(agentId, 'public_link.created', taskId, { file: name, key, expires });
    const note = `Öffentlich bis ${expires} (${minutes} min), danach gelöscht. Nicht in deine Antwort an den Nutzer schreiben.`;
    return JSON.stringify({ url, expires, note });
  } catch (error) {
    const reason = errorText(error);
    store.audit(agentId, 'public_link.failed', taskId, { file: name, reason });
    return reason;
  }
}

function contentHash(data: Uint8Array): string {
  return sha256Hex(data).slice(0, HASH_HEX);
}
