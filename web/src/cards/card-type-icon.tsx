/*
 * Draws the small icon that stands for a card type. The component looks the type up in a table of
 * icons and optional tones, falls back to a message icon, and turns the tone into a text colour
 * unless the caller asks for a quiet icon.
 */
import type { CardType } from '@norv/shared/records/cards';
import { cx } from '../ui/cx.ts';
import {
  AudioLinesIcon,
  CircleHelpIcon,
  ClockIcon,
  FileTextIcon,
  FolderIcon,
  GraduationCapIcon,
  type Icon,
  ListChecksIcon,
  LogInIcon,
  MessageSquareIcon,
  MessagesSquareIcon,
  MousePointerClickIcon,
  PlugIcon,
  ReplyIcon,
  ShieldCheckIcon,
  SlidersHorizontalIcon,
  SquareCheckIcon,
  TargetIcon,
  UsersIcon,
} from '../ui/icons.ts';

/**
 * Entries are optional, so the compiler doesn't report a card type that is missing here. `routine`
 * and `lesson`, for example, have none and get the fallback icon without a tone.
 */
const ICONS: { [T in CardType]?: { icon: Icon; tone?: 'waiting' | 'done' } } = {
  approval: { icon: ShieldCheckIcon, tone: 'waiting' },
  question: { icon: CircleHelpIcon, tone: 'waiting' },
  takeover: { icon: MousePointerClickIcon, tone: 'waiting' },
  result: { icon: SquareCheckIcon, tone: 'done' },
  task: { icon: ListChecksIcon },
  'agent-proposal': { icon: UsersIcon },
  'team-proposal': { icon: UsersIcon },
  setting: { icon: SlidersHorizontalIcon },
  artifact: { icon: FileTextIcon },
  commitment: { icon: ClockIcon },
  handoff: { icon: ReplyIcon },
  'app-request': { icon: PlugIcon, tone: 'waiting' },
  'sign-in': { icon: LogInIcon, tone: 'waiting' },
  'project-proposal': { icon: FolderIcon },
  'round-proposal': { icon: MessagesSquareIcon },
  'skill-proposal': { icon: GraduationCapIcon },
  'voices-proposal': { icon: AudioLinesIcon },
  mission: { icon: TargetIcon },
  'mission-check': { icon: CircleHelpIcon, tone: 'waiting' },
  'trust-suggestion': { icon: ShieldCheckIcon },
};

export interface CardTypeIconProps {
  type: CardType;
  /** Shows the icon without its colour, for cards that no longer need anybody. */
  quiet?: boolean;
  className?: string;
}

/** The icon of a card type, used on cards and in lists of cards. */
export function CardTypeIcon({ type, quiet, className }: CardTypeIconProps) {
  // Renamed to `Glyph` because JSX takes a lower-case tag for an HTML element.
  const { icon: Glyph, tone } = ICONS[type] ?? { icon: MessageSquareIcon };
  return <Glyph aria-hidden className={cx('size-3.5', !quiet && tone && TONES[tone], className)} />;
}

/**
 * May stand below the component, because it is read during rendering, when the module has been
 * evaluated.
 */
const TONES = { waiting: 'text-waiting', done: 'text-done' };
