import { Avatar, type AvatarSize } from '../../ui/avatar.tsx';

const characters = new Intl.Segmenter('de');

/** Stands for an agent that has no figure yet. */
export function LetterMark({ name, size }: { name: string; size?: AvatarSize }) {
  const first = characters.segment(name.trim()).containing(0)?.segment;
  return <Avatar size={size}>{first?.toLocaleUpperCase('de') ?? '?'}</Avatar>;
}
