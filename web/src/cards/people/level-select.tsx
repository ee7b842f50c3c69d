/*
 * Offers the trust levels in a select, with labels that the proposal view shares.
 */
import type { Level } from '@norv/shared/records/agent';
import { Select } from '../../ui/controls/select.tsx';
import { trustLevelName, trustLevelOptions } from '../../widgets/records/approvals.ts';

/**
 * Calls `levelText` before its declaration, which works only because function declarations are
 * hoisted. A `const` there would throw on load.
 */
const OPTIONS = trustLevelOptions.map(({ id, text }) => ({ value: id, label: levelText(id), text }));

/** A level with its name, such as "L1 · Assistent". */
export function levelText(level: Level): string {
  return `${level} · ${trustLevelName(level)}`;
}

export function LevelSelect({ value, onChange }: { value: Level; onChange: (level: Level) => void }) {
  return <Select value={value} onChange={onChange} options={OPTIONS} />;
}
