import { callMain } from '#renderer/core/bridge.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import type { AgentFileRecord } from '../session/types.ts'

export type FileReference = Readonly<{ name: string; path?: string | undefined }>

/**
 * The path counts first, since files in several folders can have one name. The agent's own begins outside of the project.
 */
export const findRosterFile = <File extends AgentFileRecord>(
  roster: readonly File[],
  { name, path }: FileReference,
): File | undefined =>
  (path &&
    (roster.find(file => file.name === path || file.path === path) ??
      roster.find(file => path.endsWith(`/${file.path}`)))) ||
  roster.find(file => file.name === name)

/** With fresh addresses. Null when the project cannot be asked. */
export const readRoster = async (projectId: string): Promise<readonly ProjectFileEntry[] | null> => {
  const answer = await callMain(main => main.nativeAgent?.homeProjectFiles({ projectId }))
  return answer.success ? answer.data : null
}

/** With a fresh address. Nothing when the project has no such file, or cannot be asked. */
export const readRosterFile = async (
  projectId: string,
  reference: FileReference,
): Promise<ProjectFileEntry | undefined> => findRosterFile((await readRoster(projectId)) ?? [], reference)
