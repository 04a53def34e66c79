import { wireTime } from '#main/foundation/absolute-time.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, type WireRecord, wireList } from '#shared/read-fields.ts'
import { type AgentRecent, RECENTS_PAGE_SIZE, UNTITLED } from '#shared/types/agent-home.ts'
import { checkAgentEnvelope } from '../api-envelope.ts'
import type { HomeRequests } from './home-requests.ts'

type Item = Omit<AgentRecent, 'unread'>

export type RecentsPage = Readonly<{
  agentItems: readonly Item[]
  pinnedItems: readonly Item[]
  /** Conversations for which the server has no title. */
  untitledIds: ReadonlySet<string>
  /** Conversations that were deleted, or never belonged in the list. */
  deletedAgentIds: readonly string[]
  /** This count and the next one include projects of other kinds. */
  rawUnpinnedCount: number
  rawCount: number
}>

const AGENT_PROJECT_TYPE = 'vedovud_agent'

const log = taggedLog('[AgentHome]')

/** Reads one page of the server's list of conversations, the last changed first. */
export const readRecentsPage = async (
  requests: HomeRequests,
  { offset, skipsPinned }: Readonly<{ offset: number; skipsPinned: boolean }>,
): Promise<RecentsPage> => {
  const answer = await requests.getRecord('/api/project/my', {
    from: 'agents',
    offset,
    limit: RECENTS_PAGE_SIZE,
    skip_cache: true,
    skip_pinned: skipsPinned || undefined,
  })
  const { data } = checkAgentEnvelope(answer)
  return pageOf(wireList((isRecord(data) ? data : answer).projects).filter(isRecord), offset)
}

const pageOf = (projects: readonly WireRecord[], offset: number): RecentsPage => {
  const agentItems: Item[] = []
  const pinnedItems: Item[] = []
  const untitledIds = new Set<string>()
  const deletedAgentIds: string[] = []
  let automationRuns = 0
  for (const project of projects) {
    const id = filledText(project.id)
    if (!id || project.type !== AGENT_PROJECT_TYPE) continue
    const isAutomationRun = project.origin === 'scheduled_run'
    if (project.is_delete === true || isAutomationRun) deletedAgentIds.push(id)
    else {
      const title = titleOf(project)
      const item = { id, name: title ?? UNTITLED, updateTime: changeTimeOf(project) }
      agentItems.push(item)
      if (!title) untitledIds.add(id)
      if (project.is_pinned === true) pinnedItems.push(item)
    }
    if (isAutomationRun) automationRuns++
  }
  if (automationRuns > 0) log.info('recents hid automation runs', { count: automationRuns, offset })
  return {
    agentItems,
    pinnedItems,
    untitledIds,
    deletedAgentIds,
    rawUnpinnedCount: projects.filter(project => project.is_pinned !== true).length,
    rawCount: projects.length,
  }
}

/**
 * Returns the title. A project that was created before its first prompt has its type as its name until it gets a title.
 */
const titleOf = ({ name }: WireRecord): string | undefined =>
  name === AGENT_PROJECT_TYPE ? undefined : filledText(name)

const changeTimeOf = ({ mtime, ctime, update_time, create_time }: WireRecord): string | null =>
  [mtime, ctime, update_time, create_time].map(wireTime).find(Boolean) ?? null
