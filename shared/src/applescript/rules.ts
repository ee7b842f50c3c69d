/**
 * The guard's rules for single words, which `runPass` applies in one pass. Their order determines which reason for a
 * refusal is reported.
 */

import type { Code } from './code.ts';
import { type AsToken, asInner } from './lexer.ts';
import { type AsPathReference, pathArg } from './paths.ts';
import type { AppleScriptReject } from './texts.ts';

/** The words that make `application` part of a class name, as in `application file`. */
const APPLESCRIPT_APP_CLASS_WORDS: ReadonlySet<string> = new Set([
  'file',
  'files',
  'process',
  'processes',
  'processfile',
  'bundle',
]);

const ELEMENT_NOUNS: ReadonlySet<string> = new Set(['document', 'window', 'tab', 'session']);
const ELEMENT_ADJECTIVES: ReadonlySet<string> = new Set(['front', 'current', 'active']);
const BEFORE_LIBRARY: ReadonlySet<string> = new Set(['tell', 'use', 'to', 'of', ':']);
const AFTER_COMPARISON: ReadonlySet<string> = new Set(['then', 'and', 'or', 'is']);
const AFTER_WRITE_VARIABLE: ReadonlySet<string> = new Set(['starting', 'for', 'as']);
const ARTICLES: ReadonlySet<string> = new Set(['the', 'its', 'my']);

/** Collects the findings of the rules for the checks that follow the pass. */
export class Pass {
  readonly targets: string[] = [];
  readonly opens: { references: AsPathReference[]; endsStatement: boolean; joined: boolean }[] = [];
  readonly reads: AsPathReference[] = [];
  readonly writes: AsPathReference[] = [];
  /** The literals that the script sets as URLs. */
  readonly urls = new Set<AsToken>();
  /** The variables that contain the result of `open for access`. Those in `writableVars` may also be written to. */
  readonly accessVars = new Set<string>();
  readonly writableVars = new Set<string>();
  readonly reassigned = new Set<string>();
  readonly variableReads: string[] = [];
  readonly variableWrites: string[] = [];
  /** Occurrences of `read status` and `read only`, which may be terms of an app instead of commands. */
  readonly termReads: { word: string; followsOpen: boolean }[] = [];
  /** Whether the script sets `frontmost` or brings something to the front. */
  raisesApp = false;
  /** The line end of the latest word `open`. */
  openLineEnd = 0;
  /**
   * The positions up to which earlier `set {` and `copy` words have marked variables, so that no range is processed
   * twice.
   */
  listMarkedUntil = 0;
  copyMarkedUntil = 0;
  /**
   * The paths after each `to`, by position. Several `write` words can share one `to`, whose path is then read only
   * once.
   */
  readonly pathByTo = new Map<number, AsPathReference | null>();
}

type Refusal = AppleScriptReject | null;
type Rule = (code: Code, at: number, pass: Pass) => Refusal;

/** The rules that can refuse a word, in the order in which they apply. */
const RULES: ReadonlyMap<string, readonly Rule[]> = new Map<string, readonly Rule[]>([
  ['application', [targetApp]],
  ['app', [targetApp]],
  ['script', [scriptLibrary]],
  ['javascript', [codeInLiteral]],
  ['visual', [codeInLiteral]],
  ['do', [codeInLiteral]],
  ['open', [openFile, openForAccess]],
  ['set', [assignedUrl]],
  ['copy', [assignedUrl]],
  ['url', [urlInRecord]],
  ['read', [readFile]],
  ['write', [codeInLiteral, writeFile]],
]);

/** Applies the rules to every word in order and stops at the first refusal. */
export function runPass(code: Code, pass: Pass): Refusal {
  for (let at = 0; at < code.length; at++) {
    const token = code.tokens[at];
    // `|f|` is the same variable as `f`, but the rules don't track assignments to it.
    if (token?.k === 'identifier') pass.reassigned.add(asInner(token).toLowerCase());
    const word = code.word(at);
    if (word === '') continue;
    for (const rule of RULES.get(word) ?? []) {
      const refusal = rule(code, at, pass);
      if (refusal) return refusal;
    }
    recordAssignments(code, at, pass);
  }
  return null;
}

/** Refuses apps that are not addressed by a literal name. */
function targetApp(code: Code, at: number, pass: Pass): Refusal {
  if (code.word(at - 1) === 'current') return 'asobjc';
  const name = code.string(at + 1);
  if (name) pass.targets.push(asInner(name));
  return name || APPLESCRIPT_APP_CLASS_WORDS.has(code.word(at + 1)) ? null : 'target';
}

/** Refuses script libraries. Script objects that the script itself defines are allowed. */
function scriptLibrary(code: Code, at: number): Refusal {
  const before = code.term(at - 1);
  if (before === 'do' || before === 'shell') return null;
  if (code.string(at + 1) || code.has(at + 1, 'id') || code.has(at + 1, '(')) return 'load-script';
  const next = code.word(at + 1);
  return BEFORE_LIBRARY.has(before) && next !== '' && !AFTER_COMPARISON.has(next) ? 'load-script' : null;
}

/** Refuses code that is passed to an app, unless it is exactly one literal, which the card shows. */
function codeInLiteral(code: Code, at: number): Refusal {
  const verbLength = codeVerbLength(code, at);
  if (verbLength === 0) return null;
  if (!code.string(at + verbLength)) return 'literal';
  const allowed = new Set(['in', 'language']);
  let next: number | null = at + verbLength + 1;
  while (next !== null && allowed.delete(code.word(next))) {
    if (code.word(next) === 'in') next = scriptTargetEnd(code, next + 1);
    else next = code.word(next + 1) === '' ? null : next + 2;
  }
  return next !== null && code.isEnd(next) ? null : 'literal';
}

function codeVerbLength(code: Code, at: number): number {
  if (code.word(at) === 'javascript') return code.word(at - 1) === 'language' ? 0 : 1;
  return code.has(at, 'visual', 'basic') || code.has(at, 'do', 'script') || code.has(at, 'write', 'text')
    ? 2
    : 0;
}

/** Returns the position after a target such as `tab 2 of front window`, or null if none starts here. */
function scriptTargetEnd(code: Code, start: number): number | null {
  if (!isElement(code, start)) return null;
  let end = start + 2;
  while (code.word(end) === 'of' && isElement(code, end + 1)) end += 3;
  return end;
}

function isElement(code: Code, at: number): boolean {
  if (ELEMENT_NOUNS.has(code.word(at))) return code.tokens[at + 1]?.k === 'number';
  return ELEMENT_ADJECTIVES.has(code.word(at)) && ELEMENT_NOUNS.has(code.word(at + 1));
}

function openFile(code: Code, at: number, pass: Pass): Refusal {
  if (code.has(at + 1, 'location') || code.has(at + 1, 'for', 'access')) return null;
  const argument = pathArg(code, code.has(at + 1, 'workbook') ? at + 2 : at + 1);
  if (!argument) return 'open';
  const { references, end } = argument;
  pass.opens.push({ references, endsStatement: code.isEnd(end), joined: code.hasOnLine(end, '&') });
  return null;
}

/** Refuses `set` and `copy` if they assign anything but one literal to a URL. */
function assignedUrl(code: Code, at: number, pass: Pass): Refusal {
  const to = code.balancedTo(at);
  if (to === null) return null;
  const isSet = code.word(at) === 'set';
  if (!(isSet ? code.find(at, 'url') < to : code.hasOnLine(to, 'url'))) return null;
  const value = code.string(isSet ? to + 1 : at + 1);
  if (!value || !(isSet ? code.isEnd(to + 2) : to === at + 2)) return 'url';
  pass.urls.add(value);
  return null;
}

function urlInRecord(code: Code, at: number, pass: Pass): Refusal {
  if (!code.has(at + 1, ':')) return null;
  const value = code.string(at + 2);
  if (!value || !(code.has(at + 3, ',') || code.has(at + 3, '}'))) return 'url';
  pass.urls.add(value);
  return null;
}

function openForAccess(code: Code, at: number, pass: Pass): Refusal {
  if (!code.has(at + 1, 'for', 'access')) return null;
  const writable = code.hasOnLine(at + 3, 'write', 'permission');
  const path = singlePath(code, at + 3);
  if (!path) return writable ? 'write' : 'read';
  pass.reads.push(path);
  if (writable) pass.writes.push(path);
  const variable = code.word(at - 2);
  if (code.has(at - 3, 'set') && variable !== '' && code.has(at - 1, 'to')) {
    pass.accessVars.add(variable);
    if (writable) pass.writableVars.add(variable);
  }
  return null;
}

function readFile(code: Code, at: number, pass: Pass): Refusal {
  if (code.word(at - 1) === 'is') return null;
  const path = singlePath(code, at + 1);
  const word = code.word(at + 1);
  if (path) pass.reads.push(path);
  else if (word === 'status' || word === 'only')
    pass.termReads.push({ word, followsOpen: at < pass.openLineEnd });
  else if (word !== '') pass.variableReads.push(word);
  else return 'read';
  return null;
}

function writeFile(code: Code, at: number, pass: Pass): Refusal {
  if (code.has(at + 1, 'text') || code.has(at + 1, 'permission')) return null;
  const to = code.balancedTo(at);
  if (to === null) return 'write';
  if (!pass.pathByTo.has(to)) pass.pathByTo.set(to, singlePath(code, to + 1));
  const path = pass.pathByTo.get(to);
  const variable = code.word(to + 1);
  const standsAlone = code.isEnd(to + 2) || AFTER_WRITE_VARIABLE.has(code.word(to + 2));
  if (path) pass.writes.push(path);
  else if (variable !== '' && standsAlone) pass.variableWrites.push(variable);
  else return 'write';
  return null;
}

function singlePath(code: Code, at: number): AsPathReference | null {
  const references = pathArg(code, at)?.references;
  return references?.length === 1 ? (references[0] ?? null) : null;
}

/** Records which variables may get another value and whether an app is brought to the front. Never refuses. */
function recordAssignments(code: Code, at: number, pass: Pass): void {
  const word = code.word(at);
  if (code.term(at + 1) === ':') pass.reassigned.add(word);
  if (word === 'set') noteSet(code, at, pass);
  else if (word === 'copy') noteCopy(code, at, pass);
  else if (word === 'open') pass.openLineEnd = code.lineEnd(at);
  else if (word === 'property') pass.reassigned.add(code.word(at + 1));
  else if (word === 'repeat' && code.has(at + 1, 'with')) pass.reassigned.add(code.word(at + 2));
  else if (word === 'bring' && code.hasOnLine(at, 'to', 'front')) pass.raisesApp = true;
  else if ((word === 'on' || word === 'to') && (at === 0 || code.has(at - 1, '\n'))) {
    // The parameters of a handler may have any value.
    markReassigned(code, at + 1, code.lineEnd(at), pass);
  }
}

function noteSet(code: Code, at: number, pass: Pass): void {
  if (code.term(at + 2) === 'to' && !code.has(at + 3, 'open', 'for', 'access'))
    pass.reassigned.add(code.word(at + 1));
  if (ARTICLES.has(code.word(at + 1)) && code.term(at + 3) === 'to') pass.reassigned.add(code.word(at + 2));
  if (code.term(at + 1) === '{' && at >= pass.listMarkedUntil) {
    pass.listMarkedUntil = code.find(at, '}');
    markReassigned(code, at + 2, pass.listMarkedUntil, pass);
  }
  if (wordAfterArticle(code, at + 1) === 'frontmost') pass.raisesApp = true;
}

function noteCopy(code: Code, verb: number, pass: Pass): void {
  if (verb < pass.copyMarkedUntil) return;
  pass.copyMarkedUntil = code.lineEnd(verb);
  for (let at = verb + 1; at < pass.copyMarkedUntil; at++) {
    if (code.term(at) !== 'to') continue;
    const variable = wordAfterArticle(code, at + 1);
    pass.reassigned.add(variable);
    if (variable === 'frontmost') pass.raisesApp = true;
  }
}

function markReassigned(code: Code, from: number, end: number, pass: Pass): void {
  for (let at = from; at < end; at++) pass.reassigned.add(code.word(at));
}

function wordAfterArticle(code: Code, at: number): string {
  return code.word(ARTICLES.has(code.word(at)) ? at + 1 : at);
}
