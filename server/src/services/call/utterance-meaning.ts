/** Decides what an utterance means, from its words and from what was heard when it was said. */

import {
  isBackchannel,
  isFarewell,
  isStop,
  isThinkingSound,
  soundsUnfinished,
  withoutFarewell,
  yesNo,
} from './rules.ts';

/** Shorter speech may be a mere acknowledgement such as "mhm". */
export const BACKCHANNEL_MS = 700;

export interface UtteranceContext {
  /** The recognised words; empty if there were none, or if recognition failed. */
  text: string;
  hasFailed: boolean;
  durationMs: number;
  /** The client has paused its playback for this utterance and still waits for an answer. */
  pauseIsOpen: boolean;
  /** The agent could be heard at the end of the utterance. */
  overSpeech: boolean;
  /** An answer has begun, of which nothing was heard yet. */
  answerIsHeld: boolean;
  /** The approval card that a plain yes or no decides. */
  askedCard: string | null;
  /** The agent was asking about a card, or ending its answer with a question, when the person began to speak. */
  overQuestion: boolean;
  /** The agent still works on an answer, or nothing of it was heard. */
  answerIsOpen: boolean;
  /** The agent has something to do that a "Stopp" would end. */
  hasWork: boolean;
  agentName: string;
  /** An earlier utterance that sounded unfinished. */
  pendingText: string;
}

export type UtteranceMeaning =
  /** "Mhm" while the agent speaks. The agent goes on. */
  | { kind: 'acknowledgement' }
  /** A noise that had paused the playback. */
  | { kind: 'noise' }
  | { kind: 'failure' }
  | { kind: 'silence' }
  /** "Ähm": the person is thinking, and the answer waits longer. */
  | { kind: 'hesitation' }
  /** "Okay" before the answer can be heard. The answer is not held back for it. */
  | { kind: 'early-acknowledgement' }
  /** "Danke, tschüss": the agent carries out the order that came before, and goes on talking. */
  | { kind: 'farewell' }
  /** This kind and those below end the agent's voice. */
  | { kind: 'decision'; messageId: string; approve: boolean }
  /** "Stopp, tschüss": the only kind that ends the agent's work. */
  | { kind: 'stop'; text: string }
  | { kind: 'unfinished'; text: string }
  | { kind: 'question'; text: string };

export function classifyUtterance(heard: UtteranceContext): UtteranceMeaning {
  const { text, durationMs, pauseIsOpen, askedCard, agentName } = heard;
  const said = yesNo(withoutFarewell(text, agentName));
  const answer = askedCard === null ? null : said;
  const isShortAcknowledgement = durationMs < BACKCHANNEL_MS && isBackchannel(text);

  // Until the person knows which card the question is about, their yes or no answers what the agent said before.
  const isReply = heard.overQuestion && said !== null;
  if ((pauseIsOpen || heard.overSpeech) && isShortAcknowledgement && !isReply) {
    return { kind: 'acknowledgement' };
  }
  if (text === '') {
    if (pauseIsOpen) return { kind: 'noise' };
    return { kind: heard.hasFailed ? 'failure' : 'silence' };
  }
  if (heard.answerIsHeld && answer === null) {
    if (isThinkingSound(text)) return { kind: 'hesitation' };
    if (isShortAcknowledgement) return { kind: 'early-acknowledgement' };
  }
  if (askedCard !== null && answer !== null) {
    return { kind: 'decision', messageId: askedCard, approve: answer };
  }
  if (heard.hasWork && isStop(text, agentName)) return { kind: 'stop', text };
  if (heard.answerIsOpen && !heard.pendingText && isFarewell(text, agentName)) return { kind: 'farewell' };
  const joined = heard.pendingText ? `${heard.pendingText} ${text}` : text;
  return { kind: soundsUnfinished(joined) ? 'unfinished' : 'question', text: joined };
}
