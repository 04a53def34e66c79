import { callMain } from '#renderer/core/bridge.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import type { AgentFileRecord } from '../session/types.ts'

export type FileReference = Readonly<{ name: string; path?: string | undefined }>

/** The path counts first, since files in several folders can have one name. */
export const findRosterFile = <File extends AgentFileRecord>(
  roster: readonly File[],
  { name, path }: FileReference,
): File | undefined =>
  (path && (roster.find(file => file.name === path || file.path === path) ?? findByOwnPath(roster, path))) ||
  roster.find(file => file.name === name)

/** The agent's own path begins outside of the project. The file with the most of its folders is meant. */
const findByOwnPath = <File extends AgentFileRecord>(
  roster: readonly File[],
  ownPath: string,
): File | undefined =>
  roster
    .filter(({ path }) => ownPath.startsWith('/') && ownPath.endsWith(`/${path}`))
    .sort(({ path: one = '' }, { path: other = '' }) => other.length - one.length)[0]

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
