// Keeps an event up to date while its card is open: reads it at once, when something has changed, and by the clock. A
// newer version waits while the user is at work on the card.

import { shallowReactive } from 'vue'
import { omitUndefined } from '#shared/read-fields.ts'
import type { CalendarEvent, GetEventParams } from '#shared/types/calendar-event.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import { type EventVersion, trackNewestVersion } from './newest-version.ts'

/** After so many failures in a row. */
const POLL_MS = [5_000, 10_000, 30_000] as const
const LONGEST_POLL_MS = 60_000

type HeldVersion = EventVersion & Readonly<{ isAfterSave: boolean }>

type Surroundings = Readonly<{
  startTimer(delayMs: number, fire: () => void): () => void
  readEvent(request: GetEventParams): Promise<IpcResult<CalendarEvent | null>>
  /** The event as the views have it, while they show it. */
  findRow(): CalendarEvent | undefined
  isCardBusy(): boolean
  /** A newer version would take away what the user has begun. */
  holdsEdits(): boolean
  /** The card starts afresh with it. */
  show(version: EventVersion): void
  /** The card goes on with this one, which says the same: a guest has answered. */
  takeEtag(etag: string): void
}>

export type DetailWatch = ReturnType<typeof watchDetail>

export const watchDetail = (opened: CalendarEvent, around: Surroundings) => {
  const { id: eventId, source: platform, accountEmail } = opened
  const versions = trackNewestVersion(opened)
  const state = shallowReactive({
    /** As it was last read. */
    event: opened,
    /** The server no longer has it. Only a change or the user lets it be read again. */
    isUnavailable: false,
    held: null as HeldVersion | null,
    /** The card has saved the event, and shows next how it is now. */
    isAwaitingSaved: false,
  })

  let isStopped = false
  let isReading = false
  /** Something has happened since the event was asked for, so that answer is too old. */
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
    cancelPoll = around.startTimer(POLL_MS[failures] ?? LONGEST_POLL_MS, () => void read())
  }

  const readOnce = async (): Promise<void> => {
    const row = around.findRow()
    const isAfterSave = state.isAwaitingSaved
    const refreshProvider = isAfterSave || versions.needsProvider(row)
    const refreshAttachments =
      canRefreshAttachments && state.event.capabilities?.canManageAttachments === true
    const calendarId = row?.calendarId ?? opened.calendarId
    const answer = await around.readEvent(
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
    if (!answer.success) return takeFailure(answer.error, refreshAttachments)
    // Of an event in the calendar of an IMAP mailbox there is only the list.
    if (!answer.data) return
    failures = 0
    Object.assign(state, { isUnavailable: false, event: answer.data })
    const reading = { row, detail: answer.data, isFromProvider: refreshProvider, isAfterSave }
    const { isChanged, hasSameContent, ...version } = versions.takeReading(reading)
    const { etag } = version.event
    const isAtWork = around.isCardBusy() || around.holdsEdits()
    // Otherwise the server would refuse what the user is writing.
    if (isChanged && hasSameContent && etag && isAtWork && !state.held && !isAfterSave) around.takeEtag(etag)
    else if (isChanged || state.held) offer({ ...version, isAfterSave })
  }

  const takeFailure = ({ status, code }: IpcError, refreshAttachments: boolean): void => {
    if (status === 404 && refreshAttachments) {
      // The event may well be there: the server answers so when it cannot fetch its attachments.
      canRefreshAttachments = false
      mustReadAgain = true
      return
    }
    state.isUnavailable = status === 404 || code === 'event_not_found'
    if (!state.isUnavailable) failures++
  }

  const offer = (version: HeldVersion): void => {
    if (around.isCardBusy() || around.holdsEdits()) state.held = version
    else show(version)
  }

  const show = ({ event, skipDetailEnrichment, isAfterSave }: HeldVersion): void => {
    Object.assign(state, { event, held: null })
    if (isAfterSave) state.isAwaitingSaved = false
    around.show({ event, skipDetailEnrichment })
  }

  /** At the user's wish, also over what they have begun. */
  const showHeld = (): void => {
    const { held, isAwaitingSaved } = state
    if (held && !around.isCardBusy() && (held.isAfterSave || !isAwaitingSaved)) show(held)
  }

  void read()
  return {
    state,
    /** Something may have changed. */
    read,
    /** The card has saved the event and stays open. */
    readSaved(): void {
      Object.assign(state, { isAwaitingSaved: true, held: null })
      void read()
    },
    /** The card has changed the event's files and has this version of it. What is being read may be older. */
    noteFileChange(changed: CalendarEvent): void {
      versions.noteFileChange(changed)
      void read()
    },
    showHeld,
    /** The card is no longer busy. */
    settle(): void {
      if (!around.holdsEdits()) showHeld()
    },
    stop(): void {
      isStopped = true
      cancelPoll()
    },
  }
}
