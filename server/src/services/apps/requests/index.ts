import type { Fields } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { tellPerson } from '#services/announce.ts';
import type { AppsWatcher } from '../index.ts';
import type { RequestsEngine } from './cards.ts';
import { replaceRemoved, wakeCallText } from './decide.ts';
import { type RequestLocation, type RequestResult, request } from './request.ts';
import { closeSignInCards, signInRequired } from './sign-in.ts';
import { APP_REQUESTS_SCHEMA, APP_REQUESTS_TOOL } from './tool.ts';

const CHAT_TOOL_DESCRIPTION =
  'Bittet den Nutzer, dir einen externen Dienst (App) zu verbinden oder freizuschalten — z. B. Linear, Notion, GitHub, Google Kalender oder einen Bildgenerator —, wenn du ihn für seine Bitte brauchst und ihn noch nicht hast. Der Nutzer bekommt eine Karte und erledigt es mit einem Klick. Frag nie nach Tokens oder Passwörtern.';

export class AppRequests implements AppsWatcher {
  readonly #engine: RequestsEngine;

  constructor(engine: RequestsEngine) {
    this.#engine = engine;
  }

  /** Posts a request card or finds the open one. Without a card, `message` tells the agent why there is none. */
  requests(agent: Agent, location: RequestLocation, args: Fields): RequestResult {
    return request(this.#engine, agent, location, args);
  }

  /** The tool `request_app` of a chat turn, which never waits for the decision. `onCard` gets each of its cards. */
  chatTool(
    agent: Agent,
    chatId: string,
    onCard: (message: Message) => void,
    options: Pick<RequestLocation, 'external' | 'withTools' | 'flags'> = {},
  ): McpToolDef {
    return {
      name: APP_REQUESTS_TOOL,
      description: CHAT_TOOL_DESCRIPTION,
      inputSchema: APP_REQUESTS_SCHEMA,
      handler: async (args) => {
        const { card, message } = this.requests(agent, { ...options, chatId, taskId: null }, args);
        if (card) onCard(card);
        return message;
      },
    };
  }

  /** The prompt of the wake-up after a grant; null if the card is not granted or its connection is gone. */
  wakeCallText(messageId: string): string | null {
    return wakeCallText(this.#engine, messageId);
  }

  /**
   * Posts a sign-in card for the person who can sign in: the connection's person, or the owner for a shared connection.
   * Does nothing for a missing or disabled connection, or one whose card is still open.
   */
  signInRequired(connectionId: string, reason: string): void {
    signInRequired(this.#engine, connectionId, reason);
  }

  signedIn(connectionId: string): void {
    closeSignInCards(this.#engine, connectionId, 'done');
    // Approved actions may have waited for it.
    this.#engine.waiting.retryNow();
    const slug = this.#engine.apps.findConnection(connectionId)?.slug;
    if (slug) this.#engine.tasks.continueAfterSignIn(slug);
  }

  grantsEnded({ name }: Parameters<AppsWatcher['grantsEnded']>[0], people: Iterable<string>): void {
    for (const person of people) {
      const text = `${name} ist neu angemeldet, mit einem anderen Konto als vorher oder mit einem, das die App nicht nennt. Deshalb gilt „Immer erlauben“ dort nicht mehr, und deine Agenten fragen wieder.`;
      tellPerson(this.#engine, person, text);
    }
  }

  /** Call after the connection's row is gone: updates or closes the cards that name it. */
  removed({ id, appId, slug }: Parameters<AppsWatcher['removed']>[0]): void {
    closeSignInCards(this.#engine, id, 'expired');
    replaceRemoved(this.#engine, id, appId);
    // Tasks that wait for a sign-in would wait forever. Their agents notice that the app is gone, and say what they
    // could not do.
    this.#engine.tasks.continueAfterSignIn(slug);
  }
}
