/**
 * Checks the source of a page that an agent saves against design rules, within milliseconds and without a browser. It
 * finds obvious flaws, such as fixed colours, missing dark values, emoji as icons and placeholders. The agent gets
 * the findings and revises the page, but they never prevent saving. The check in `data-as-html.ts` is
 * stricter: live pages that show values as HTML are not saved.
 */
import { CheckedPage } from './page.ts';
import { type FindingRule, RULES } from './rules.ts';

export interface Finding {
  rule: FindingRule;
  /** The place of the flaw, as text for the agent. */
  where: string;
  /** How the agent can fix the flaw. */
  fix: string;
}

const MAX_FINDINGS = 8;
const MAX_PER_RULE = 3;

/** Returns at most eight findings, in the order of the rules. */
export function checkArtifact(source: string): Finding[] {
  const page = new CheckedPage(source);
  const findings: Finding[] = [];
  for (const { rule, fix, find } of RULES) {
    const limit = Math.min(MAX_FINDINGS, findings.length + MAX_PER_RULE);
    if (findings.length === limit) break;
    for (const place of find(page)) {
      findings.push({ rule, fix, ...place });
      if (findings.length === limit) break;
    }
  }
  return findings;
}

/** Returns the findings as text for the end of the artifact tool's answer. Empty if there are none. */
export function findingsText(findings: readonly Finding[]): string {
  if (findings.length === 0) return '';
  const count = findings.length === 1 ? 'ein Befund' : `${findings.length} Befunde`;
  const lines = findings.map(({ where, fix }) => `- ${where}: ${fix}`);
  return [` Prüfung: ${count} — bessere sie in derselben Seite nach (gleiche id):`, ...lines].join('\n');
}
