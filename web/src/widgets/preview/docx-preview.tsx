import type { ReactNode } from 'react';
import { PreviewStates, type ServerPreviewProps } from './server-preview.tsx';

/** The document keeps its white paper in the dark theme. */
const DOCX_PREVIEW_STYLE = `
:root { color-scheme: light }
body { max-width: 760px; margin: 0 auto; padding: 2.5rem 1.5rem 4rem; background: #fff; color: #1a1a18;
  font: 15px/1.6 system-ui, sans-serif; overflow-wrap: break-word }
h1, h2, h3, h4, h5, h6 { line-height: 1.25; margin: 1.4em 0 0.5em }
h1 { font-size: 1.7em } h2 { font-size: 1.35em } h3 { font-size: 1.1em }
ul { margin: 0.5em 0; padding-left: 1.6em }
${[1, 2, 3, 4, 5, 6, 7, 8, 9].map((level) => `.level-${level} { margin-left: ${1.6 * (level - 1)}em }`).join(' ')}
p[class] { margin-block: 0.4em; padding-left: 1.6em; text-indent: -1.6em }
table { border-collapse: collapse; margin: 1em 0; max-width: 100%; font-variant-numeric: tabular-nums }
td, th { border: 1px solid #d5d5d0; padding: 0.35em 0.6em; text-align: left; vertical-align: top }
td p, th p { margin: 0 }
img { max-width: 100%; height: auto }
a { color: #1d5fc4 }
`;

/** Content security policy of the document. Its pictures are embedded, so it may load nothing. */
const DOCX_PREVIEW_POLICY = "default-src 'none'; img-src data:; style-src 'unsafe-inline'";

/** The text of a Word file as a page to read. */
export function DocxPreview(props: ServerPreviewProps) {
  return (
    <PreviewStates {...props} kind="docx">
      {({ html, imagesOmitted, hasChanges }) => (
        <div className="flex h-full min-h-0 flex-col">
          {hasChanges && (
            <DocumentNote>
              Das Dokument hat nachverfolgte Änderungen. Hier steht es so, als wären alle angenommen:
              Gelöschtes fehlt, und Neues ist nicht markiert.
            </DocumentNote>
          )}
          {imagesOmitted > 0 && (
            <DocumentNote>{imagesOmitted} große Bilder sind in der Vorschau weggelassen.</DocumentNote>
          )}
          <iframe
            title="Word-Vorschau"
            sandbox="allow-popups allow-popups-to-escape-sandbox"
            referrerPolicy="no-referrer"
            srcDoc={documentPage(html)}
            className="min-h-0 w-full flex-1 bg-[white]"
          />
        </div>
      )}
    </PreviewStates>
  );
}

/** A line above the document. */
function DocumentNote({ children }: { children: ReactNode }) {
  return <p className="flex-none border-b border-line px-4 py-2 text-label text-text-3">{children}</p>;
}

/** Wraps the document in a page. The base address makes relative links ineffective. */
function documentPage(html: string): string {
  return `<!doctype html><html lang="de"><head><meta charset="utf-8"><meta http-equiv="content-security-policy" content="${DOCX_PREVIEW_POLICY}"><base href="about:srcdoc"><style>${DOCX_PREVIEW_STYLE}</style></head><body>${html}</body></html>`;
}
