// Loads and changes the attachments of an event. Each change takes effect at once, and only one runs at a time.

import { tryOnScopeDispose } from '@vueuse/core'
import { computed, shallowReactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMain } from '#renderer/core/bridge.ts'
import { formatBytesCompact } from '#renderer/core/byte-size.ts'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import type { EventAttachmentResult } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarEventAttachment } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { useEventNotices } from '../event/event-notices.ts'

export const LARGEST_FILE = formatBytesCompact(EVENT_ATTACHMENT_MAX_BYTES)

type Options = Readonly<{
  event: () => CalendarEvent
  isDisabled: () => boolean
  /** The change has created a new version of the event. */
  onChanged: (event: CalendarEvent) => void
}>

/** Identifies an event without its calendar, since the main calendar has two names. */
const identityOf = ({ source, accountId, id }: CalendarEvent): string =>
  JSON.stringify([source, accountId, id])

export const useEventFiles = ({ event, isDisabled, onChanged }: Options) => {
  const { t } = useI18n()
  const notices = useEventNotices()
  let isClosed = false
  tryOnScopeDispose(() => {
    isClosed = true
  })
  const state = shallowReactive({
    files: event().attachments ?? ([] as readonly CalendarEventAttachment[]),
    isBusy: false,
    /** The attachments have changed, but the provider did not return the new list. */
    mustRefresh: false,
    message: '',
    hasFailed: false,
  })
  const canManage = computed(() => {
    const { source, capabilities, status, accountEmail } = event()
    const isOpen = capabilities?.canManageAttachments === true && status !== 'cancelled'
    return source === 'outlook' && isOpen && Boolean(accountEmail)
  })
  const isUnavailable = computed(() => state.isBusy || isDisabled())

  let written = ''
  watch(event, next => {
    // The new event may date from before the running change, whose answer will be newer.
    if (state.isBusy && identityOf(next) === written) return
    state.files = next.attachments ?? []
  })

  const say = (message: string, hasFailed = false): void => void Object.assign(state, { message, hasFailed })

  const applyEvent = (changed: CalendarEvent): void => {
    state.files = changed.attachments ?? []
    onChanged(changed)
  }

  /** Runs a request. Returns null when another event is shown by the time of the answer. */
  const run = async <Data>(
    ask: () => Promise<IpcResult<Data>>,
    tellLateFailure?: () => void,
  ): Promise<IpcResult<Data> | null> => {
    written = identityOf(event())
    state.isBusy = true
    const answer = await ask()
    state.isBusy = false
    if (!isClosed && identityOf(event()) === written) return answer
    if (!answer.success) tellLateFailure?.()
    return null
  }

  const change = async (
    ask: () => Promise<IpcResult<EventAttachmentResult>>,
    successKey: string,
  ): Promise<boolean> => {
    say('')
    const tellFailure = notices.prepareFailure(event().title)
    const answer = await run(ask, () => tellFailure('calendar.popover.attachmentFailed'))
    if (!answer) return false
    if (!answer.success) {
      say(t('calendar.popover.attachmentFailed'), true)
      return false
    }
    const { event: changed, refreshRequired } = answer.data
    state.mustRefresh = refreshRequired
    if (changed) applyEvent(changed)
    say(t(refreshRequired ? 'calendar.popover.attachmentRefreshRequired' : successKey))
    return true
  }

  const address = () => ({
    eventId: event().id,
    accountEmail: event().accountEmail ?? '',
    platform: 'outlook',
  })

  return {
    state,
    canManage,
    isUnavailable,

    async upload(file: File): Promise<void> {
      if (isUnavailable.value || !canManage.value) return
      if (file.size > EVENT_ATTACHMENT_MAX_BYTES) {
        say(t('calendar.popover.attachmentTooLarge', { size: LARGEST_FILE }), true)
        return
      }
      const target = { ...address(), filename: file.name, mimeType: file.type }
      await change(async () => {
        const read = await readFile(file)
        if (!read.success) return read
        return callMain(main => main.calendar?.uploadAttachment({ ...target, fileBytes: read.data }))
      }, 'calendar.popover.attachmentAdded')
    },

    /** Returns whether the file was removed. */
    async remove(attachmentId: string): Promise<boolean> {
      if (isUnavailable.value || !canManage.value) return false
      const target = { ...address(), attachmentId }
      return change(
        () => callMain(main => main.calendar?.deleteAttachment(target)),
        'calendar.popover.attachmentRemoved',
      )
    },

    async refresh(): Promise<void> {
      if (isUnavailable.value) return
      const request = { ...address(), refreshAttachments: true, reportFailure: true }
      const answer = await run(() => callMain(main => main.calendar?.getEvent(request)))
      if (!answer) return
      if (!answer.success || !answer.data) {
        say(t('calendar.popover.attachmentRefreshRequired'), true)
        return
      }
      applyEvent(answer.data)
      state.mustRefresh = false
      say('')
    },
  }
}

/** The file may have been deleted from the disk since it was chosen. */
const readFile = (file: File): Promise<IpcResult<Uint8Array>> =>
  file.arrayBuffer().then(
    buffer => ({ success: true, data: new Uint8Array(buffer) }),
    (error: Error) => ({ success: false, error: { message: error.message } }),
  )
