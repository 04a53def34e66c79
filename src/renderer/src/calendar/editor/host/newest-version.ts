// Decides whether the list or the single event is newer, since either can be ahead of the other. The one that has
// changed since both were last read is the newer one.

import { omitUndefined } from '#shared/read-fields.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import {
  contentFingerprint,
  detailFingerprint,
  hasSameDescription,
  haveSameContent,
  listFingerprint,
} from './event-fingerprints.ts'

export type EventVersion = Readonly<{
  event: CalendarEvent
  /** The event comes from the list; the version that the card would read singly is older. */
  skipDetailEnrichment: boolean
}>

type Reading = Readonly<{
  /** The event in the list, if that is loaded. */
  row: CalendarEvent | undefined
  detail: CalendarEvent
  /** The server has asked the provider for this version. */
  isFromProvider: boolean
  /** The event was read because the card has saved it. */
  isAfterSave: boolean
}>

export const trackNewestVersion = (opened: CalendarEvent) => {
  /** Fingerprints of the versions that were read last. */
  let rowBefore: string | null = listFingerprint(opened)
  let detailBefore: string | null = null
  let shownBefore: string | null = null
  let contentBefore: string | null = null
  /** The `etag` of the version that the card itself created by changing attachments. */
  let ownEtag: string | undefined
  /** Fingerprint of the row for which the provider has already been asked. */
  let refreshedRow: string | null = null
  /** Fingerprint of the row from before the card saved the event, until the list has caught up. */
  let staleRow: string | null = null
  let isListAhead = false

  /** Whether the list is newer than the single event. */
  const isRowNewer = (rowNow: string | null, detailNow: string): boolean => {
    if (rowNow === detailNow) return false
    if (rowNow !== null && rowNow !== rowBefore) return true
    if (detailBefore !== null) return detailNow === detailBefore && isListAhead
    return rowNow !== null || isListAhead
  }

  return {
    /** Whether to ask the provider, because the server's copy can be as old as the list. */
    needsProvider: (row: CalendarEvent | undefined): boolean =>
      row !== undefined && listFingerprint(row) !== refreshedRow,

    recordFileChange({ etag }: CalendarEvent): void {
      ownEtag = etag
    },

    processReading({
      row,
      detail,
      isFromProvider,
      isAfterSave,
    }: Reading): EventVersion & Readonly<{ isChanged: boolean; hasSameContent: boolean }> {
      const [rowNow, detailNow] = [row ? listFingerprint(row) : null, listFingerprint(detail)]
      const hasSameText = row !== undefined && hasSameDescription(row, detail)
      if (isFromProvider && (hasSameText || isAfterSave)) refreshedRow = rowNow
      if (isAfterSave) staleRow = rowNow === detailNow ? null : rowNow
      else if (rowNow !== staleRow) staleRow = null
      isListAhead = !hasSameText && isRowNewer(rowNow, detailNow)

      const isRowUsable = row !== undefined && !isAfterSave && staleRow === null
      const skipDetailEnrichment = isRowUsable && isListAhead
      const event =
        isRowUsable && (hasSameText || isListAhead) ? mergeDetail(row, detail, hasSameText) : detail

      const shownNow = `${skipDetailEnrichment ? 'list' : 'detail'}:${detailFingerprint(event)}`
      const contentNow = contentFingerprint(event)
      // At first, the card shows the event from a list.
      const hasSameContent = contentBefore
        ? contentNow === contentBefore
        : haveSameContent(event, opened) && hasSameDescription(event, opened)
      const isOwnVersion = ownEtag !== undefined && event.etag === ownEtag && hasSameContent
      const isChanged = shownBefore
        ? shownNow !== shownBefore
        : skipDetailEnrichment || listFingerprint(event) !== rowBefore
      rowBefore = rowNow
      detailBefore = detailNow
      shownBefore = shownNow
      contentBefore = contentNow
      return {
        event,
        skipDetailEnrichment,
        isChanged: (isChanged && !isOwnVersion) || isAfterSave,
        hasSameContent,
      }
    },
  }
}

/**
 * Combines the list's newer event with the details that only the single event has: formatting, attachments, and often
 * the recurrence.
 */
const mergeDetail = (row: CalendarEvent, detail: CalendarEvent, hasSameText: boolean): CalendarEvent => {
  const { description, descriptionHtml, descriptionContentType, attachments } = detail
  return omitUndefined({
    ...row,
    ...(hasSameText && {
      description,
      descriptionHtml,
      descriptionContentType,
      recurrenceRule: row.recurrenceRule ?? detail.recurrenceRule,
    }),
    // A guest may have answered since the list was read, and only the single event has the new `etag`.
    ...(hasSameText && haveSameContent(row, detail) && { etag: detail.etag ?? row.etag }),
    attachments,
  })
}
