/*
 * Builds the page for beginning a conversation: a header, a greeting, possible alerts, a composer,
 * waiting decisions and recent conversations. Whether the store's agents include the CEO decides
 * which chat the composer writes to and which texts appear. With a CEO the chat comes from
 * useFreshConversation, may be undefined at first and may be replaced later, so the composer is
 * rendered only while there is a chat. Sending does not leave the page directly: HeroComposer
 * remembers which chat received the message and opens it once no recording is running.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { isCeo } from '@norv/shared/team/people';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { type DragEvent, useEffect, useMemo, useRef, useState } from 'react';
import { formatShortDate } from '../../client/format.ts';
import { openChat } from '../../client/open-chat.ts';
import { recording } from '../../client/recording.ts';
import { navigate, routeHash } from '../../client/router.ts';
import { ceoChats, chatTopic } from '../../client/rules/chats.ts';
import { suggestionChips } from '../../client/rules/suggestions.ts';
import { skipNewMarker, useHasUnread } from '../../client/seen.ts';
import {
  selectNeedsYou,
  useCostsVisible,
  useIsOwner,
  useMyUserId,
  useOwnerName,
} from '../../client/selectors.ts';
import { useSharedValue } from '../../client/shared-value.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { CeoFigure } from '../../figures/agent-figure.tsx';
import { openMemoryImport } from '../../settings/profile/import/open.ts';
import { openSettings } from '../../shell/settings-page.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { cx } from '../../ui/cx.ts';
import { Avatar } from '../../ui/display/avatar.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { KeyRoundIcon, PhoneIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { useIsMock } from '../../widgets/harness/mock.ts';
import { ErrorNote, PageHeader } from '../../widgets/page.tsx';
import { SectionLabel } from '../../widgets/panel.tsx';
import { attachmentQueue, useAttachmentQueue } from '../attachments/queue.ts';
import { Composer } from '../composer/composer.tsx';
import { AgentChoice } from './agent-choice.tsx';
import { DecisionsBanner } from './decisions-banner.tsx';
import { lastMessageText } from './last-message-text.ts';
import { useFreshConversation } from './use-fresh-conversation.ts';

/**
 * Matches the three columns of the wide grid in Recent, so the cards fill at most one row there.
 */
const LISTED = 3;

/**
 * The start screen beside the chat list while no chat is open. The first message begins a conversation with the CEO,
 * or is sent to the main chat when there is no CEO and the reception answers.
 */
export function CeoStart() {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  // The shared emptyList keeps the same reference while app is not loaded; a new array on each
  // render would make the memo below recompute each time.
  const chats = useAppStore<readonly Chat[]>(({ app }) => app?.chats ?? emptyList);
  const ceo = agents.find(({ id }) => isCeo(id));
  // Called with or without a CEO, as hooks must be. Without one it requests nothing and its chat
  // is undefined.
  const fresh = useFreshConversation(ceo);
  // With a CEO there is no fallback to the main chat: until the fresh conversation arrives, chat
  // is undefined and no composer is shown.
  const chat = ceo ? fresh.chat : chats.find(({ type }) => type === 'norv');
  // The conversation in the composer is left out, so that it is neither listed under Recent nor
  // counted as an earlier one. If ceoChats returns a, b and the fresh f, then a and b remain.
  // While there is no fresh chat, its id is undefined and nothing is removed.
  const conversations = useMemo(
    () => ceoChats(chats).filter(({ id }) => id !== fresh.chat?.id),
    [chats, fresh.chat],
  );
  // Also true for an empty list, because every() holds when there is nothing to test.
  const isAlone = agents.every(({ id }) => isCeo(id));
  // The order of the tests matters: isAlone is true as well when the CEO is the only agent, so the
  // CEO is tested first. Without a CEO, a main chat gives 'reception'. Without that either, an
  // empty list gives 'nobody' and a list with one other agent gives 'agents'.
  const partner = ceo ? 'ceo' : chat ? 'reception' : isAlone ? 'nobody' : 'agents';

  // While somebody takes a photo, another conversation may take the place of this one.
  const latest = useRef(chat);
  // Updated on each render, so that a callback created in an earlier render still reaches the
  // current chat instead of the one it was created with.
  latest.current = chat;

  // Queues files for the chat that is current at the moment of the call, whether they were dropped
  // on the page or come from the composer. Without a chat nothing is queued.
  function addFiles(files: Iterable<File>): void {
    if (!latest.current) return;
    const { add } = attachmentQueue(latest.current.id);
    // The files are added without waiting for one another. A file without a name is queued as
    // 'datei'.
    for (const file of files) void add(file, { name: file.name || 'datei' });
  }

  // Earlier conversations change the layout: with at least one, suggestions appear as chips, less
  // height is reserved and the Recent list follows. With none, they appear as cards, which get the
  // larger minimum height.
  return (
    <>
      <PageHeader
        title={
          !ceo
            ? RECEPTION_NAME
            : ceo.name === 'CEO'
              ? 'Neues Gespräch mit dem CEO'
              : `Neues Gespräch mit ${ceo.name}`
        }
        subtitle={
          ceo && 'eigene Sitzung · kennt das gemeinsame Gedächtnis, Vorlieben und den Stand des Teams'
        }
        actions={
          <>
            {conversations.length > 0 && (
              <Button onClick={() => navigate({ section: 'ceo' })}>Alle Gespräche</Button>
            )}
            {ceo && (
              <IconButton
                label={`${ceo.name} anrufen`}
                onClick={() => navigate({ section: 'call', id: ceo.id })}
              >
                <PhoneIcon aria-hidden />
              </IconButton>
            )}
          </>
        }
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: files can be dropped anywhere; the button for them stands in the composer */}
      <div
        className="min-h-0 flex-1 overflow-auto"
        onDragOver={acceptFiles}
        onDrop={(event) => {
          // Tested again on the drop itself, so dragged text or links keep the browser's own
          // behaviour and never reach addFiles.
          if (acceptFiles(event)) addFiles(event.dataTransfer.files);
        }}
      >
        <div className="mx-auto flex min-h-full w-full max-w-3xl flex-col items-center justify-center px-4 py-10 md:px-6">
          <Avatar size="xl" shape="bare" className="mb-5 [--edge:6rem]">
            <CeoFigure thinking={chat?.running ?? false} disc />
          </Avatar>
          <Greeting hasCeo={ceo !== undefined} text={INVITATIONS[partner]} />
          <LoginAlert ceo={ceo} />
          <ErrorNote text={fresh.error} className="mb-4 w-full" />
          {/* The height is reserved until the conversation has been created. */}
          <div className={cx('w-full', conversations.length > 0 ? 'min-h-42' : 'min-h-56.5')}>
            {chat && (
              <HeroComposer chat={chat} ceo={ceo} addFiles={addFiles} asChips={conversations.length > 0} />
            )}
            {partner === 'agents' && <AgentChoice agents={agents} chats={chats} />}
          </div>
          <DecisionsBanner />
          {isAlone && (
            <Button variant="link" className="mt-4" onClick={openMemoryImport}>
              Gedächtnis aus ChatGPT, Claude & Co. übernehmen
            </Button>
          )}
          {conversations.length > 0 && <Recent conversations={conversations} ceoName={ceo?.name} />}
        </div>
      </div>
    </>
  );
}

/** Allows dropping when the dragged data contains files, and returns whether it does. */
function acceptFiles(event: DragEvent): boolean {
  // Looks at the types because browsers do not reveal the files themselves until the drop. Dragged
  // text, for example, lists 'text/plain' but not 'Files' and gives false.
  if (!event.dataTransfer.types.includes('Files')) return false;
  // Needed for both events: without it on dragover the browser does not allow the drop, and
  // without it on drop it may open the file in place of the page.
  event.preventDefault();
  return true;
}

/** Introduction texts, by who answers. Only the owner can write to the reception. */
const INVITATIONS = {
  ceo: 'Dein CEO berät, recherchiert und stellt dein Team zusammen.',
  reception:
    'Beschreib in einem Satz, was erledigt werden soll. Norvd schlägt einen passenden Agenten vor — du bestätigst mit einem Tap.',
  agents: 'Such dir aus, wem du schreiben willst.',
  nobody: 'Noch ist niemand da. Sobald der Besitzer einen Agenten mit dem Team teilt, findest du ihn hier.',
};

/**
 * The heading depends on the name first. With a name, both of its lines are the same whoever
 * answers; without one, the CEO or the reception introduces itself and asks its own question.
 */
function Greeting({ hasCeo, text }: { hasCeo: boolean; text: string }) {
  // Takes the first word of the name: ' Mia Muster ' becomes 'Mia'. Without trim, the leading
  // space would make the first part empty. With no name, split returns one empty string, which
  // counts as no name below.
  const [firstName] = (useOwnerName() ?? '').trim().split(/\s+/);
  // Don't ask for the person's name here: the reception cannot store it and would propose an agent instead.
  const question = hasCeo ? 'Wie heißt du — und woran arbeiten wir?' : 'Wen brauchst du?';
  return (
    <div className="mb-7 text-center">
      <h2 className="text-title font-semibold text-balance sm:text-hero">
        <span className="block">
          {firstName ? `Hallo ${firstName},` : `Hallo, ich bin ${hasCeo ? 'dein CEO' : RECEPTION_NAME}.`}
        </span>
        {firstName ? 'woran arbeiten wir heute?' : question}
      </h2>
      <p className="mx-auto mt-2.5 max-w-lg text-read text-pretty text-text-3">{text}</p>
    </div>
  );
}

/**
 * Tells the owner that the agents answer without a model. Asks to sign in to Claude when the CEO or the reception
 * cannot answer without it.
 */
function LoginAlert({ ceo }: { ceo: Agent | undefined }) {
  // Compared with true, so that the alert does not flash up while app is still undefined.
  const missing = useAppStore(({ app }) => app?.runtime.claudeLoginMissing === true);
  const isOwner = useIsOwner();
  const isMock = useIsMock();
  // Tested before the missing login, so the owner sees this notice instead of the request to sign
  // in, not both.
  if (isMock && isOwner) {
    return (
      <Alert
        icon={<KeyRoundIcon aria-hidden />}
        title="Noch ohne Modell"
        className="mb-4 w-full"
        action={
          <Button size="sm" onClick={() => openSettings('models')}>
            So geht’s
          </Button>
        }
      >
        Deine Agenten antworten nur zur Probe. Für echte Arbeit brauchen sie Claude.
      </Alert>
    );
  }
  // For the owner, a CEO on another harness does not need the Claude login, so nothing is shown.
  // Without a CEO the harness plays no part, and the missing login alone decides.
  if (!missing || (ceo && ceo.harness !== 'claude' && isOwner)) return null;
  return (
    <Alert
      tone="waiting"
      icon={<KeyRoundIcon aria-hidden />}
      title="Erst Claude verbinden"
      className="mb-4 w-full"
      action={
        <Button size="sm" onClick={() => openSettings('models')}>
          Claude verbinden
        </Button>
      }
    >
      {ceo ? 'Dein CEO' : RECEPTION_NAME} arbeitet mit Claude. Gib auf deinem eigenen Rechner im Terminal{' '}
      <code className="font-mono text-label">claude setup-token</code> ein, und hinterlege das Token, das dann
      erscheint.
    </Alert>
  );
}

interface HeroComposerProps {
  /**
   * Required here: CeoStart renders the composer only once it has a chat.
   */
  chat: Chat;
  /**
   * Undefined when the reception answers. The composer then gets no suggestions.
   */
  ceo: Agent | undefined;
  addFiles: (files: Iterable<File>) => void;
  asChips: boolean;
}

/**
 * Wraps the composer for the start page and opens the chat after the first message has been sent.
 */
function HeroComposer({ chat, ceo, addFiles, asChips }: HeroComposerProps) {
  const suggestions = useSuggestions();
  const isRecording = useSharedValue(recording);
  // The id that onSent reported, not the chat prop: the prop may change to another conversation
  // while opening is still being held back.
  const [sentTo, setSentTo] = useState<string>();
  useEffect(() => {
    // Opening the chat leaves this page, which would end a running voice memo. Because isRecording
    // is a dependency, the effect runs again when the recording stops and opens the chat then.
    if (sentTo === undefined || isRecording) return;
    skipNewMarker(sentTo);
    openChat(sentTo);
  }, [sentTo, isRecording]);
  // The attachments are looked up by chat.id, so when another conversation takes the place of this
  // one, the composer shows the files queued for that one.
  return (
    <Composer
      hero
      chat={chat}
      agent={ceo}
      running={chat.running ?? false}
      drafts={useAttachmentQueue(chat.id)}
      addFiles={addFiles}
      suggestions={ceo && suggestions}
      suggestionStyle={asChips ? 'chips' : 'cards'}
      onSent={({ chatId }) => setSentTo(chatId)}
    />
  );
}

/**
 * Collects what the suggestions depend on and recomputes them when one of these values changes.
 * Until app has loaded, the result is an empty list.
 */
function useSuggestions() {
  const app = useAppStore((state) => state.app);
  // Selects the number rather than the list, so the memo compares it by value.
  const decisions = useAppStore((state) => selectNeedsYou(state).length);
  // When costs are hidden, monthEur is passed as 0, so no suggestion can reveal the real amount.
  const costs = useCostsVisible();
  const myId = useMyUserId();
  // Tasks without a requester stay in. For user u1, tasks requested by u1 or by nobody are passed
  // on, and those of u2 are dropped.
  return useMemo(
    () =>
      app
        ? suggestionChips({
            agents: app.agents,
            chats: app.chats,
            // Only their own person can get tasks going again that wait for a decision.
            tasks: app.tasks.filter(({ requestedBy }) => !requestedBy || requestedBy === myId),
            projects: app.projects ?? [],
            decisions,
            monthEur: costs ? app.costs.monthEur : 0,
          })
        : [],
    [app, decisions, costs, myId],
  );
}

/**
 * Expects at least one conversation and keeps the given order, showing the first three. The link
 * counts all of them when there are several: five give 'Alle 5 →', a single one gives 'Alle →'.
 */
function Recent({ conversations, ceoName }: { conversations: readonly Chat[]; ceoName: string | undefined }) {
  const hasUnread = useHasUnread();
  return (
    <section className="@container mt-10 w-full">
      <div className="mb-2.5 flex items-baseline justify-between gap-4">
        <SectionLabel>Weiter, wo du warst</SectionLabel>
        <a href={routeHash({ section: 'ceo' })} className="text-label text-text-3 hover:text-text">
          Alle {conversations.length > 1 && `${conversations.length} `}→
        </a>
      </div>
      <div className="grid gap-2 @xl:grid-cols-3">
        {conversations.slice(0, LISTED).map((chat) => {
          // The hook above is called once and returns this test, because a hook must not be called
          // inside the loop.
          const isNew = hasUnread(chat);
          return (
            <a
              key={chat.id}
              href={routeHash({ section: 'chats', id: chat.id })}
              className="flex min-w-0 flex-col gap-1 rounded-card border border-line bg-raised px-3.5 py-3 transition-colors hover:border-line-strong"
            >
              <span className="flex items-center gap-2">
                {isNew && <StatusDot tone="accent" size="sm" title="neu" />}
                <span
                  className={`min-w-0 flex-1 truncate text-ui ${isNew ? 'font-semibold' : 'font-medium'}`}
                >
                  {chatTopic(chat)}
                </span>
                {chat.lastMessage && (
                  <time className="flex-none text-label text-text-3">
                    {formatShortDate(chat.lastMessage.created)}
                  </time>
                )}
              </span>
              <span className="line-clamp-2 text-label text-text-3">{lastMessageText(chat, ceoName)}</span>
            </a>
          );
        })}
      </div>
    </section>
  );
}
