// Edits the hosts of a link for accounts that use the older invitations. Every change goes to the server at once, and
// the link is read again afterwards.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type {
  SchedulingEventType,
  SchedulingEventTypeStatus,
  SchedulingHost,
  SchedulingHostInvite,
  SchedulingHostRole,
} from '#shared/types/scheduling.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { hostErrorKey } from '../error-keys.ts'
import { collectiveConsentError } from '../links/link-states.ts'
import { schedulingTelemetry } from '../scheduling-telemetry.ts'

type Host = Readonly<{
  eventType: () => SchedulingEventType | undefined
  disabled: () => boolean
  /** Called with each version of the link that the server returns. */
  onUpdated: (eventType: SchedulingEventType) => void
  onBusy: (isBusy: boolean) => void
}>

type FailedInvitation = Readonly<{
  address: string
  /** The link before the invitation. */
  link: SchedulingEventType
}>

const INVALID = 'scheduling_invalid_response'

/** Returns the data if it answers the request, otherwise the code of what is wrong. */
const check = <Data>(
  answer: IpcResult<Data>,
  isMatch: (data: Data) => boolean,
): Readonly<{ data: Data; code?: never } | { data?: never; code: string }> => {
  if (!answer.success) return { code: answer.error.code ?? '' }
  return isMatch(answer.data) ? { data: answer.data } : { code: INVALID }
}

export const useHostsEditor = ({ eventType, disabled, onUpdated, onBusy }: Host) => {
  const notices = useEventNotices()
  const current = shallowRef<SchedulingEventType>()
  const email = ref('')
  const role = ref<SchedulingHostRole>('required')
  const mutating = ref(false)
  const refreshing = ref(false)
  const actionError = ref('')
  const rosterError = ref('')
  const inviteResult = shallowRef<SchedulingHostInvite | null>(null)
  const pendingRemoval = ref<string | null>(null)

  const locked = computed(() => disabled() || mutating.value)
  const canInvite = computed(() => current.value?.assignmentMode === 'collective')
  const isInvitationPending = computed(() => {
    const link = current.value
    return !link?.hosts || !canInvite.value || collectiveConsentError(link) !== undefined
  })

  let isAlive = true
  /** Numbers the requests. Only the latest may change anything. */
  let latest = 0
  const begin = (): (() => boolean) => {
    const number = ++latest
    return () => number === latest
  }

  const adopt = (link: SchedulingEventType): void => {
    const known = current.value?.id === link.id ? current.value.hosts : undefined
    current.value = { ...link, hosts: link.hosts ?? known ?? [] }
    rosterError.value = ''
    onUpdated(current.value)
  }

  const reread = async (id: string, isCurrent: () => boolean): Promise<SchedulingEventType | null> => {
    const answer = await callMain(main => main.calendar?.getSchedulingEventType(id))
    const { data, code } = check(answer, link => link.id === id)
    if (data && isCurrent()) adopt(data)
    else if (isCurrent()) rosterError.value = hostErrorKey(code)
    return data ?? null
  }

  const refreshHosts = async (): Promise<void> => {
    const link = current.value
    if (!link || locked.value || refreshing.value) return
    const isCurrent = begin()
    refreshing.value = true
    await reread(link.id, isCurrent)
    if (isCurrent()) refreshing.value = false
  }

  /** Runs one change at a time. `act` returns the code of a failure, or null. */
  const mutate = async (
    act: (link: SchedulingEventType, isCurrent: () => boolean) => Promise<string | null>,
  ): Promise<void> => {
    const link = current.value
    if (!link || locked.value) return
    const isCurrent = begin()
    const tellFailure = notices.prepareFailure()
    refreshing.value = false
    mutating.value = true
    actionError.value = ''
    onBusy(true)
    const code = await act(link, isCurrent)
    const errorKey = code === null ? '' : hostErrorKey(code)
    if (!isAlive) {
      if (errorKey) tellFailure(errorKey)
      return
    }
    if (isCurrent()) actionError.value = errorKey
    mutating.value = false
    onBusy(false)
  }

  /** Returns the code of a failure, or null. */
  const changeStatus = async (
    id: string,
    status: SchedulingEventTypeStatus,
    isCurrent: () => boolean,
  ): Promise<string | null> => {
    const answer = await callMain(main => main.calendar?.updateSchedulingEventType(id, { status }))
    const { data, code } = check(answer, link => link.id === id && link.status === status)
    if (data && isCurrent()) adopt(data)
    return code ?? null
  }

  /** An invitation whose result is unknown, or whose link is still paused because of it. */
  let unsettled: FailedInvitation | null = null

  /**
   * Finds out whether a failed invitation has reached the server after all, and returns that. If not, publishes a
   * paused link again.
   */
  const settle = async (invitation: FailedInvitation, isCurrent: () => boolean): Promise<boolean> => {
    const { address, link: before } = invitation
    const link = await reread(before.id, isCurrent)
    const isPausedInVain = link !== null && before.status === 'active' && !collectiveConsentError(link)
    const isSettled = isPausedInVain
      ? (await changeStatus(link.id, 'active', isCurrent)) === null
      : link !== null
    if (isCurrent()) unsettled = isSettled ? null : invitation
    if (!link) return false
    const isNew = ({ dorov_id }: SchedulingHost): boolean =>
      before.hosts?.every(host => host.dorov_id !== dorov_id) ?? false
    const isInvited = link.hosts?.some(host => host.status === 'pending' && isNew(host)) ?? false
    if (isInvited && isCurrent() && email.value.trim() === address) email.value = ''
    return isInvited
  }

  const inviteHost = async (isAddress: boolean): Promise<void> => {
    const address = email.value.trim()
    if (!address || !isAddress) {
      actionError.value = 'calendar.scheduling.hosts.invalidEmail'
      return
    }
    await mutate(async ({ id }, isCurrent) => {
      inviteResult.value = null
      const link = await reread(id, isCurrent)
      if (!link) return null
      const isLive = link.status === 'active'
      // A published link would continue to offer times of people who have not agreed.
      const failure = isLive ? await changeStatus(id, 'inactive', isCurrent) : null
      if (failure !== null) return failure
      // The link is paused now. From here on, either the invitation follows or the link is published again, even if
      // the editor has been closed.
      const invitation = { email: address, role: role.value }
      const answer = await callMain(main => main.calendar?.inviteSchedulingHost(id, invitation))
      const { data, code } = check(answer, invite => invite.event_type_id === id)
      if (!data) {
        // If an earlier invitation could not be settled, the link is still paused because of that one.
        const status = unsettled?.link.status ?? link.status
        return (await settle({ address, link: { ...link, status } }, isCurrent)) ? null : code
      }
      unsettled = null
      if (!isCurrent()) return null
      inviteResult.value = data
      role.value = data.role
      email.value = ''
      if (data.status === 'pending') schedulingTelemetry.cohostInviteSent()
      await reread(id, isCurrent)
      return null
    })
  }

  const updateHostRole = async (host: SchedulingHost, wanted: SchedulingHostRole): Promise<void> => {
    if (wanted === host.role) return
    await mutate(async ({ id }, isCurrent) => {
      pendingRemoval.value = null
      const answer = await callMain(main =>
        main.calendar?.updateSchedulingHostRole(id, host.dorov_id, { role: wanted }),
      )
      const { code = null } = check(
        answer,
        ({ event_type_id, dorov_id, role: stored }) =>
          event_type_id === id && dorov_id === host.dorov_id && stored === wanted,
      )
      if (!isCurrent()) return code
      if (code === null) schedulingTelemetry.cohostRoleUpdated(wanted)
      if (code === null || code === 'scheduling_conflict') await reread(id, isCurrent)
      return code
    })
  }

  /** Removes a host. The first call only asks the user to confirm. */
  const removeHost = async (host: SchedulingHost): Promise<void> => {
    if (pendingRemoval.value !== host.dorov_id) return
    await mutate(async ({ id }, isCurrent) => {
      const answer = await callMain(main => main.calendar?.removeSchedulingHost(id, host.dorov_id))
      const { code = null } = check(
        answer,
        ({ event_type_id, host_dorov_id }) => event_type_id === id && host_dorov_id === host.dorov_id,
      )
      if (!isCurrent()) return code
      const isNotFound = code === 'scheduling_not_found'
      if (code === null || isNotFound) pendingRemoval.value = null
      if (code === null) schedulingTelemetry.cohostRemoved()
      if (code !== null && code !== 'scheduling_conflict' && !isNotFound) return code
      const link = await reread(id, isCurrent)
      // Either the first answer was lost and the removal was sent again, or somebody else has removed the host.
      const isGone = link?.hosts?.every(({ dorov_id }) => dorov_id !== host.dorov_id)
      return isNotFound && isGone ? null : code
    })
  }

  watch(
    eventType,
    link => {
      const isOther = link?.id !== current.value?.id
      current.value = link
      // The link has been published since, so a later pause is the user's own decision.
      if (isOther || link?.status === 'active') unsettled = null
      if (!isOther) return
      begin()
      refreshing.value = false
      email.value = ''
      role.value = 'required'
      actionError.value = ''
      rosterError.value = ''
      inviteResult.value = null
      pendingRemoval.value = null
      void refreshHosts()
    },
    { immediate: true },
  )
  watch(
    disabled,
    isDisabled => {
      if (!isDisabled) void refreshHosts()
      else if (!mutating.value) {
        begin()
        refreshing.value = false
      }
    },
    { flush: 'sync' },
  )
  whenServersAnswerAgain(() => {
    const invitation = unsettled
    if (invitation)
      void mutate(async (_, isCurrent) => {
        await settle(invitation, isCurrent)
        return null
      })
    else if (rosterError.value) void refreshHosts()
  })
  tryOnScopeDispose(() => {
    isAlive = false
    begin()
    if (mutating.value) onBusy(false)
  })

  return reactive({
    current,
    email,
    role,
    mutating,
    refreshing,
    actionError,
    rosterError,
    inviteResult,
    pendingRemoval,
    locked,
    canInvite,
    isInvitationPending,
    refreshHosts,
    inviteHost,
    updateHostRole,
    removeHost,
  })
}
