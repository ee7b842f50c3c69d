import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { openSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';

/**
 * Says below the field for an OpenAI key what else the key is used for, before it is saved: the memory's search begins to
 * send the texts of old chats there within a minute.
 */
export function OpenAiKeyUses() {
  const { data: memory } = useLoaded('memory', api.memoryStatus);
  const staysHere = memory?.choice.startsWith('ollama') === true;
  return (
    <p className="text-label text-pretty text-text-2">
      {staysHere ? (
        'Das Gedächtnis sucht mit einem Modell auf diesem Rechner. Die Texte alter Chats gehen nicht an OpenAI.'
      ) : (
        <>
          Norvd sucht damit auch im Gedächtnis: Die Texte alter Chats gehen dafür an OpenAI. Wähl vorher ein
          lokales Modell für die Suche, wenn du das nicht willst:{' '}
          <Button variant="link" onClick={() => openSettings('memory')}>
            Einstellungen › Gedächtnis
          </Button>
        </>
      )}
    </p>
  );
}
