// Selects the agent that runs the conversation on screen: the default agent, or one of the user's own Dezarud agents. Each
// view has its own selection. New conversations begin with the last choice, and a conversation that has begun keeps its
// agent.

import { computed, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain, callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { useDezarudAgentFeature } from '#renderer/core/dezarud-agent-feature.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { DezarudChatAgent, DezarudTarget } from '#shared/types/dezarud.ts'

/** A chosen agent. Wherever a choice is expected, null stands for the default agent. */
export type DezarudAgentChoice = Readonly<{
  /** The id of the user. */
  ownerId: string
  agent: DezarudChatAgent
}>

type Host = Readonly<{
  /** Another value means that another conversation is on screen. */
  conversationKey: () => unknown
  /** The project of the conversation on screen, once it has one. */
  projectId: () => string | null | undefined
  /** Whether that conversation still has no agent, so that it gets the remembered one. */
  isFresh: (isBound: boolean) => boolean
  /** The user wants an agent other than the one of the conversation on screen. */
  onAgentChanged: (isBound: boolean) => void
}>

const STORAGE_PREFIX = 'vedovud:dezarud-selected:'

export const useAgentConversationSelection = (host: Host) => {
  const { enabled: dezarudAgentEnabled } = useDezarudAgentFeature()
  const selected = shallowRef<DezarudAgentChoice | null>(null)
  const preferenceReady = shallowRef(false)
  const executionTargetPending = shallowRef(false)
  /** Whether the conversation on screen has begun with an agent. */
  let isBound = false
  /** The user whose choice is remembered. Empty until that is known. */
  let preferenceOwner = ''
  // Asynchronous steps compare these numbers, and stop if a newer step has begun.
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
    // Synchronous: the first message can follow immediately, and must not go to the agent of the previous conversation.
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
    /** Null for the default agent. */
    selectedChatAgent: computed(() => selected.value?.agent ?? null),
    /** The agent that gets the first message. */
    executionTarget: computed(() => selected.value && targetOf(selected.value)),
    /** True until a stored conversation has reported which agent runs it. */
    executionTargetPending,
    /** Before this is true, a conversation could begin with the wrong agent. */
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

    /** Called when the conversation on screen reports its agent, which then stays the same. */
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

/** Fills in the ids until the directory has loaded. */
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

/** Returns null for the default agent, and for a record that is no agent. */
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
