// The roster: the files of an agent's project, as the server lists them.

import { callMain } from '#renderer/core/bridge.ts'
import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import type { AgentFileRecord } from '../session/types.ts'

export type FileReference = Readonly<{ name: string; path?: string | undefined }>

/** Finds a file by its path, or else by its name, because files in different folders can have the same name. */
export const findRosterFile = <File extends AgentFileRecord>(
  roster: readonly File[],
  { name, path }: FileReference,
): File | undefined =>
  (path && (roster.find(file => file.name === path || file.path === path) ?? findByOwnPath(roster, path))) ||
  roster.find(file => file.name === name)

/** Finds a file by the agent's absolute path, which begins outside the project. The longest matching path wins. */
const findByOwnPath = <File extends AgentFileRecord>(
  roster: readonly File[],
  ownPath: string,
): File | undefined =>
  roster
    .filter(({ path }) => ownPath.startsWith('/') && ownPath.endsWith(`/${path}`))
    .sort(({ path: one = '' }, { path: other = '' }) => other.length - one.length)[0]

/** Lists the files of a project with new addresses. Returns null when the request fails. */
export const readRoster = async (projectId: string): Promise<readonly ProjectFileEntry[] | null> => {
  const answer = await callMain(main => main.nativeAgent?.homeProjectFiles({ projectId }))
  return answer.success ? answer.data : null
}

/** Finds a file with a new address. Returns undefined when the project has no such file, or the request fails. */
export const readRosterFile = async (
  projectId: string,
  reference: FileReference,
): Promise<ProjectFileEntry | undefined> => findRosterFile((await readRoster(projectId)) ?? [], reference)
