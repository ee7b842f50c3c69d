import type { ReactNode } from 'react';
import { Button } from '../ui/controls/button.tsx';
import { Input } from '../ui/controls/field.tsx';
import { isEnter } from '../ui/keys.ts';
import type { Decision } from './use-decision.ts';

/** The title of a card, which says in one line what it is about. */
export function CardTitle({ children }: { children: ReactNode }) {
  return <p className="text-head font-medium wrap-anywhere text-pretty">{children}</p>;
}

/** The error message of a card's last request. */
export function CardError({ text }: { text: string | null | undefined }) {
  if (!text) return null;
  return (
    <p role="alert" className="text-label text-blocked">
      {text}
    </p>
  );
}

/** A remark with a muted label, such as "Warum: …". */
export function Remark({ label, children }: { label: string; children: ReactNode }) {
  return (
    <p className="whitespace-pre-wrap wrap-anywhere text-text-2">
      <span className="text-text-3">{label}</span> {children}
    </p>
  );
}

export interface UnusedTextProps {
  /** The sentence that tells why the text was not used. */
  reason: string;
  onDiscard: () => void;
  /** The text that the person had written. */
  children: ReactNode;
}

/** Keeps what a person has typed into a card that was then decided without it, for example on another device. */
export function UnusedText({ reason, onDiscard, children }: UnusedTextProps) {
  return (
    <div role="status" className="grid justify-items-start gap-2 rounded-control bg-quiet px-3 py-2">
      <p className="text-pretty">{reason} Du hattest geschrieben:</p>
      {children}
      <Button size="sm" onClick={onDiscard}>
        Verwerfen
      </Button>
    </div>
  );
}

export interface EditButtonProps {
  decision: Pick<Decision, 'reconsider' | 'isUnderWay'>;
  editing: boolean;
  onEditing: (editing: boolean) => void;
}

/** Opens and closes the fields in which a person changes a proposal. */
export function EditButton({ decision, editing, onEditing }: EditButtonProps) {
  return (
    <Button
      disabled={decision.isUnderWay}
      onClick={() => {
        if (!editing) decision.reconsider();
        onEditing(!editing);
      }}
    >
      {editing ? 'Fertig' : 'Ändern'}
    </Button>
  );
}

export interface RejectFormProps {
  placeholder: string;
  reason: string;
  onReason: (reason: string) => void;
  busy: boolean;
  decision: EditButtonProps['decision'];
  onReject: () => void;
  onBack: () => void;
}

/** Replaces a card's actions while the person enters the reason for a rejection. */
export function RejectForm(props: RejectFormProps) {
  const { placeholder, reason, onReason, busy, decision, onReject, onBack } = props;
  return (
    <>
      <Input
        autoFocus
        aria-label="Begründung"
        placeholder={placeholder}
        className="text-ellipsis"
        value={reason}
        onChange={(event) => {
          if (decision.reconsider()) onReason(event.target.value);
        }}
        onKeyDown={(event) => {
          if (isEnter(event)) onReject();
        }}
      />
      <Button variant="danger" busy={busy} onClick={onReject}>
        Ablehnen
      </Button>
      <Button
        variant="ghost"
        disabled={decision.isUnderWay}
        onClick={() => {
          if (decision.reconsider()) onBack();
        }}
      >
        Zurück
      </Button>
    </>
  );
}
