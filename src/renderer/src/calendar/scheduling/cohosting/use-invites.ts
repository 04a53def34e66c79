// Invitations to host other people's booking links, for accounts that use the older invitations.

import { tryOnScopeDispose } from '@vueuse/core'
import { reactive, ref, shallowRef, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import type { SchedulingHostInvite, SchedulingHostInviteAnswer } from '#shared/types/scheduling.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { hostErrorKey } from '../error-keys.ts'
import { schedulingTelemetry } from '../scheduling-telemetry.ts'

/**
 * `disabled` is asked again at each start of a request. `onBusy` tells the owner when an answer is
 * being sent and when that is over.
 */
type Host = Readonly<{ disabled: () => boolean; onBusy: (isBusy: boolean) => void }>

/** The possible answers to an invitation, by its status. */
export const INVITE_ANSWERS: Readonly<
  Record<SchedulingHostInvite['status'], readonly SchedulingHostInviteAnswer[]>
> = { pending: ['accepted', 'declined'], accepted: ['revoked'], declined: [], revoked: [] }

export const useInvites = ({ disabled, onBusy }: Host) => {
  const notices = useEventNotices()
  const invites = shallowRef<readonly SchedulingHostInvite[]>([])
  const loaded = ref(false)
  const loading = ref(false)
  const loadError = ref('')
  /** Message keys by the invitation's id. */
  const rowErrors = ref(new Map<string, string>())
  const respondingId = ref<string | null>(null)
  let isAlive = true

  const refreshInvites = async (): Promise<void> => {
    // Reading the list and answering exclude each other. A list requested before an answer could
    // otherwise arrive after it and bring back the old status.
    if (disabled() || loading.value || respondingId.value) return
    loading.value = true
    const answer = await callMain(main => main.calendar?.listSchedulingHostInvites())
    if (!isAlive) return
    loading.value = false
    loadError.value = answer.success ? '' : hostErrorKey(answer.error.code)
    // A failed load keeps the invitations that were listed before.
    if (!answer.success) return
    invites.value = answer.data
    loaded.value = true
    rowErrors.value.clear()
  }

  const respond = async (
    invite: SchedulingHostInvite,
    response: SchedulingHostInviteAnswer,
  ): Promise<void> => {
    if (disabled() || loading.value || respondingId.value) return
    // An accepted invitation can only be revoked, for example, so a late click on "declined" sends
    // nothing.
    if (!INVITE_ANSWERS[invite.status].includes(response)) return
    const { id } = invite
    respondingId.value = id
    rowErrors.value.delete(id)
    onBusy(true)
    const tellFailure = notices.prepareFailure(invite.event_type_name)
    const answer = await callMain(main => main.calendar?.respondSchedulingHostInvite(id, response))
    // The scope's disposal has already called `onBusy(false)`, so only a failure is left to tell.
    if (!isAlive) {
      if (!answer.success) tellFailure(hostErrorKey(answer.error.code))
      return
    }

    const updated = answer.success ? answer.data : null
    // The answer must be about the same invitation and link, and show the requested status, before
    // it replaces the row.
    const isTaken =
      updated?.id === id && updated.event_type_id === invite.event_type_id && updated.status === response
    if (isTaken) {
      invites.value = invites.value.map(other => (other.id === id ? updated : other))
      if (response === 'revoked') schedulingTelemetry.cohostRevoked()
      else schedulingTelemetry.cohostInviteResponded(response)
    }
    // Has to be released before the refresh below, which returns at once while an answer is being
    // sent.
    respondingId.value = null
    onBusy(false)
    if (isTaken) return

    const code = answer.success ? 'scheduling_invalid_response' : answer.error.code
    // The list is outdated in these cases. The error stays beside the row.
    if (answer.success || code === 'scheduling_invite_not_pending') await refreshInvites()
    // An earlier attempt may have succeeded while its answer was lost.
    const hasLanded = invites.value.some(other => other.id === id && other.status === response)
    // Set after the refresh, because a successful one clears all row messages. If an acceptance
    // got through but its answer was lost, a second try is refused as not pending, the refreshed
    // row shows `accepted`, and no error appears.
    if (answer.success || !hasLanded) rowErrors.value.set(id, hostErrorKey(code))
  }

  void refreshInvites()
  // It could not be loaded while another change was running.
  watch(disabled, () => !loaded.value && void refreshInvites())
  // Asks again only if the last load failed.
  whenServersAnswerAgain(() => loadError.value && void refreshInvites())
  tryOnScopeDispose(() => {
    isAlive = false
    // Without this, the owner would stay busy for good, as `respond` skips its own release once
    // the scope is gone.
    if (respondingId.value) onBusy(false)
  })

  return reactive({ invites, loaded, loading, loadError, rowErrors, respondingId, refreshInvites, respond })
}
