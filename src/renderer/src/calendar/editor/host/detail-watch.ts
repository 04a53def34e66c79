// Keeps an event up to date while its card is open. It is read at once, after changes, and at intervals. A newer
// version waits while the user is working on the card.

import { shallowReactive } from 'vue'
import { omitUndefined } from '#shared/read-fields.ts'
import type { CalendarEvent, GetEventParams } from '#shared/types/calendar-event.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import { type EventVersion, trackNewestVersion } from './newest-version.ts'

/** Pause between reads, by the number of failures in a row. */
const POLL_MS = [5_000, 10_000, 30_000] as const
const LONGEST_POLL_MS = 60_000

type HeldVersion = EventVersion & Readonly<{ isAfterSave: boolean }>

type Host = Readonly<{
  startTimer(delayMs: number, fire: () => void): () => void
  readEvent(request: GetEventParams): Promise<IpcResult<CalendarEvent | null>>
  /** The event as the views show it, if they do. */
  findRow(): CalendarEvent | undefined
  isCardBusy(): boolean
  /** Whether the user has unsaved edits, which a newer version would replace. */
  holdsEdits(): boolean
  /** Starts the card again with this version. */
  show(version: EventVersion): void
  /** The card continues with this version, whose content is the same: only a guest has answered. */
  setEtag(etag: string): void
}>

export type DetailWatch = ReturnType<typeof watchDetail>

export const watchDetail = (opened: CalendarEvent, host: Host) => {
  const { id: eventId, source: platform, accountEmail } = opened
  const versions = trackNewestVersion(opened)
  const state = shallowReactive({
    /** The event as it was last read. */
    event: opened,
    /** The server no longer has the event. It is then read again only after a change, or when the user asks for it. */
    isUnavailable: false,
    held: null as HeldVersion | null,
    /** The card has saved the event and waits for the saved version. */
    isAwaitingSaved: false,
  })

  let isStopped = false
  let isReading = false
  /** Something has changed since the last request, so its answer is outdated. */
  let mustReadAgain = false
  let failures = 0
  let canRefreshAttachments = platform === 'outlook'
  let cancelPoll = (): void => {}

  const read = async (): Promise<void> => {
    mustReadAgain = isReading
    if (isReading || isStopped) return
    cancelPoll()
    isReading = true
    do {
      mustReadAgain = false
      await readOnce()
    } while (mustReadAgain && !isStopped)
    isReading = false
    if (isStopped || state.isUnavailable) return
    cancelPoll = host.startTimer(POLL_MS[failures] ?? LONGEST_POLL_MS, () => void read())
  }

  const readOnce = async (): Promise<void> => {
    const row = host.findRow()
    const isAfterSave = state.isAwaitingSaved
    const refreshProvider = isAfterSave || versions.needsProvider(row)
    const refreshAttachments =
      canRefreshAttachments && state.event.capabilities?.canManageAttachments === true
    const calendarId = row?.calendarId ?? opened.calendarId
    const answer = await host.readEvent(
      omitUndefined({
        eventId,
        platform,
        accountEmail,
        refreshProvider,
        refreshAttachments,
        reportFailure: true,
        ...(refreshProvider && { calendarId }),
      }),
    )
    if (isStopped || mustReadAgain) return
    if (!answer.success) return handleReadFailure(answer.error, refreshAttachments)
    // Events in the calendar of an IMAP mailbox cannot be read singly, only in the list.
    if (!answer.data) return
    failures = 0
    Object.assign(state, { isUnavailable: false, event: answer.data })
    const reading = { row, detail: answer.data, isFromProvider: refreshProvider, isAfterSave }
    const { isChanged, hasSameContent, ...version } = versions.processReading(reading)
    const { etag } = version.event
    const isAtWork = host.isCardBusy() || host.holdsEdits()
    // Otherwise the server would refuse the user's changes.
    if (isChanged && hasSameContent && etag && isAtWork && !state.held && !isAfterSave) host.setEtag(etag)
    else if (isChanged || state.held) offer({ ...version, isAfterSave })
  }

  const handleReadFailure = ({ status, code }: IpcError, refreshAttachments: boolean): void => {
    if (status === 404 && refreshAttachments) {
      // The event may still exist: the server also answers 404 when it cannot fetch the attachments.
      canRefreshAttachments = false
      mustReadAgain = true
      return
    }
    state.isUnavailable = status === 404 || code === 'event_not_found'
    if (!state.isUnavailable) failures++
  }

  const offer = (version: HeldVersion): void => {
    if (host.isCardBusy() || host.holdsEdits()) state.held = version
    else show(version)
  }

  const show = ({ event, skipDetailEnrichment, isAfterSave }: HeldVersion): void => {
    Object.assign(state, { event, held: null })
    if (isAfterSave) state.isAwaitingSaved = false
    host.show({ event, skipDetailEnrichment })
  }

  /** Shows the newer version because the user wants it, even if that replaces their edits. */
  const showHeld = (): void => {
    const { held, isAwaitingSaved } = state
    if (held && !host.isCardBusy() && (held.isAfterSave || !isAwaitingSaved)) show(held)
  }

  void read()
  return {
    state,
    /** To be called when the event may have changed. */
    read,
    /** To be called when the card has saved the event and stays open. */
    readSaved(): void {
      Object.assign(state, { isAwaitingSaved: true, held: null })
      void read()
    },
    /**
     * To be called when the card has changed the event's files and received this version. An answer that is still on
     * its way may be older.
     */
    recordFileChange(changed: CalendarEvent): void {
      versions.recordFileChange(changed)
      void read()
    },
    showHeld,
    /** To be called when the card is no longer busy. */
    settle(): void {
      if (!host.holdsEdits()) showHeld()
    },
    stop(): void {
      isStopped = true
      cancelPoll()
    },
  }
}
