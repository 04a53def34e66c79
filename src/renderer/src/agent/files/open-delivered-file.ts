// Opens a file that the agent has delivered, in the side pane or in the dialog. Only the latest request is shown.

import type { ProjectFileEntry } from '#shared/types/agent-home.ts'
import { awaitWriteBack } from '../drafts/write-backs.ts'
import type { AgentPaneFile } from '../session/types.ts'
import { fetchFileText } from './fetch-text.ts'
import { agentFileExtension, isTextType, previewType } from './file-kind.ts'
import { isStale, newOpenAttempt, stillOwnsSurface, withOpenTimeout } from './open-attempt.ts'
import { type FileReference, findRosterFile } from './roster.ts'

export type OpenOutcome = 'opened' | 'unavailable' | 'superseded' | 'timeout'

type Roster = readonly ProjectFileEntry[]

export type FilePlace = Readonly<{
  warn: (line: string) => void
  projectId: string | null
  /** Increases whenever another file is requested. This request has already increased it. */
  currentNumber: () => number
  isLoading: () => boolean
  /** Lists the files of the project, to find this one. */
  findRoster: () => Promise<Roster>
  /** Lists them again with new addresses. */
  readFreshRoster: () => Promise<Roster>
  /** Called when the file was found and will show soon. */
  begin: (file: ProjectFileEntry, needsText: boolean) => void
  show: (file: AgentPaneFile) => void
  close: () => void
}>

export const openDeliveredFile = async (reference: FileReference, place: FilePlace): Promise<OpenOutcome> => {
  const attempt = newOpenAttempt()
  const number = place.currentNumber()
  const isOvertaken = (): boolean => place.currentNumber() !== number

  const open = async (): Promise<OpenOutcome> => {
    await awaitWriteBack(place.projectId, reference)
    const roster = await place.findRoster()
    if (attempt.cancelled) return 'timeout'
    if (isOvertaken()) return 'superseded'
    const file = findRosterFile(roster, reference)
    const described = `name:*.${agentFileExtension(reference.name)} path:${reference.path ? 'yes' : '-'}`
    if (!file) {
      place.warn(`open failed reason:roster_miss ${described} roster:${roster.length}`)
      return 'unavailable'
    }
    const { name, path, kind, downloadUrl } = file
    if (!downloadUrl) {
      place.warn(`open failed reason:no_download_url ${described}`)
      return 'unavailable'
    }
    attempt.token = number
    const needsText = isTextType(previewType(name))
    place.begin(file, needsText)
    const shown = { name, path, kind, downloadUrl, ...(place.projectId && { projectId: place.projectId }) }
    if (!needsText) {
      place.show(shown)
      return 'opened'
    }
    const text = await fetchFileText({
      downloadUrl,
      findFreshUrl: async () => findRosterFile(await place.readFreshRoster(), reference)?.downloadUrl,
      isStale: () => isStale(attempt, place.currentNumber()),
    })
    if (!text) return attempt.cancelled ? 'timeout' : 'superseded'
    if (!text.content) return 'unavailable'
    place.show({ ...shown, ...text })
    return 'opened'
  }

  const outcome = await withOpenTimeout<OpenOutcome, OpenOutcome>(open(), 'timeout')
  if (outcome === 'timeout') attempt.cancelled = true
  if (outcome === 'opened' || isOvertaken()) return outcome
  // If this request has replaced an earlier one, nothing ends the loading state of that one.
  if (stillOwnsSurface(attempt, number) || place.isLoading()) place.close()
  return outcome
}
