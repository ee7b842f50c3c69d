/*
 * Shows one artifact in the side panel, with a header for choosing the version and a body for the
 * content. The record and its versions come from `useArtifact`, and the version on screen is
 * worked out in each render from the person's choice, or else from the latest one. That one number
 * goes into the URLs of the body and into the menu, so preview, source, copy and download agree.
 * Until both artifact and version are known, the body gives way to a skeleton or an error.
 */
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { formatShortDate, truncateText } from '../../../client/format.ts';
import { closeViewer } from '../../../client/loading/loaders.ts';
import { navigate } from '../../../client/router.ts';
import { useAppStore, type Viewer } from '../../../client/store.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Select } from '../../../ui/controls/select.tsx';
import { MonitorIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { PreviewLoadError, PreviewSkeleton } from '../../../widgets/preview/states.tsx';
import { artifactKindLabels } from '../../../widgets/records/artifacts.tsx';
import { LiveArtifactViewer } from '../../live/live-artifact-viewer.tsx';
import { setArtifactLive } from '../actions/live-state.ts';
import { useArtifact } from '../use-artifact.ts';
import { ArtifactPanelMenu } from './artifact-panel-menu.tsx';
import { PanelBody, type PanelView } from './panel-body.tsx';
import { type PanelFrame, PanelHeader } from './panel-header.tsx';

/** How long the note stays that tells a person who could read their chats on a screen on the wall. */
const KIOSK_NOTE_MS = 12_000;

export interface ArtifactPanelProps {
  /**
   * The request from the store. Its identity counts and not just its content: a new object with
   * the same id and version still resets the choice below.
   */
  descriptor: Extract<Viewer, { type: 'artifact' }>;
  frame: PanelFrame;
}

/** The panel for an artifact, with its versions, its source and its menu. */
export function ArtifactPanel({ descriptor, frame }: ArtifactPanelProps) {
  const { id } = descriptor;
  // `gone` takes precedence over everything else in the body. `error` comes last and shows only
  // while there is no artifact to draw, so an error that arrives beside a loaded artifact doesn't
  // replace the page.
  const { artifact, versions, gone, error, reload } = useArtifact(id);
  // Gives the header a title while `artifact` is still loading. If the store has no record either,
  // the header shows "…".
  const storedTitle = useAppStore(({ artifacts }) => artifacts[id]?.title);
  // Choosing another version keeps this view, because the component stays mounted. Another
  // artifact starts with the preview again, because `PanelSheet` uses the id as the key.
  const [view, setView] = useState<PanelView>('preview');
  // The version is stored together with the descriptor it was chosen under, so that a later
  // request can be told apart from a choice in the select. A `version` of undefined means "follow
  // the latest" and not "none".
  const [choice, setChoice] = useState({ descriptor, version: descriptor.version });
  // When the panel is opened again from another place, show the version that was requested there.
  if (choice.descriptor !== descriptor) setChoice({ descriptor, version: descriptor.version });

  // Undefined until the artifact has loaded, and then `version` can be undefined too, which the
  // checks below rely on.
  const latest = artifact?.version;
  // A card in the chat opens its own version. An older version takes no entries, so a live page follows the newest one.
  if (artifact?.live && choice.version === latest) setChoice({ descriptor, version: undefined });
  // With 5 as the latest version, a live page opened at 5 has its choice cleared above, so it
  // moves on to 6 when that arrives. Opened at 3, it stays at 3. A page that isn't live and was
  // opened at 5 also stays at 5.
  const version = choice.version ?? latest;
  // Can be undefined, for example while the list is empty. The subtitle then becomes an empty
  // string, since its missing parts are filtered out.
  const shown = versions.find((one) => one.version === version);
  const title = artifact?.title ?? storedTitle ?? '…';
  return (
    <div className="flex h-full flex-col">
      <PanelHeader
        kind={artifact?.kind}
        kindLabel={artifact && artifactKindLabels[artifact.kind]}
        title={title}
        subtitle={[shown && formatShortDate(shown.created), shown?.change].filter(Boolean).join(' · ')}
        frame={frame}
      >
        {versions.length > 1 && (
          <Select
            label="Fassung"
            size="sm"
            value={String(version)}
            display={`v${version}`}
            onChange={(next) => setChoice({ descriptor, version: Number(next) })}
            options={versions.toReversed().map((one) => ({
              value: String(one.version),
              label: [
                `v${one.version}`,
                formatShortDate(one.created),
                one.change && truncateText(one.change, 60),
              ]
                .filter(Boolean)
                .join(' · '),
            }))}
          />
        )}
        {artifact && version !== undefined && (
          <ArtifactPanelMenu artifact={artifact} version={version} view={view} setView={setView} />
        )}
        {artifact && (
          <IconButton
            label="Kiosk — Vollbild für einen Bildschirm"
            side="bottom"
            onClick={() => {
              // The sheet is open for as long as the store has a `viewer`, so the button closes it
              // explicitly instead of leaving that to the change of route.
              closeViewer();
              navigate({ section: 'kiosk', id });
              toast('Auf diesem Gerät bleibst du angemeldet', {
                description:
                  'Wer den Kiosk oben rechts verlässt, sieht deine Chats. Kommen andere an den Bildschirm, öffne dort einen Nur-lesen-Link.',
                duration: KIOSK_NOTE_MS,
              });
            }}
          >
            <MonitorIcon aria-hidden />
          </IconButton>
        )}
      </PanelHeader>
      {gone ? (
        <PreviewLoadError message={gone} />
      ) : artifact && version !== undefined && latest !== undefined ? (
        <PanelBody
          kind={artifact.kind}
          title={title}
          url={api.artifactUrl(id, { version })}
          sourceUrl={api.artifactSourceUrl(id, version)}
          downloadUrl={api.artifactUrl(id, { version, download: true })}
          view={view}
          notice={artifact.liveOff && <LiveOffNotice id={id} title={title} />}
          liveViewer={
            artifact.kind === 'html' &&
            artifact.live && (
              <LiveArtifactViewer
                artifact={artifact}
                version={version}
                latest={latest}
                focusInstruct={descriptor.focus === 'instruct' ? descriptor : null}
              />
            )
          }
        />
      ) : error ? (
        <PreviewLoadError message={error} retry={reload} />
      ) : (
        <PreviewSkeleton />
      )}
    </div>
  );
}

/** A page that was live shows neither its data nor that they still exist. */
function LiveOffNotice({ id, title }: { id: string; title: string }) {
  // Nothing here hides the notice after success. The panel stops passing it to `PanelBody` once
  // the artifact's `liveOff` is no longer set.
  const actions = useActions();
  return (
    <div className="flex flex-none flex-wrap items-center justify-between gap-x-3 gap-y-1 border-b border-line bg-side px-3 py-2 text-ui">
      <p className="min-w-0">Diese Seite ist nicht mehr live. Die Einträge sind noch da.</p>
      <Button
        size="sm"
        variant="primary"
        busy={actions.isBusy}
        onClick={() => void actions.run('live', () => setArtifactLive(id, title, true))}
      >
        Wieder live schalten
      </Button>
    </div>
  );
}
