import { berlin } from '@norv/shared/berlin-time';

/** Whether the person's clock shows another hour than the German one, by which agents name and understand times. */
export function differsFromGermanClock(time: Date): boolean {
  return berlin(time).hour !== time.getHours();
}
