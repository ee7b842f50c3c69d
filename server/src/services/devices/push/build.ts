import type { PushSettings } from '@norv/shared/records/devices';
import { cutLine, type Entry, type PushData } from './entries.ts';
import type { PushMessage } from './expo.ts';
import { inQuietHours } from './quiet-hours.ts';

/** The most decisions, and the most notices, with a notification of their own. The digest has the further ones. */
const MAX_SINGLE = 3;
const BODY_MAX = 240;
/** The most entries that a digest of several senders quotes. */
const MAX_LINES = 3;

/** The parts of a notification that depend on its entries. */
interface Content {
  title: string;
  body: string;
  category?: string;
  data: PushData;
  isUrgent: boolean;
}

/**
 * The notifications that tell one device about the entries: one for each of the first three decisions and notices, and
 * one for all the rest. Does not change the entries, which may wait for other devices too.
 */
export function build(
  entries: readonly Entry[],
  token: string,
  settings: PushSettings,
  badge: number,
  now: Date,
): PushMessage[] {
  const isSilent = inQuietHours(settings.quietHours, now);
  const words = settings.content === 'hint' ? hintWords : fullWords;
  const decisions = entries.filter(isDecision).slice(0, MAX_SINGLE);
  const notices = entries.filter((entry) => entry.isNotice && !isDecision(entry)).slice(0, MAX_SINGLE);
  const rest = entries.filter((entry) => !decisions.includes(entry) && !notices.includes(entry));
  const contents = [
    ...decisions.map((entry) => decision(entry, words)),
    ...notices.map((entry) => summary([entry], words)),
  ];
  if (rest.length > 0) contents.push(summary(rest, words));
  return contents.map(({ title, body, category, data, isUrgent }) => ({
    to: token,
    title,
    body,
    badge,
    sound: isSilent ? null : 'default',
    interruptionLevel: isSilent ? 'passive' : isUrgent ? 'time-sensitive' : 'active',
    channelId: isUrgent ? 'urgent' : 'default',
    priority: isUrgent && !isSilent ? 'high' : 'normal',
    ...(category && { categoryId: category }),
    data,
  }));
}

/** The wording of notifications. Devices may ask for one without any content of messages, cards and files. */
interface Words {
  name: (entry: Entry) => string;
  file: (name: string) => string;
  decision: (entry: Entry) => string;
  single: (entry: Entry) => string;
  taskDone: (result: Entry, others: readonly Entry[]) => string;
  newsOfOne: (rest: readonly Entry[]) => string;
  newsOfSeveral: (rest: readonly Entry[], senders: readonly string[]) => string;
}

const fullWords: Words = {
  name: ({ who, topic }) => (topic ? `${who} · ${topic}` : who),
  file: (name) => `„${name}“`,
  decision: ({ text }) => text,
  single: ({ text }) => text,
  taskDone(result, others) {
    const closing = others.findLast(({ text }) => text)?.text;
    return `Ergebnis: ${result.text}${closing ? ` · ${closing}` : ''}`;
  },
  newsOfOne: (rest) => `${rest.length} Neuigkeiten · ${rest.slice(-1).map(textWithFiles).join()}`,
  newsOfSeveral(rest) {
    const lines = rest
      .slice(-MAX_LINES)
      .map((entry) =>
        entry.text ? `${fullWords.name(entry)}: ${textWithFiles(entry)}` : textWithFiles(entry),
      );
    // The number of all news comes first, because people would take the few quoted ones for all of them.
    if (rest.length > MAX_LINES) lines.unshift(`${rest.length} Neuigkeiten, zuletzt:`);
    return lines.join('\n');
  },
};

const HINT_NEWS = 'Hier gibt es Neues';

/** Names of people and agents are no content, but the titles that people give to rounds and pages are. */
const hintWords: Words = {
  name: ({ who, place }) => place ?? who,
  file: () => 'eine Datei',
  decision: ({ who, place }) => (place ? 'Hier wartet etwas auf dich' : `${who} braucht dich`),
  single: ({ who, place, text, files }) => {
    if (place) return HINT_NEWS;
    return files && !text ? '' : `${who} hat sich gemeldet`;
  },
  taskDone: ({ who, place }) => (place ? HINT_NEWS : `${who} ist fertig`),
  newsOfOne: (rest) => `${rest.length} Neuigkeiten`,
  newsOfSeveral: (_rest, senders) => `${senders.join(', ')} haben sich gemeldet`,
};

function decision(entry: Entry, words: Words): Content {
  const { category, data } = entry;
  return {
    title: words.name(entry),
    body: addFileCount(entry, words.decision(entry), words),
    category,
    data,
    isUrgent: true,
  };
}

/** One notification for all entries that get none of their own. */
function summary(rest: readonly Entry[], words: Words): Content {
  const [first] = rest;
  if (first && rest.length === 1) {
    const { category, data } = first;
    const body = cutLine(addFileCount(first, words.single(first), words), BODY_MAX);
    return { title: words.name(first), body, category, data, isUrgent: isDecision(first) };
  }
  const result = finishedTask(rest);
  return result ? taskDone(result, rest, words) : digest(rest, words);
}

/** The entry of a result card, if the others are only the messages that its agent sent with it; else null. */
function finishedTask(rest: readonly Entry[]): Entry | null {
  const [result, ...more] = rest.filter(({ data }) => data.cardType === 'result');
  if (!result || more.length > 0) return null;
  const belongs = (entry: Entry) =>
    (entry === result || entry.kind === 'message' || entry.kind === 'reply') &&
    entry.data.chatId === result.data.chatId &&
    entry.who === result.who;
  return rest.every(belongs) ? result : null;
}

function taskDone(result: Entry, rest: readonly Entry[], words: Words): Content {
  const withFiles = rest.filter(({ files }) => files);
  const count = withFiles.reduce((sum, { files }) => sum + (files?.count ?? 0), 0);
  const [first] = withFiles;
  const files = first?.files && { count, name: first.files.name };
  const others = rest.filter((entry) => entry !== result);
  return {
    title: words.name(result),
    body: cutLine(addFileCount({ ...result, files }, words.taskDone(result, others), words), BODY_MAX),
    category: result.category,
    data: { ...result.data, attachmentId: count === 1 ? first?.data.attachmentId : undefined },
    isUrgent: false,
  };
}

function digest(rest: readonly Entry[], words: Words): Content {
  const count = rest.length;
  const senders = [...new Set(rest.map(words.name))];
  const [sender, ...otherSenders] = senders;
  const [chatId, ...otherChats] = new Set(rest.map(({ data }) => data.chatId));
  const isUrgent = rest.some(isDecision);
  const isFromOne = sender !== undefined && otherSenders.length === 0;
  return {
    title: isFromOne ? sender : isUrgent ? `${count} Dinge brauchen dich` : 'Norvd',
    body: cutLine(isFromOne ? words.newsOfOne(rest) : words.newsOfSeveral(rest, senders), BODY_MAX),
    data: { norv: 1, kind: 'digest', count, ...(chatId && otherChats.length === 0 && { chatId }) },
    isUrgent,
  };
}

function isDecision({ kind }: Entry): boolean {
  return kind === 'decide';
}

function textWithFiles(entry: Entry): string {
  return addFileCount(entry, entry.text, fullWords);
}

function addFileCount({ who, files }: Entry, text: string, words: Words): string {
  if (!files) return text;
  const count = files.count > 1 ? `${files.count} Dateien` : words.file(files.name);
  return text ? `${text} · ${count}` : `${who} hat dir ${count} geschickt`;
}
