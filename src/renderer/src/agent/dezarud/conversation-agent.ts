// Who runs the conversation in view: the default agent, or one of the user's own Dezarud agents. Each view has a selection
// of its own. The last choice is remembered for new conversations; one that has begun keeps its agent.

import { computed, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { useDezarudAgentFeature } from '#renderer/core/dezarud-agent-feature.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { DezarudChatAgent, DezarudTarget } from '#shared/types/dezarud.ts'

/** In place of one, null is the default agent. */
export type DezarudAgentChoice = Readonly<{
  /** The user. */
  ownerId: string
  agent: DezarudChatAgent
}>

type Host = Readonly<{
  /** Another value means that another conversation is in view. */
  conversationKey: () => unknown
  /** Of the conversation in view, once it has one. */
  projectId: () => string | null | undefined
  /** Whether that conversation is still without an agent, so that it gets the remembered one. */
  isFresh: (isBound: boolean) => boolean
  /** The user wants another agent than that of the conversation in view. */
  onAgentChanged: (isBound: boolean) => void
}>

const STORAGE_PREFIX = 'vedovud:dezarud-selected:'

export const useAgentConversationSelection = (host: Host) => {
  const { enabled: dezarudAgentEnabled } = useDezarudAgentFeature()
  const selected = shallowRef<DezarudAgentChoice | null>(null)
  const preferenceReady = shallowRef(false)
  const executionTargetPending = shallowRef(false)
  /** The conversation in view has begun with an agent. */
  let isBound = false
  /** Whose choice is remembered. Empty until that is known. */
  let preferenceOwner = ''
  // A wait that finds its number raised has been overtaken.
  let selectionRun = 0
  let preferenceRun = 0

  const select = (choice: DezarudAgentChoice | null): void => {
    selectionRun++
    selected.value = choice
  }

  const selectPreferred = (): void => {
    select(dezarudAgentEnabled.value ? readPreferred(preferenceOwner) : null)
  }

  const restorePreference = async (): Promise<void> => {
    const run = preferenceRun
    const session = await callMainPlain(main => main.auth?.getSession())
    if (run !== preferenceRun) return
    if (!session.success) warn('agent selection restore failed', session.error)
    const ownerId = session.success && session.data?.dorovId
    if (ownerId) {
      preferenceOwner = ownerId
      if (host.isFresh(isBound)) selectPreferred()
    }
    preferenceReady.value = true
  }

  const readName = async (target: DezarudTarget): Promise<void> => {
    const run = selectionRun
    const directory = await callMain(main => main.nativeAgent?.dezarudChatAgents())
    if (run !== selectionRun) return
    if (!directory.success) return warn('executor display metadata unavailable', directory.error)
    const { ownerId, agents } = directory.data
    const agent = agents.find(({ id, serverId }) => id === target.agentId && serverId === target.serverId)
    if (agent && ownerId === target.ownerId) select({ ownerId, agent })
  }
  whenServersAnswerAgain(() => {
    if (selected.value && isNameless(selected.value.agent)) void readName(targetOf(selected.value))
  })

  watch(
    host.conversationKey,
    () => {
      isBound = false
      executionTargetPending.value = Boolean(host.projectId())
      if (executionTargetPending.value) select(null)
      else if (host.isFresh(isBound)) selectPreferred()
      else selectionRun++
    },
    // The first message can follow in the same moment, and must not go to the agent of the conversation before.
    { immediate: true, flush: 'sync' },
  )
  watch(
    dezarudAgentEnabled,
    isEnabled => {
      preferenceRun++
      if (isEnabled) return void restorePreference()
      preferenceReady.value = true
      if (!isBound && !host.projectId()) select(null)
    },
    { immediate: true },
  )
  listenToMain(main =>
    main.auth?.onLoggedOut(() => {
      preferenceRun++
      preferenceReady.value = true
      preferenceOwner = ''
      isBound = false
      executionTargetPending.value = false
      select(null)
    }),
  )

  return {
    dezarudAgentEnabled,
    /** Null is the default agent. */
    selectedChatAgent: computed(() => selected.value?.agent ?? null),
    /** Who gets the first message. */
    executionTarget: computed(() => selected.value && targetOf(selected.value)),
    /** A stored conversation has not told yet who runs it. */
    executionTargetPending,
    /** Before that, a conversation would begin with the wrong agent. */
    preferenceReady,

    selectChatAgent(choice: DezarudAgentChoice | null, startsNew = true): void {
      if (!dezarudAgentEnabled.value) return
      const former = selected.value
      preferenceRun++
      preferenceReady.value = true
      preferenceOwner = choice?.ownerId || preferenceOwner || former?.ownerId || ''
      storePreferred(preferenceOwner, choice)
      select(choice)
      const isOther = !isSameTarget(former && targetOf(former), choice && targetOf(choice))
      if (startsNew && isOther) host.onAgentChanged(isBound)
    },

    /** The conversation in view says who runs it, which from now on stays so. */
    async restoreExecutionTarget(target: DezarudTarget | null): Promise<void> {
      isBound = true
      executionTargetPending.value = false
      if (!target) return select(null)
      const known = selected.value
      select(known && isSameTarget(targetOf(known), target) ? known : describeUnknown(target))
      await readName(target)
    },
  }
}

const targetOf = ({ ownerId, agent }: DezarudAgentChoice): DezarudTarget => ({
  ownerId,
  agentId: agent.id,
  serverId: agent.serverId,
  serverSlug: agent.serverSlug,
})

const isSameTarget = (one: DezarudTarget | null, other: DezarudTarget | null): boolean =>
  one?.agentId === other?.agentId && one?.serverId === other?.serverId && one?.ownerId === other?.ownerId

/** Until the directory has told more. */
const describeUnknown = ({ ownerId, agentId, serverId, serverSlug }: DezarudTarget): DezarudAgentChoice => ({
  ownerId,
  agent: {
    id: agentId,
    serverId,
    serverSlug,
    serverName: serverSlug,
    displayName: agentId,
    description: '',
    runtime: '',
    status: '',
  },
})

const isNameless = ({ id, displayName }: DezarudChatAgent): boolean => displayName === id

/** Null for the default agent, and for whatever is no agent. */
const readPreferred = (ownerId: string): DezarudAgentChoice | null => {
  if (!ownerId) return null
  try {
    const agent = parseAgent(JSON.parse(localStorage.getItem(STORAGE_PREFIX + ownerId) ?? 'null'))
    return agent && { ownerId, agent }
  } catch (error) {
    warn('new-chat preference unavailable', error)
    return null
  }
}

const storePreferred = (ownerId: string, choice: DezarudAgentChoice | null): void => {
  if (!ownerId) return
  try {
    if (choice) localStorage.setItem(STORAGE_PREFIX + ownerId, JSON.stringify(choice.agent))
    else localStorage.removeItem(STORAGE_PREFIX + ownerId)
  } catch (error) {
    warn('agent selection persistence failed', error)
  }
}

const parseAgent = (value: unknown): DezarudChatAgent | null => {
  const { id, serverId, serverSlug, serverName, displayName, description, runtime, status } = recordOf(value)
  const agent = { id, serverId, serverSlug, serverName, displayName, description, runtime, status }
  return hasOnlyTexts(agent) ? agent : null
}

const hasOnlyTexts = <Name extends string>(
  record: Readonly<Record<Name, unknown>>,
): record is Readonly<Record<Name, string>> => Object.values(record).every(value => typeof value === 'string')

const warn = (event: string, cause: unknown): void =>
  console.warn(`[AgentConversationSelection] ${event}`, cause)
