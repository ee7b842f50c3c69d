/*
 * Shows a centred start page with the state of the connection to the daemon. The state from
 * useDaemon selects both the dot's colour and the sentence beside it.
 */
import { type Daemon, useDaemon } from './daemon.ts';

/**
 * The Record type demands one class for each state, so a new state fails to compile until it has a
 * colour here.
 */
const DOT: Record<Daemon['state'], string> = {
  asking: 'bg-working-dot',
  answers: 'bg-done-dot',
  silent: 'bg-blocked-dot',
};

export function App() {
  const daemon = useDaemon();
  return (
    <main className="grid min-h-dvh place-content-center justify-items-center gap-2 px-6 text-center">
      <h1 className="text-[28px]/9 font-semibold">Norvd</h1>
      <p className="text-text-3">Deine Belegschaft</p>
      <p role="status" className="mt-4 flex items-center gap-2 text-[13px]/[18px]">
        <span className={`size-[7px] rounded-full ${DOT[daemon.state]}`} />
        {sentence(daemon)}
      </p>
    </main>
  );
}

/**
 * There is no default case. The version is read only once the daemon answers.
 */
function sentence(daemon: Daemon): string {
  switch (daemon.state) {
    case 'asking':
      return 'Verbinde mit norvd …';
    case 'answers':
      return `norvd ${daemon.version} antwortet`;
    case 'silent':
      return 'norvd antwortet nicht. Läuft der Daemon? Ich frage weiter.';
  }
}
