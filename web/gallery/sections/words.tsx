/*
 * Plays back a fixed Markdown answer as if an agent were still writing it. A length in state
 * decides how much of the text is passed to MarkdownView, and a timer extends it until the whole
 * text is shown. The page opens with the finished text; the button sets the length back and so
 * starts the playback.
 */
import { useEffect, useState } from 'react';
import { Button } from '../../src/ui/controls/button.tsx';
import { MarkdownView } from '../../src/widgets/markdown/markdown-view.tsx';
import { Sample } from '../sample.tsx';

/**
 * Covers many Markdown forms in one text. Backticks are escaped because the text is itself a
 * template literal.
 */
const TEXT = `Fast. Von 14 Rechnungen sind **zwei offen**:

| Kunde | Fällig seit | Betrag |
|---|---|---:|
| Weber Metallbau | 9 Tagen | 1.240,00 € |
| Studio Lindt | 2 Tagen | 380,50 € |

Lindt zahlt erfahrungsgemäß am Monatsende, die lasse ich noch. [@Recherche-Agent für Hosting](#/agents/agt_1) prüft die [Bankverbindung](https://example.org), [@Ada](#/owner) muss nichts tun. Der [Auszug](/api/attachments/att_1) liegt bei.

## Was ich gemacht habe

1. Kontoauszug geladen
2. Belege verglichen
   - Oktober vollständig
   - November bis zum 12.
3. Den Rest notiert

- [x] Erinnerung geschrieben
- [ ] Gesendet

> Bitte bis zum 15. nicht noch einmal erinnern.

Der Abgleich läuft mit \`abgleich --monat 10\`:

\`\`\`ts
const offen = rechnungen.filter((rechnung) => !rechnung.bezahlt && rechnung.faellig < heute);
// Summe in Cent, damit nichts gerundet wird
const summe = offen.reduce((cent, { betrag }) => cent + betrag, 0);
\`\`\`

---

Das hier bleibt Text: [kein Link](javascript:alert(1)) und <b>kein HTML</b>. Dazu eine Fußnote.[^1]

[^1]: Stand vom 26. Dezember.
`;

export function Words() {
  // Starting at the full length means no timer runs on mount.
  const [length, setLength] = useState(TEXT.length);
  const growing = length < TEXT.length;
  useEffect(() => {
    if (!growing) return;
    // Adds 7 characters every 25 ms: 1, 8, 15 and so on. The last step may pass the end, which is
    // harmless because slice stops there and growing then turns false.
    const timer = setTimeout(() => setLength(length + 7), 25);
    // Clears the pending step when length changes, so a restart in the middle is not overwritten
    // by the old position plus 7.
    return () => clearTimeout(timer);
  }, [length, growing]);
  return (
    <Sample name="Antwort eines Agenten" wide>
      <div className="max-w-2xl text-read">
        <MarkdownView text={TEXT.slice(0, length)} caret={growing} />
      </div>
      <Button size="sm" className="mt-4" onClick={() => setLength(1)}>
        Noch einmal schreiben
      </Button>
    </Sample>
  );
}
