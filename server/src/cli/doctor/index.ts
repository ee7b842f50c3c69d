/**
 * `norvd doctor` runs the checks in `checks.ts` in order and reports their findings. No check throws: if something
 * can't be determined, that is a finding, or it is ignored. Checks share their results through the `Examination`.
 */
import { counted } from '@norv/shared/text';
import { VERSION } from '@norv/shared/version';
import { helpLink } from '#services/installation/help-codes.ts';
import type { Installation } from '#services/installation/record.ts';
import { type Args, flag } from '../args.ts';
import { bold, gray, green, print, printText, red, yellow } from '../output.ts';
import { CHECKS } from './checks.ts';
import { type Finding, newExamination, type Severity } from './examination.ts';
import { withoutSecrets } from './secrets.ts';

const SYMBOLS: Record<Severity, string> = { ok: green('✓'), warning: yellow('!'), error: red('✗') };

export async function doctor(installation: Installation, args: Args): Promise<void> {
  const findings = await runChecks(installation);
  if (flag(args, 'share') || flag(args, 'json')) {
    return print(withoutSecrets(JSON.stringify(report(installation, findings), null, 2), installation.env));
  }
  printFindings(findings);
  if (findings.some(({ level }) => level === 'error')) process.exitCode = 1;
}

/**
 * Runs all checks. `relayWaitMs` is how long to wait for the daemon's connection to its relay, which takes a moment
 * after a start.
 */
export async function runChecks(
  installation: Installation,
  { relayWaitMs = 0 }: { relayWaitMs?: number } = {},
): Promise<Finding[]> {
  const examination = newExamination(installation, relayWaitMs);
  const findings: Finding[] = [];
  for (const check of CHECKS) {
    try {
      findings.push(...(await check(examination)));
    } catch {
      // An error is no finding. This user may, for example, not be allowed to read a file.
    }
  }
  return findings;
}

export function printFindings(findings: readonly Finding[]): void {
  for (const { code, level, text } of findings) {
    const help = level === 'ok' ? '' : `  ${gray(helpLink(code))}`;
    printText(`${SYMBOLS[level]} ${gray(code)}  ${text}${help}`, 8);
  }
  const count = (wanted: Severity) => findings.filter(({ level }) => level === wanted).length;
  const [errors, warnings] = [count('error'), count('warning')];
  const summary = errors > 0 ? red(bold(`${errors} Fehler`)) : green(bold('Keine Fehler'));
  print(`\n${summary}${warnings > 0 ? `, ${yellow(counted(warnings, 'Warnung', 'Warnungen'))}` : ''}`);
}

function report({ kind, env }: Installation, findings: readonly Finding[]): object {
  return {
    norvd: VERSION,
    kind,
    platform: `${process.platform}-${process.arch}`,
    mode: env.NORV_MODE || 'local',
    visibility: env.NORV_VISIBILITY || null,
    time: new Date().toISOString(),
    findings,
  };
}
