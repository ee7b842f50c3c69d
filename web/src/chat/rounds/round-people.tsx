/*
 * Lists the people of a round, lets the owner add or remove them, and lets a member leave. The
 * rows come straight from the chat's group, and no action edits them here: it calls the api, and
 * the list changes once the chat passed in does. A failed call ends in a toast. Adding, removing
 * and leaving each ask first, in a dialog that states what follows.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { GroupPerson } from '@norv/shared/records/round';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { chatUserId, isMultiPersonChat } from '../../client/rules/chats.ts';
import { personOf } from '../../client/rules/rounds.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { PlusIcon, XIcon } from '../../ui/icons.ts';
import { AlertDialog } from '../../ui/layers/alert-dialog.tsx';
import { DropdownMenu, MenuHeading, MenuItem } from '../../ui/layers/menu.tsx';
import { ConfirmButton } from '../../widgets/forms/confirm-button.tsx';
import { SectionLabel } from '../../widgets/panel.tsx';
import { InitialsAvatar, loadPeople, type Person, usePeople } from '../../widgets/records/people.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { WhatEnds } from '../../widgets/what-ends.tsx';
import { READS_ALL } from './add-agent-menu.tsx';

/** The people in a round, with the owner's actions to add and remove them. */
export function RoundPeople({ chat, isOwner }: { chat: Chat; isOwner: boolean }) {
  // A chat without a group is treated as one with no people, so the list is empty instead of
  // failing.
  const people = chat.group?.people ?? [];
  return (
    <section className="grid gap-1">
      <SectionLabel className="mb-1">Menschen</SectionLabel>
      <ul>
        {people.map((person) => (
          <PersonRow key={person.userId} chat={chat} person={person} isOwner={isOwner} />
        ))}
      </ul>
      {isOwner && <AddPerson chat={chat} />}
      {isMultiPersonChat(chat) && (
        <p className="mt-1 text-label text-pretty text-text-3">
          Hier kennen die Agenten nur, was in der Runde steht — nichts aus euren Einzelchats.
        </p>
      )}
    </section>
  );
}

/**
 * Both actions require the role 'member', so a row with the role 'owner' offers neither. The owner
 * gets the removal on members' rows, and a member gets the button to leave on their own row.
 */
function PersonRow({ chat, person, isOwner }: { chat: Chat; person: GroupPerson; isOwner: boolean }) {
  const myId = useMyUserId();
  const { userId, name, role } = person;
  // Compared by id, because a name can be empty and two people can share one.
  const me = userId === myId;
  // Creating this element requests nothing by itself: WhatEnds receives a function to call. The
  // same element serves the dialogs for removing and for leaving.
  const whatEnds = <WhatEnds load={() => api.groupPersonLosses(chat.id, userId)} />;
  // Used for both removing and leaving. Leaving is the removal of one's own id, which is what
  // userId holds on that row.
  const takeOut = () => void api.removeGroupPerson(chat.id, userId).catch(toastError);
  return (
    <li className="ui-reveals ui-row min-h-11 items-center gap-x-2.5">
      <InitialsAvatar name={name} className="rounded-full" />
      <div className="ui-row-text grid">
        <span className="truncate text-ui font-medium">
          {name || 'Ohne Namen'}
          {me && <span className="font-normal text-text-3"> · du</span>}
        </span>
        <span className="truncate text-label text-text-3">
          {role === 'owner' ? 'entscheidet über die Runde' : 'liest und schreibt mit'}
        </span>
      </div>
      {role === 'member' && isOwner && (
        <span className="ui-reveal flex-none">
          <ConfirmButton
            title={`${name || 'Diesen Menschen'} aus der Runde nehmen?`}
            text={`${name || 'Der Mensch'} sieht die Runde danach nicht mehr.`}
            details={whatEnds}
            confirmLabel="Herausnehmen"
            destructive
            onConfirm={takeOut}
          >
            <IconButton label={`${name || 'Mensch'} aus der Runde nehmen`} size="sm">
              <XIcon aria-hidden />
            </IconButton>
          </ConfirmButton>
        </span>
      )}
      {role === 'member' && me && (
        <ConfirmButton
          title="Runde verlassen?"
          text={`Du siehst die Runde danach nicht mehr. Zurück kommst du nur, wenn ${
            personOf(chat, chatUserId(chat))?.name ?? 'wer sie angelegt hat'
          } dich wieder dazuholt.`}
          details={whatEnds}
          confirmLabel="Verlassen"
          destructive
          onConfirm={takeOut}
        >
          <Button variant="ghost" size="sm" className="-mr-2.5">
            Verlassen
          </Button>
        </ConfirmButton>
      )}
    </li>
  );
}

function AddPerson({ chat }: { chat: Chat }) {
  const inRound = chat.group?.people ?? [];
  // Leaves out whoever is already in the round. If the known ids are a, b and c and the round
  // holds a and b, the menu offers c. When nobody remains, the menu and its button are not
  // rendered.
  const people = usePeople().filter(({ id }) => !inRound.some(({ userId }) => userId === id));
  // Kept while the dialog closes, so that its text doesn't change during the animation.
  const [asked, setAsked] = useState<{ person: Person; text: string }>();
  // Kept apart from the chosen person, so that closing sets this to false while the dialog stays
  // mounted with its content.
  const [asking, setAsking] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: anew for each round
  useEffect(() => {
    void loadPeople();
  }, [chat.id]);

  // Returns without waiting for the server, so the dialog gets no result from it. A failure shows
  // up later as a toast.
  function add(person: Person): void {
    void api.addGroupPerson(chat.id, person.id).catch(toastError);
  }

  return (
    <>
      {people.length > 0 && (
        <DropdownMenu
          trigger={
            <Button variant="ghost" size="sm" className="-ml-2.5 justify-self-start">
              <PlusIcon aria-hidden />
              Mensch dazuholen
            </Button>
          }
        >
          <MenuHeading>{READS_ALL}</MenuHeading>
          {people.map((person) => (
            <MenuItem
              key={person.id}
              icon={<InitialsAvatar name={person.name} size="sm" className="rounded-full" />}
              onSelect={() => {
                // The sentence is fixed at this moment. With one person in the round the length is
                // 1, and the long text about what the agents will no longer know is chosen; with
                // two or more it is the short one. Worked out during render, it would switch from
                // long to short as soon as the new person shows up in the round.
                setAsked({ person, text: consequence(person, inRound.length === 1) });
                // React applies both updates in one render, so the dialog opens with the matching
                // person and text, also when another person was picked before.
                setAsking(true);
              }}
            >
              {person.name || 'Ohne Namen'}
            </MenuItem>
          ))}
        </DropdownMenu>
      )}
      {asked && (
        <AlertDialog
          open={asking}
          onOpenChange={setAsking}
          title={`${asked.person.name || 'Diesen Menschen'} in die Runde holen?`}
          text={asked.text}
          confirmLabel="Dazuholen"
          onConfirm={() => add(asked.person)}
        />
      )}
    </>
  );
}

/** The sentence that says what follows from adding a person. Only the first one changes what the agents know. */
function consequence({ name }: Person, isFirst: boolean): string {
  // The name may be empty, so the sentence needs a general subject to begin with.
  const who = name || 'Der Mensch';
  return isFirst
    ? `${who} sieht den bisherigen Verlauf der Runde. Steht oben ein „Auftakt aus dem Chat“, gehört er dazu. Die Agenten beginnen hier frisch und kennen ab jetzt nur noch, was in der Runde steht — sonst nichts aus deinen Einzelchats, deinem Gedächtnis oder deinen Aufträgen.`
    : `${who} liest dann auch alles, was hier bisher geschrieben wurde.`;
}
