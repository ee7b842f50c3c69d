/*
 * Lets a person write a skill as one Markdown text, starting from a filled-in example. The text
 * lives in this dialog until `create` sends it to the API; the id that comes back goes to the
 * parent through `onDone`.
 */
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { useFormActions } from '../../../widgets/forms/use-form-actions.ts';
import { DialogError, ToolDialog } from '../../tool-dialog.tsx';
import { SkillMdEditor } from './skill-md-editor.tsx';

/**
 * Starts with the frontmatter fields that the dialog's subtitle calls mandatory, so the person
 * only replaces their values.
 */
const NEW_SKILL_TEMPLATE = `---
name: mein-skill
description: Wann soll der Agent diesen Skill nutzen? (ein, zwei Sätze — danach entscheidet er)
---

# Titel

## Vorgehen
1. …
2. …

## Ergebnis
- …
`;

export interface NewSkillDialogProps {
  onClose: () => void;
  /** Called with the id of the new skill. */
  onDone: (skillId: string) => void;
}

/** The dialog to write a new skill, which then belongs only to this person. */
export function NewSkillDialog({ onClose, onDone }: NewSkillDialogProps) {
  const [text, setText] = useState(NEW_SKILL_TEMPLATE);
  const actions = useFormActions();

  // Runs through the form actions, which supply the busy state of the button and the error shown
  // above the editor. If the request fails, toast and `onDone` are skipped and the text stays in
  // the editor. Success doesn't call `onClose`, so closing is left to the parent's `onDone`.
  const create = () =>
    actions.run('create', async () => {
      const { id, name } = await api.createSkill(text);
      toast.success(`${name} angelegt`);
      onDone(id);
    });

  return (
    <ToolDialog
      wide
      title="Neuer Skill"
      subtitle="Frontmatter mit name und description ist Pflicht. Die description entscheidet, wann der Agent den Skill lädt."
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Abbrechen</Button>
          <Button variant="primary" busy={actions.isBusy} onClick={() => void create()}>
            Anlegen
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <DialogError text={actions.error} />
        <SkillMdEditor value={text} onChange={setText} />
      </div>
    </ToolDialog>
  );
}
