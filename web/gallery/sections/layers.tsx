/*
 * Gathers what opens above the page: dialogs, questions, sheets, a popover, a tooltip, menus, a
 * command palette and toasts. Most of them get the element that opens them as a prop or as their
 * child and need no state here. The archive question and the palette are controlled instead: a
 * click sets a boolean in `Layers`, and `onOpenChange` reports when it has to change. The actions
 * touch no real data; they end in a toast, in the state of this component or in nothing.
 */
import { useState } from 'react';
import { Button, IconButton } from '../../src/ui/controls/button.tsx';
import { Field, Input, SearchInput } from '../../src/ui/controls/field.tsx';
import { Select } from '../../src/ui/controls/select.tsx';
import {
  ArchiveIcon,
  EllipsisIcon,
  FolderIcon,
  MessageCircleIcon,
  PencilIcon,
  PinIcon,
  SettingsIcon,
  Trash2Icon,
} from '../../src/ui/icons.ts';
import { AlertDialog } from '../../src/ui/layers/alert-dialog.tsx';
import { CommandGroup, CommandItem, CommandMenu } from '../../src/ui/layers/command.tsx';
import { CommandDialog } from '../../src/ui/layers/command-dialog.tsx';
import { Dialog, DialogClose } from '../../src/ui/layers/dialog.tsx';
import {
  ContextMenu,
  DropdownMenu,
  MenuHeading,
  MenuItem,
  MenuSeparator,
  MenuSub,
} from '../../src/ui/layers/menu.tsx';
import { Popover } from '../../src/ui/layers/popover.tsx';
import { Sheet } from '../../src/ui/layers/sheet.tsx';
import { toast } from '../../src/ui/layers/toast.tsx';
import { Tooltip } from '../../src/ui/layers/tooltip.tsx';
import { ActionList } from '../../src/widgets/action-list.tsx';
import { ConfirmButton } from '../../src/widgets/forms/confirm-button.tsx';
import { KeyValue } from '../../src/widgets/panel.tsx';
import { toastError } from '../../src/widgets/toast-error.ts';
import { numbers, Sample, Samples } from '../sample.tsx';

/**
 * The entries that `ActionList` draws inside the context menu. They need nothing from the
 * component's state, so they stand outside it and are not built again on each render. Choosing
 * `pin` shows a toast, while the other two have empty handlers. The icons are hidden from screen
 * readers, because the label beside them already says the same.
 */
const ACTIONS = [
  { key: 'rename', label: 'Umbenennen', icon: <PencilIcon aria-hidden />, onSelect: () => {} },
  { key: 'pin', label: 'Anheften', icon: <PinIcon aria-hidden />, onSelect: () => toast('Angeheftet') },
  {
    key: 'delete',
    label: 'Löschen…',
    icon: <Trash2Icon aria-hidden />,
    // Choosing this entry deletes nothing. The dropdown menu's archive entry, by contrast, sets
    // `archiving` and so leads to a question first.
    onSelect: () => {},
    destructive: true,
    group: true,
  },
];

/**
 * Keeps the state above the layers, so that a value does not depend on whether the content of its
 * layer is mounted. The model picked in the first dialog is still there when it opens again,
 * whereas the name beside it is uncontrolled and lives only as long as its input. Both buttons in
 * that dialog's footer just close it: neither saves or takes back anything, so a changed model
 * stays after either.
 */
export function Layers() {
  // True while the command palette is open. The button sets it, the dialog reports back through
  // `onOpenChange`, and the commands set it to false in `onSelect`. They have to do so themselves,
  // because a controlled dialog closes only when this value changes.
  const [palette, setPalette] = useState(false);
  // The text in the search field of the long dialog. It filters nothing: the points come from
  // `numbers(1, 31)` whatever is typed, so the body stays long enough to scroll.
  const [change, setChange] = useState('');
  // Opens the archive question. That dialog stands beside the dropdown menu and not inside it,
  // because content of the menu can vanish as soon as the menu closes. This is why it needs a
  // flag, while `ConfirmButton` further up wraps its own button and needs none.
  const [archiving, setArchiving] = useState(false);
  // The text typed into the palette, kept apart from `change`, which belongs to the long dialog.
  // The component hands over the full set of commands at all times and leaves the matching to
  // `CommandMenu`. Two chats share a name there, so their ids come from the position, `chat_2` and
  // `chat_3`, and only the last has a `detail` by which a reader can tell them apart.
  const [search, setSearch] = useState('');
  // Has to be one of the `value` entries of the select, here `opus` or `sonnet`, so that the field
  // starts with a choice already made.
  const [model, setModel] = useState('sonnet');
  return (
    <Samples>
      <Sample name="Dialog: auch ein Menü darin schließt zuerst nur sich">
        <Dialog
          trigger={<Button>Projekt umbenennen</Button>}
          title="Projekt umbenennen"
          description="Der Name steht in PROJECT.md. Der Ordner behält seinen Namen, damit laufende Aufträge ihn finden."
          footer={
            <>
              <DialogClose>
                <Button>Abbrechen</Button>
              </DialogClose>
              <DialogClose>
                <Button variant="primary">Speichern</Button>
              </DialogClose>
            </>
          }
        >
          <div className="grid gap-4">
            <Field label="Name">
              <Input defaultValue="Website-Relaunch" />
            </Field>
            <Button onClick={() => toastError(new Error('Der Name ist vergeben.'))}>Prüfen</Button>
            <Field label="Modell">
              <Select
                value={model}
                onChange={setModel}
                options={[
                  { value: 'opus', label: 'Opus' },
                  { value: 'sonnet', label: 'Sonnet' },
                ]}
              />
            </Field>
          </div>
        </Dialog>
        <Dialog trigger={<Button>Langer Dialog</Button>} title="Was sich geändert hat" size="lg">
          <SearchInput label="Änderungen suchen" value={change} onChange={setChange} className="mb-2" />
          {numbers(1, 31).map((number) => (
            <p key={number} className="py-1.5">
              Punkt {number}: Der Inhalt scrollt, Titel und Knöpfe bleiben stehen.
            </p>
          ))}
        </Dialog>
      </Sample>
      <Sample name="Frage, die beantwortet werden muss">
        <ConfirmButton
          title="Chat mit Lukas löschen?"
          text="Der Verlauf verschwindet aus der Liste, Lukas startet mit einem frischen Chat und neuer Session."
          confirmLabel="Löschen"
          destructive
          onConfirm={() => toast.success('Chat gelöscht')}
        >
          <Button variant="danger-ghost">Chat löschen…</Button>
        </ConfirmButton>
      </Sample>
      <Sample name="Blatt vom Rand">
        <Sheet trigger={<Button>Von rechts</Button>} title="Lukas">
          <div className="p-5">
            <KeyValue k="Vertrauensstufe">L1 · fragt nach</KeyValue>
          </div>
        </Sheet>
        <Sheet trigger={<Button>Von unten</Button>} title="Teilen" side="bottom">
          <div className="p-5 text-text-2">Für Handys, wo der Daumen ist.</div>
        </Sheet>
      </Sample>
      <Sample name="Kleine Ebene">
        <Popover label="Details zu dieser Antwort" trigger={<Button>Details</Button>}>
          <div className="grid w-60 gap-1.5">
            <b className="mb-1 font-medium">Details zu dieser Antwort</b>
            <KeyValue k="Zeit">09:41</KeyValue>
            <KeyValue k="KI-Programm">über Claude</KeyValue>
            <KeyValue k="Tokens">12 k Tokens</KeyValue>
          </div>
        </Popover>
        <Tooltip text="Geht sofort raus und lässt sich nicht zurückholen." side="bottom">
          <Button variant="ghost">Tooltip</Button>
        </Tooltip>
      </Sample>
      <Sample name="Menü">
        <DropdownMenu
          trigger={
            <IconButton label="Menü für Website-Relaunch" variant="outline">
              <EllipsisIcon aria-hidden />
            </IconButton>
          }
        >
          <MenuHeading>Projekt</MenuHeading>
          <MenuItem icon={<PencilIcon aria-hidden />} shortcut="F2">
            Umbenennen
          </MenuItem>
          <MenuSub label="Abteilung" icon={<FolderIcon aria-hidden />}>
            <MenuItem checked onSelect={() => {}}>
              Erben (Büro)
            </MenuItem>
            <MenuItem checked={false} onSelect={() => {}}>
              Büro
            </MenuItem>
            <MenuItem checked={false} level={1} onSelect={() => {}}>
              Buchhaltung
            </MenuItem>
          </MenuSub>
          <MenuItem icon={<MessageCircleIcon aria-hidden />} trailing="ab 2" disabled>
            Runde mit allen Mitgliedern
          </MenuItem>
          <MenuSeparator />
          <MenuItem icon={<ArchiveIcon aria-hidden />} destructive onSelect={() => setArchiving(true)}>
            Archivieren
          </MenuItem>
        </DropdownMenu>
        <AlertDialog
          open={archiving}
          onOpenChange={setArchiving}
          title="„Website-Relaunch“ archivieren?"
          text="Chats und Aufträge bleiben erhalten und laufen danach ohne Projekt."
          confirmLabel="Archivieren"
          destructive
          onConfirm={() => toast.success('„Website-Relaunch“ archiviert')}
        />
        <ContextMenu
          target={
            <button
              type="button"
              className="rounded-control border border-dashed border-line-strong px-4 py-1.5 text-ui text-text-3"
            >
              Rechtsklick, langer Druck oder Menütaste
            </button>
          }
        >
          <ActionList actions={ACTIONS} />
        </ContextMenu>
      </Sample>
      <Sample name="Befehle">
        <Button onClick={() => setPalette(true)}>Suchen ⌘K</Button>
        <CommandDialog
          open={palette}
          onOpenChange={(open) => {
            // The palette is open only as far as this state says. Without this line a wish to
            // close that comes from the dialog itself would have no effect.
            setPalette(open);
            // Runs on each change the dialog reports, whether to open or to close. Someone who
            // types half a word and then dismisses the palette finds an empty field the next time,
            // not a list still narrowed by the old text.
            setSearch('');
          }}
          title="Befehlspalette"
          description="Chat, Agent oder Bereich suchen"
        >
          <CommandMenu
            label="Befehlspalette"
            placeholder="Chat, Agent, Artefakt oder Bereich…"
            search={search}
            onSearchChange={setSearch}
            empty="Nichts gefunden."
          >
            <CommandGroup heading="Chats">
              {['Lukas', 'Recherche-Agent für Hosting', 'Ida', 'Ida'].map((name, index) => (
                <CommandItem
                  // biome-ignore lint/suspicious/noArrayIndexKey: two of one name are two entries
                  key={index}
                  id={`chat_${index}`}
                  keywords={`chat ${name}`}
                  icon={<MessageCircleIcon aria-hidden />}
                  detail={index === 3 ? 'in Steuer 2026' : undefined}
                  trailing="Chat"
                  onSelect={() => setPalette(false)}
                >
                  {name}
                </CommandItem>
              ))}
            </CommandGroup>
            <CommandGroup heading="Einstellungen">
              <CommandItem
                id="settings"
                keywords="einstellungen settings allgemein"
                icon={<SettingsIcon aria-hidden />}
                shortcut="⌘,"
                onSelect={() => setPalette(false)}
              >
                Einstellungen
              </CommandItem>
            </CommandGroup>
          </CommandMenu>
        </CommandDialog>
      </Sample>
      <Sample name="Meldungen">
        <Button onClick={() => toast.success('Chat gelöscht', { description: 'Lukas fängt frisch an.' })}>
          Erfolg
        </Button>
        <Button onClick={() => toastError(new Error('Nur Besitzer dürfen das ändern.'))}>Fehler</Button>
        <Button
          onClick={() =>
            toast('„Firefox auf Mac“ möchte sich verbinden', {
              description: 'Nur zulassen, wenn du das gerade selbst gekoppelt hast.',
              duration: 60_000,
              action: { label: 'Zulassen', onClick: () => {} },
              cancel: { label: 'Ablehnen', onClick: () => {} },
            })
          }
        >
          Mit Frage
        </Button>
        <Button
          onClick={() => {
            // The id is kept in the click's own closure. Two quick clicks therefore have two
            // loading messages, and each timer finishes the one it belongs to.
            const id = toast.loading('Sicherung läuft …');
            // Passing the same `id` turns the loading message into the finished one; without it
            // the success would appear as a second message. The 1500 ms take the place of real
            // work. The callback touches no state of this component, so it may still run after the
            // section has left the page.
            setTimeout(() => toast.success('Gesichert', { id }), 1500);
          }}
        >
          Lädt, dann fertig
        </Button>
      </Sample>
    </Samples>
  );
}
