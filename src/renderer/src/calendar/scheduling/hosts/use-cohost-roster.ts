// The co-hosts of the edited booking link: the owner's unsaved changes, the result of saving them, and invitations
// that are sent again or copied as a link.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, reactive, ref, shallowRef } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { writeClipboardText } from '#renderer/core/clipboard.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type {
  SchedulingAssignmentMode,
  SchedulingEventType,
  SchedulingHost,
  SchedulingHostRemoval,
} from '#shared/types/scheduling.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { schedulingCodeOf } from '../error-keys.ts'
import { emptyRosterDraft, isRosterDraftEmpty, type RosterDraft } from './roster-draft.ts'
import {
  applyRosterDraft,
  COHOST_V2_DISABLED_CODE,
  isRosterOpPending,
  ROSTER_ERROR_KEYS,
  type RosterOp,
} from './roster-save.ts'

type Options = Readonly<{
  writeClipboard?: (text: string) => Promise<boolean>
  /** The server has switched off co-hosts for this account. */
  onGateOff?: () => void
}>

type Link = Readonly<{
  eventTypeId: string
  /** The hosts for which the changes were planned. */
  hosts: readonly SchedulingHost[]
  mode: SchedulingAssignmentMode
}>

type Saved = Readonly<{
  kind: 'clean' | 'partial' | 'unknown'
  /** The link as it was read after saving. */
  eventType: SchedulingEventType | null
}>

const log = getLogger('Scheduling')

const COPIED_MS = 1800

/** With these codes the invitation is no longer valid, so the hosts on screen are outdated. */
const STALE_LINK_CODES = ['scheduling_invite_not_pending', 'scheduling_not_found', 'scheduling_conflict']

/** Sets and maps are keyed by host key, except `rowErrors`, which is keyed by row. */
export const useCohostRoster = ({ writeClipboard = writeClipboardText, onGateOff }: Options = {}) => {
  const notices = useEventNotices()
  // A shallow ref notices only a new draft object, so a change must replace the whole draft.
  // Editing it in place would leave isDirty as it was.
  const draft = shallowRef<RosterDraft>(emptyRosterDraft)
  const isDirty = computed(() => !isRosterDraftEmpty(draft.value))
  /** An address that has been typed but not added yet. */
  const typed = ref('')
  const rowErrors = ref(new Map<string, string>())
  const sectionErrorKey = ref<string | null>(null)
  const gateOff = ref(false)

  const resending = ref(new Set<string>())
  const resent = ref(new Set<string>())
  const resendErrors = ref(new Map<string, string>())

  const copying = ref(new Set<string>())
  const copied = ref(new Set<string>())
  const copyErrors = ref(new Map<string, string>())
  const copiedTimers = new Map<string, ReturnType<typeof setTimeout>>()

  /** Rises with each reset. Requests that started before it change nothing. */
  let generation = 0
  // Each request takes its own check before its first await. If it starts at generation 3 and a
  // reset raises that to 4, the check returns false from then on, and the request must leave the
  // shared state alone.
  const fence = (): (() => boolean) => {
    const started = generation
    return () => generation === started
  }

  const reset = (): void => {
    generation++
    draft.value = emptyRosterDraft
    typed.value = ''
    sectionErrorKey.value = null
    gateOff.value = false
    for (const keys of [resending, resent, copying, copied]) keys.value.clear()
    for (const errors of [rowErrors, resendErrors, copyErrors]) errors.value.clear()
    // A timer that survived the reset could remove the mark of a link that was copied after it.
    copiedTimers.forEach(clearTimeout)
    copiedTimers.clear()
  }
  // Disposing of the scope counts as a reset, so requests still under way find their check false
  // when they return.
  tryOnScopeDispose(reset)

  const markGateOff = (): void => {
    gateOff.value = true
    sectionErrorKey.value = `${ROSTER_ERROR_KEYS}.v2Unavailable`
    onGateOff?.()
  }

  /** Saves the draft. The caller makes sure that only one call runs at a time. */
  const commit = async ({ eventTypeId, hosts, mode }: Link): Promise<Saved> => {
    const isCurrent = fence()
    // Writes are collected first and reported later, because an operation that was answered with
    // success can still turn out to be pending once the outcome is known.
    const landed: LandedOp[] = []
    let eventType: SchedulingEventType | null = null
    rowErrors.value.clear()
    sectionErrorKey.value = null

    const outcome = await applyRosterDraft(hosts, draft.value, {
      async exec(op) {
        const answer = await writeOp(eventTypeId, op)
        if (!answer.success) return schedulingCodeOf(answer.error)
        // An answer without had_grant counts as false, so the same line serves added and changed
        // hosts.
        landed.push({ op, hadGrant: 'had_grant' in answer.data && answer.data.had_grant === true })
        return null
      },
      async reread() {
        const answer = await callMain(main => main.calendar?.getSchedulingEventType(eventTypeId))
        // A failed answer, another link or a link without hosts all give null, and eventType then
        // keeps what an earlier read stored.
        if (!answer.success || answer.data.id !== eventTypeId || !answer.data.hosts) return null
        eventType = answer.data
        return answer.data.hosts
      },
    })
    // This comes before the error keys below, so the outcome's own errorKey replaces the one that
    // markGateOff sets.
    if (outcome.kind !== 'clean' && outcome.gateOff && isCurrent()) markGateOff()
    // With an unknown outcome the draft stays as it is, none of the landed writes is reported, and
    // the caller gets no link even if one was read.
    if (outcome.kind === 'unknown') {
      if (isCurrent()) sectionErrorKey.value = outcome.errorKey
      return { kind: 'unknown', eventType: null }
    }

    const remaining = outcome.kind === 'clean' ? emptyRosterDraft : outcome.draft
    // Reporting does not depend on isCurrent: a write that took effect is counted even if the
    // editor was reset meanwhile. One that is still pending in the remaining draft is left out.
    for (const write of landed) if (!isRosterOpPending(remaining, write.op)) reportWrite(write)
    // After a reset the draft may already hold new changes, which this must not overwrite.
    if (isCurrent()) draft.value = remaining
    if (outcome.kind === 'clean') reportSave(mode, outcome.hosts)
    else if (isCurrent()) {
      rowErrors.value = new Map(Object.entries(outcome.rowErrors))
      sectionErrorKey.value = outcome.errorKey
    }
    return { kind: outcome.kind, eventType }
  }

  /**
   * Sends an invitation again, and returns the host's new version. `reread` says that the hosts on screen may be
   * outdated.
   */
  const resend = async (
    eventTypeId: string,
    hostKey: string,
  ): Promise<Readonly<{ host: SchedulingHost | null; reread: boolean }>> => {
    // The lock is per host: a second request for the same host ends here, while other hosts can be
    // handled at the same time.
    if (resending.value.has(hostKey)) return { host: null, reread: false }
    const isCurrent = fence()
    const tellFailure = notices.prepareFailure()
    resending.value.add(hostKey)
    resendErrors.value.delete(hostKey)
    const answer = await callMain(main => main.calendar?.resendSchedulingCohostInvite(eventTypeId, hostKey))
    const host = answer.success ? answer.data : null
    if (!isCurrent()) {
      // The editor is closed, so only a notice can report the failure.
      if (!answer.success) tellFailure(`${ROSTER_ERROR_KEYS}.resendFailed`)
      return { host, reread: false }
    }

    // This is reached only without a reset in between. After one, the same key could belong to a
    // newer request, and deleting it would lift that request's lock.
    resending.value.delete(hostKey)
    if (answer.success) {
      resent.value.add(hostKey)
      return { host, reread: false }
    }
    const { code } = answer.error
    log.warn(`Cohost resend failed reason:${code ?? 'unknown'}`)
    // A switched-off feature concerns the whole section, so the row gets no error and the hosts
    // are not read again.
    if (code === COHOST_V2_DISABLED_CODE) {
      markGateOff()
      return { host, reread: false }
    }
    const reason = code === 'scheduling_invite_cap_exceeded' ? 'inviteCapExceeded' : 'resendFailed'
    resendErrors.value.set(hostKey, `${ROSTER_ERROR_KEYS}.${reason}`)
    return { host, reread: true }
  }

  const copyInviteLink = async (
    eventTypeId: string,
    hostKey: string,
  ): Promise<Readonly<{ reread: boolean }>> => {
    if (copying.value.has(hostKey)) return { reread: false }
    const isCurrent = fence()
    copying.value.add(hostKey)
    copyErrors.value.delete(hostKey)
    const answer = await callMain(main => main.calendar?.getSchedulingCohostInviteLink(eventTypeId, hostKey))
    // The check before the write keeps a late link out of the clipboard after a reset. Writing
    // takes time as well, so the next line checks once more.
    const isWritten = answer.success && isCurrent() && (await writeClipboard(answer.data.url))
    if (!isCurrent()) return { reread: false }

    copying.value.delete(hostKey)
    if (isWritten) {
      track('calendar_cohost_invite_link_copied')
      showCopied(hostKey)
      return { reread: false }
    }
    // A link that arrived but could not be written gets the code clipboard. That is not among the
    // stale codes, so the row shows copyLinkFailed and no reread is asked for.
    const code = answer.success ? 'clipboard' : (answer.error.code ?? 'unknown')
    log.warn(`Cohost copy link failed reason:${code}`)
    if (code === COHOST_V2_DISABLED_CODE) {
      markGateOff()
      return { reread: false }
    }
    const isStale = STALE_LINK_CODES.includes(code)
    copyErrors.value.set(hostKey, `${ROSTER_ERROR_KEYS}.${isStale ? 'copyLinkStale' : 'copyLinkFailed'}`)
    return { reread: isStale }
  }

  const showCopied = (hostKey: string): void => {
    copied.value.add(hostKey)
    // Copying again restarts the time. With copies at 0 and 1000 ms the mark stays until 2800 ms;
    // without this line the first timer would remove it at 1800 ms. On the first copy there is no
    // timer, and clearing undefined does nothing.
    clearTimeout(copiedTimers.get(hostKey))
    copiedTimers.set(
      hostKey,
      setTimeout(() => copied.value.delete(hostKey), COPIED_MS),
    )
  }

  // The reactive wrapper unwraps the refs, so users read and assign the fields without .value.
  // Destructuring would lose that link for plain values such as typed.
  return reactive({
    draft,
    isDirty,
    typed,
    rowErrors,
    sectionErrorKey,
    gateOff,
    resending,
    resent,
    resendErrors,
    copying,
    copied,
    copyErrors,
    reset,
    commit,
    resend,
    copyInviteLink,
  })
}

type LandedOp = Readonly<{ op: RosterOp; hadGrant: boolean }>

const writeOp = (eventTypeId: string, op: RosterOp) =>
  callMain<SchedulingHost | SchedulingHostRemoval>(({ calendar }) => {
    switch (op.kind) {
      case 'add': {
        const { email, check } = op
        // An undefined check is left out of the request altogether, whereas false is sent.
        return calendar?.addSchedulingCohost(eventTypeId, { email, ...(check !== undefined && { check }) })
      }
      case 'check':
        return calendar?.setSchedulingCohostCheck(eventTypeId, op.hostKey, op.value)
      case 'remove':
        return calendar?.removeSchedulingHost(eventTypeId, op.hostKey)
    }
  })

/**
 * Added hosts are not reported here; they show up only in the counts of reportSave.
 */
const reportWrite = ({ op, hadGrant }: LandedOp): void => {
  if (op.kind === 'check') track('calendar_cohost_check_availability_toggled', { on: op.value })
  if (op.kind === 'remove') track('calendar_cohost_removed', { had_grant: hadGrant })
}

const reportSave = (mode: SchedulingAssignmentMode, hosts: readonly SchedulingHost[]): void =>
  track('calendar_event_type_saved', {
    mode,
    host_count: hosts.length,
    external_count: hosts.filter(({ cohost }) => cohost?.relationship === 'external').length,
  })
