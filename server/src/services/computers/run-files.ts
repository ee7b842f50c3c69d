import { ofAgent } from '@norv/shared/text';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { RunLocation } from '#engine/types.ts';
import type { Computers } from './index.ts';

/** The daemon's tools that read or write files of the run. `needs` tells whether a call reads any. */
const FILE_TOOLS: Record<string, { needs(args: Record<string, unknown>): boolean; writes?: boolean }> = {
  // People may close the laptop once they have the result, and its files in "outputs" are shown after the run.
  report_result: { needs: () => true },
  artifact: { needs: ({ file }) => Boolean(file) },
  show: { needs: () => true },
  read_document: { needs: () => true },
  public_link: { needs: () => true },
  create_document: { needs: () => false, writes: true },
  create_spreadsheet: { needs: () => false, writes: true },
  create_presentation: { needs: () => false, writes: true },
  create_pdf: { needs: () => false, writes: true },
  mac_files: { needs: () => false, writes: true },
};

/**
 * Makes a tool see the files of a run that works on a node, and the run see the files of the tool. On this machine, the
 * tool and the run share their folders, and nothing happens.
 */
export function sharingFiles(computer: Computers | undefined, key: string, tool: McpToolDef): McpToolDef {
  const access = FILE_TOOLS[tool.name];
  if (!computer || !access) return tool;
  return {
    ...tool,
    handler: async (args, meta) => {
      if (access.needs(args)) await computer.syncFiles(key);
      const result = await tool.handler(args, meta);
      if (access.writes) await computer.syncFiles(key);
      return result;
    },
  };
}

/**
 * Why a run does not see its project's folder yet: its container is older than the project, and is kept for other work.
 * Null if it sees the folder.
 */
export async function hiddenFolder(
  computer: Computers | undefined,
  agentName: string,
  { computerKey, execution }: Pick<RunLocation, 'computerKey' | 'execution'>,
  folder: string,
): Promise<string | null> {
  const isHidden = execution?.location === 'container' && (await computer?.lacksFolder(computerKey, folder));
  return isHidden
    ? `Der Computer ${ofAgent(agentName)} zeigt den Ordner dieses neuen Projekts erst, wenn die andere Arbeit dort fertig ist.`
    : null;
}
