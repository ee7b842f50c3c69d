/*
 * Lets a person edit three long texts that steer an agent, all through the same TextForm. The
 * saved texts come in through agent and files, while typed text lives in useEdits under a key of
 * typedTexts, apart from the saved one until it is submitted. Submitting runs the form's own save
 * function, which writes through api and resolves to the text that now counts as stored. The job
 * description is also the lower part of AGENT.md, so saving it reloads the files as well.
 */
import type { Agent, AgentFiles } from '@norv/shared/records/agent';
import { agentTexts } from '@norv/shared/team/readers';
import { theAgent, withoutComments } from '@norv/shared/text';
import { type ReactNode, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Textarea } from '../../ui/controls/field.tsx';
import { toast } from '../../ui/layers/toast.tsx';
import { keptEdits, useEdits } from '../../widgets/forms/use-edits.ts';
import { LoadingSkeleton, SectionCard } from '../../widgets/page.tsx';
import { ReadersLine } from '../../widgets/records/readers.tsx';
import { useSettingLock } from '../use-setting-lock.ts';

export interface InstructionsTabProps {
  agent: Agent;
  /**
   * While this is null, the two forms that read from it show a skeleton. The job description comes
   * from agent instead, so it can be edited before the files arrive.
   */
  files: AgentFiles | null;
  /** Loads the files again. */
  reload: () => Promise<void>;
}

/** The agent's instructions: its job description, the rules for all agents, and the whole file. */
export function InstructionsTab({ agent, files, reload }: InstructionsTabProps) {
  // A configError disables only the job description form. The form for the whole AGENT.md depends
  // on lock alone.
  const { id, name, slug, description, configError } = agent;
  // Closing the section takes its form out of the page. Typed text is held under keptAs outside
  // the component, so it isn't tied to the form staying open.
  const [isOpen, setIsOpen] = useState(false);
  // Null means that the description may be changed; otherwise this is the value that the card
  // shows as its lock. It also locks the AGENT.md form, because that file contains the description
  // and would be a way around the lock.
  const lock = useSettingLock(agent, 'description');
  const isOwner = useIsOwner();

  return (
    <div className="grid gap-5">
      <SectionCard
        title="Stellenbeschreibung"
        lock={lock}
        description={`In der 2. Person an ${theAgent(name, 'accusative')}: Aufgabe, Ton, worauf achten, was nie passieren darf.`}
        action={<FileName>AGENT.md</FileName>}
        bodyClassName="grid gap-3"
      >
        {lock === null && <ReadersLine of={agentTexts(agent)} />}
        <TextForm
          label="Stellenbeschreibung"
          keptAs={`${id} description`}
          saved={description}
          rows={12}
          isLocked={configError !== null}
          success="Stellenbeschreibung gespeichert"
          save={async (text) => {
            const stored = await api.updateAgent(id, { description: text });
            // Not awaited, because the form needs only the returned description. The reload is for
            // files.agentMd, which would otherwise still show the old job description in the
            // AGENT.md form.
            void reload();
            return stored.description;
          }}
        />
      </SectionCard>
      <SectionCard
        title="Für alle Agenten"
        lock={isOwner ? null : 'Die Anweisungen für alle Agenten ändert nur der Besitzer.'}
        description={
          <>
            Gilt für jeden Agenten und wird an jede Stellenbeschreibung angehängt. Kommentare{' '}
            <code className="font-mono text-label">{'<!-- … -->'}</code> sieht kein Agent.
          </>
        }
        action={<FileName>NORV.md</FileName>}
        bodyClassName="grid gap-3"
      >
        {isOwner && <ReadersLine of={{ type: 'agent', privateTo: null }} />}
        {files ? (
          <TextForm
            label="Für alle Agenten"
            keptAs="NORV.md"
            saved={files.norvMd}
            {...(isOwner && { hint: unreadText })}
            rows={10}
            success="Anweisungen für alle gespeichert"
            save={async (text) => {
              await api.writeNorvFile('NORV.md', text);
              // Awaited, unlike in the job description form: here the saved text is files.norvMd
              // itself, so save resolves only after the reload has finished.
              await reload();
              return text;
            }}
          />
        ) : (
          <LoadingSkeleton />
        )}
      </SectionCard>
      <SectionCard
        title="AGENT.md direkt bearbeiten"
        description={
          <>
            Kopf (zwischen den <code className="font-mono">---</code>) = Einstellungen, darunter die
            Stellenbeschreibung. Liegt unter{' '}
            <code className="font-mono text-label wrap-anywhere">
              {files?.path ?? `agents/${slug}`}/AGENT.md
            </code>{' '}
            — du kannst sie auch in VS Code öffnen, Norvd übernimmt Änderungen sofort.
          </>
        }
        action={
          <Button size="sm" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
            {isOpen ? 'Schließen' : 'Öffnen'}
          </Button>
        }
      >
        {isOpen &&
          (files ? (
            <TextForm
              code
              label="AGENT.md"
              keptAs={`${id} AGENT.md`}
              isLocked={lock !== null}
              saved={files.agentMd}
              rows={16}
              button="Prüfen & speichern"
              success="AGENT.md gespeichert"
              save={async (text) => {
                // Writes the head and the job description in one go, so this form can change
                // settings as well as text.
                await api.writeFile(id, 'AGENT.md', text);
                await reload();
                return text;
              }}
            />
          ) : (
            <LoadingSkeleton />
          ))}
      </SectionCard>
    </div>
  );
}

/** Warns people who write into the comment with which the file begins. */
function unreadText(text: string): string | null {
  // Both conditions are needed. An empty field has nothing to warn about, and a text such as "<!--
  // be brief -->" has content but leaves nothing once comments are removed. With "Be brief" below
  // that comment, the result is null and the warning goes away.
  const isUnread = text.trim() !== '' && withoutComments(text) === '';
  return isUnread
    ? 'Noch liest kein Agent etwas davon, denn alles steht in einem Kommentar. Schreib unter die Zeile mit „-->“.'
    : null;
}

function FileName({ children }: { children: ReactNode }) {
  return <span className="flex-none font-mono text-label text-text-3">{children}</span>;
}

/** Texts that were typed and not saved, by their `keptAs`. */
const typedTexts = keptEdits<{ text: string }>();

interface TextFormProps {
  /**
   * Serves only as the accessible name of the field; the visible heading comes from the
   * surrounding card.
   */
  label: string;
  /** The key under which unsaved text outlives the profile. */
  keptAs: string;
  /**
   * The text that edits are compared with. It may change while somebody types, for example after a
   * reload.
   */
  saved: string;
  rows: number;
  button?: string;
  success: string;
  code?: boolean;
  /**
   * Disables the field and the save button. The button for discarding stays usable, so a draft can
   * still be dropped.
   */
  isLocked?: boolean;
  /** Returns what the person should know about the text, or null. */
  hint?: (text: string) => string | null;
  /** Saves the text. Resolves to the stored version. */
  save: (text: string) => Promise<string>;
}

/** A form with one long text. A refused text stays in the field. */
function TextForm({
  label,
  keptAs,
  saved,
  rows,
  button = 'Speichern',
  success,
  code,
  isLocked,
  hint,
  save,
}: TextFormProps) {
  // Each keptAs has its own draft. The keys for the job description and AGENT.md contain the
  // agent's id, so drafts of two agents don't mix, whereas "NORV.md" is one key for all profiles,
  // as the text is the same everywhere.
  const form = useEdits({ text: saved }, typedTexts(keptAs));
  // Worked out on each render from the text in the field, so the hint follows the typing and
  // doesn't wait for a save.
  const note = hint?.(form.values.text);

  async function submit(): Promise<void> {
    // The text falls back to saved if the edits handed over contain none. The stored version goes
    // back to the form in the same shape, as it may differ from what was typed.
    const isSaved = await form.save(async ({ text = saved }) => ({ text: await save(text) }));
    // No success message after a refused save; the typed text is then still in the field.
    if (isSaved) toast.success(success);
  }

  return (
    <div className="grid gap-3">
      <Textarea
        {...(code && { code: true, spellCheck: false })}
        aria-label={label}
        // Without this, the font would display --> as an arrow.
        className="[font-variant-ligatures:none]"
        rows={rows}
        maxRows={40}
        disabled={isLocked}
        value={form.values.text}
        onChange={(event) => form.set('text', event.target.value)}
      />
      {note && (
        <p role="status" className="text-pretty text-waiting">
          {note}
        </p>
      )}
      {form.isChangedElsewhere && (
        <p role="status" className="text-pretty text-waiting">
          Inzwischen anderswo geändert — Speichern ersetzt diese Änderung.
        </p>
      )}
      <div className="flex flex-wrap gap-2">
        <Button
          variant="primary"
          disabled={isLocked || !form.isChanged}
          busy={form.isSaving}
          onClick={() => void submit()}
        >
          {button}
        </Button>
        {form.isChanged && (
          <Button disabled={form.isSaving} onClick={form.discard}>
            Verwerfen
          </Button>
        )}
        {form.isChanged && <span className="self-center text-text-3">Nicht gespeichert</span>}
      </div>
    </div>
  );
}
