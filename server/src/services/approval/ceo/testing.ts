/*
 * Builds the setting for tests of CEO approvals: an engine with a mock model, the CEO, a second
 * agent with its chat, and the owner's chat with the CEO. A test creates a task, posts a mail card
 * for it and reads the card back by its message. The approval row and the card are written
 * together from the same values, because the review reads both.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngine, testEngine } from '#engine/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';

const SEND = 'mcp__apps__mail__send';

export interface AskingAgent extends TestEngine {
  model: MockAdapter;
  agent: Agent;
  chat: Chat;
  /** The person's conversation with the CEO. */
  ceoChat: Chat;
  task(values?: { delegatedBy?: string; description?: string }): Task;
  /** Posts an open card about a mail. With null as the task, the card belongs to a turn in the chat. */
  mail(taskId: string | null, to: string[], values?: Partial<CardOf<'approval'>>): Message;
  card(message: Message): CardOf<'approval'>;
}

/** Creates an agent that needs the owner's approval for mails, and a mock model whose answers the test sets. */
export function askingAgent(): AskingAgent {
  const model = new MockAdapter(0);
  const test = testEngine({ runtime: model });
  const { store, workspaceId } = test.engine;
  test.clock.now = new Date();
  // The review drops its decision if no agent with this id exists.
  testAgent(store, { id: CEO_ID, name: 'CEO' });
  const { agent, chat } = testAgent(store);
  return {
    ...test,
    model,
    agent,
    chat,
    ceoChat: store.newNorvChat(CEO_ID, OWNER_ID).chat,
    task: ({ delegatedBy, description = 'Schick das Angebot an Ada.' } = {}) =>
      store.createTask({
        workspaceId,
        chatId: chat.id,
        agentId: agent.id,
        title: 'Angebot',
        description,
        delegatedBy,
      }),
    mail: (taskId, to, values = {}) => {
      // Given fields are merged into the defaults, so a test can add a nested bcc_list and keep
      // to, subject and body.
      const input = { to, subject: 'Angebot', body: 'Guten Tag', ...values.input };
      const effect = values.effect ?? 'communicate';
      const tool = values.tool ?? SEND;
      const call = { runId: null, taskId, agentId: agent.id, tool, input, effect };
      // An approval belongs either to the task or to the chat, so chatId is null once a task is
      // given.
      const approvalId = store.createApproval({ ...call, chatId: taskId ? null : chat.id });
      // The merged effect, tool and input must follow the spread, or a partial input from the test
      // would replace the full one.
      const card: CardOf<'approval'> = {
        type: 'approval',
        approvalId,
        taskId,
        title: 'Mail senden',
        preview: { kind: 'mail', to, subject: 'Angebot', text: 'Guten Tag' },
        reason: 'Stufe L1',
        status: 'open',
        ...values,
        effect,
        tool,
        input,
      };
      const message = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, taskId, card });
      // The card needs the approval's id and the approval needs the message's id, so this link can
      // only be set last.
      store.setApprovalMessage(approvalId, message.id);
      return message;
    },
    card: ({ id }) => store.message(id)?.card as CardOf<'approval'>,
  };
}
