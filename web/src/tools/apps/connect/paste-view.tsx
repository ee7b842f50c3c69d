/*
 * Turns pasted configuration text into servers that the person can connect. The text and the
 * recognised servers live in the parent's form, so this view reports changes and keeps only a busy
 * flag itself. Recognising sends the text to the API: a single result is applied at once, while
 * any other number goes into the form as a list, from which a click applies one. Both paths run
 * through the same wrapper, which clears the old error, holds the busy flag and reports a failure.
 */
import { errorText } from '@norv/shared/errors';
import type { AppTemplate } from '@norv/shared/records/apps';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, Textarea } from '../../../ui/controls/field.tsx';
import { GlobeIcon, TerminalIcon } from '../../../ui/icons.ts';
import { quoteCommand } from './command-words.ts';
import type { KindViewProps } from './url-view.tsx';

/**
 * Stringified from an object, so the sample stays valid JSON with a two-space indent. As a
 * placeholder it never becomes part of `pasted`.
 */
const PASTE_PLACEHOLDER = JSON.stringify(
  {
    mcpServers: {
      wetter: {
        command: 'npx',
        args: ['-y', '@anbieter/wetter-mcp'],
        env: { WETTER_API_KEY: '<dein Schlüssel>' },
      },
    },
  },
  null,
  2,
);

export interface PasteViewProps extends KindViewProps {
  /** Fills the form with a server that was found in the text. */
  onApply: (template: AppTemplate) => Promise<void>;
  /**
   * Gets null whenever a step starts, which takes away the earlier message, and the error text if
   * that step rejects.
   */
  onError: (error: string | null) => void;
}

/** A field for pasting the configuration from a server's README. */
export function PasteView({ form, onChange, onApply, onError }: PasteViewProps) {
  // An edit of the textarea sets `pasted` and empties `found` in one change, so the servers of the
  // earlier text leave the screen at once.
  const { pasted, found } = form;
  const [isReading, setReading] = useState(false);

  // Takes a function instead of a promise, so the flag is set and the old error cleared before the
  // step begins. A rejected step ends in `onError`, which is why the click handlers can drop the
  // returned promise with `void`.
  async function read(step: () => Promise<void>): Promise<void> {
    setReading(true);
    onError(null);
    try {
      await step();
    } catch (error) {
      onError(errorText(error));
    } finally {
      // Runs after a failure too; otherwise the buttons would stay locked and the person couldn't
      // try again.
      setReading(false);
    }
  }

  const recognise = () =>
    read(async () => {
      const { templates } = await api.readConfig(pasted);
      const [only] = templates;
      // With one template the list is skipped, and the await keeps the button busy until the form
      // is filled. Three templates are listed for a choice; an empty result leaves the list
      // hidden.
      if (only && templates.length === 1) await onApply(only);
      else onChange({ found: templates });
    });

  return (
    <div className="grid gap-3">
      <Field
        label="Konfiguration aus der README"
        hint={
          <>
            Der <code className="font-mono">mcpServers</code>-Block (Claude Desktop, Cursor, VS Code), ein
            einzelner Server, eine Befehlszeile wie <code className="font-mono">npx -y paket</code>,{' '}
            <code className="font-mono">claude mcp add …</code> oder eine URL. Keys daraus landen
            verschlüsselt im Tresor.
          </>
        }
      >
        <Textarea
          code
          rows={10}
          maxRows={16}
          spellCheck={false}
          placeholder={PASTE_PLACEHOLDER}
          value={pasted}
          onChange={(event) => onChange({ pasted: event.target.value, found: [] })}
        />
      </Field>
      {found.length > 0 && (
        <div className="grid gap-2">
          <p className="text-ui font-medium">{found.length} Server gefunden — welchen verbinden?</p>
          <ul className="grid gap-1.5">
            {found.map((template, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list is replaced as a whole, and names may repeat
              <li key={index} className="ui-row items-center gap-3 rounded-card border border-line px-3 py-2">
                {template.kind === 'command' ? <TerminalIcon aria-hidden /> : <GlobeIcon aria-hidden />}
                <span className="ui-row-text grid">
                  <span className="truncate text-ui font-medium">{template.name}</span>
                  <span className="truncate font-mono text-label text-text-3">
                    {template.command ? quoteCommand(template.command) : template.url}
                  </span>
                </span>
                <Button
                  size="sm"
                  disabled={isReading}
                  aria-label={`${template.name} übernehmen`}
                  onClick={() => void read(() => onApply(template))}
                >
                  Übernehmen
                </Button>
              </li>
            ))}
          </ul>
        </div>
      )}
      <Button
        className="justify-self-start"
        busy={isReading}
        disabled={!pasted.trim()}
        onClick={() => void recognise()}
      >
        Erkennen
      </Button>
    </div>
  );
}
