import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

test('who is refused while still sending reads why', async () => {
  const daemon = await startDaemon();
  const body = 'x'.repeat(10_000_000);
  for (let i = 0; i < 10; i++) {
    const answer = await daemon.api('POST', '/hook/art_1/falsch', body);
    expect(answer).toMatchObject({ status: 404, body: { error: 'Unbekannter Webhook' } });
    expect(answer.headers.get('connection')).toBe('close');
  }
});
