/*
 * Builds the header from two tables: HEADINGS gives the title for the kind of chat, and
 * HEADER_CONTROLS gives the buttons, filtered by what applies to this view and by whether there is
 * room beside the chat. The heading also names what a click on the title opens, which titleAction
 * turns into props.
 */
import type { Agent } from '@norv/shared/records/agent';
import { ofAgent } from '@norv/shared/text';
import { navigate, navigateBack } from '../../client/router.ts';
import { useMyUserId } from '../../client/selectors.ts';
import { emptyList, useAppStore } from '../../client/store.ts';
import { PageHeader } from '../../widgets/page.tsx';
import { HEADER_CONTROLS } from './header-controls.tsx';
import { HEADINGS, type Heading } from './heading.tsx';
import type { OpenChat } from './open-chat.ts';

/** The header of the open chat, with its title and controls. */
export function ChatHeader({ view }: { view: OpenChat }) {
  const agents = useAppStore<readonly Agent[]>(({ app }) => app?.agents ?? emptyList);
  const heading = HEADINGS[view.kind](view, { agents, myId: useMyUserId() });
  // On small windows some controls move to the chat's menu, to leave room for the title.
  const controls = HEADER_CONTROLS.filter(
    (control) => control.when(view) && (view.panels.beside || !control.Entry),
  );
  return (
    <PageHeader
      leading={heading.leading}
      title={heading.title}
      subtitle={heading.subtitle}
      {...titleAction(heading, view)}
      onBack={() => navigateBack({ section: 'chats' })}
      backOnNarrowOnly
      actions={controls.length > 0 && controls.map(({ key, Control }) => <Control key={key} {...view} />)}
    />
  );
}

/**
 * Returns props to be spread into the page header. The members open in the panel beside the chat,
 * whereas a profile is a page of its own.
 */
function titleAction({ opens }: Heading, { agent, panels }: OpenChat) {
  if (opens === 'members') {
    return { titleHint: 'Mitglieder & Grenzen', onTitleClick: () => panels.setOpen(true) };
  }
  // A profile needs its agent. Without one, the title gets neither a hint nor a click handler.
  if (opens !== 'profile' || !agent) return {};
  return {
    titleHint: `Profil & Einstellungen ${ofAgent(agent.name)}`,
    onTitleClick: () => navigate({ section: 'agents', id: agent.id }),
  };
}
