// The lists of a provider and the event itself can each be ahead of the other. Which one is newer shows in what has
// changed since both were read last.

import { omitUndefined } from '#shared/read-fields.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import {
  contentFingerprint,
  detailFingerprint,
  hasSameDescription,
  listFingerprint,
  saysTheSame,
} from './event-fingerprints.ts'

export type EventVersion = Readonly<{
  event: CalendarEvent
  /** It comes from the list, and what the card would read of the event is older. */
  skipDetailEnrichment: boolean
}>

type Reading = Readonly<{
  /** The event in the list, while that is loaded. */
  row: CalendarEvent | undefined
  detail: CalendarEvent
  /** The server has asked the provider for it. */
  isFromProvider: boolean
  /** It was read because the card has saved it. */
  isAfterSave: boolean
}>

export const trackNewestVersion = (opened: CalendarEvent) => {
  /** Fingerprints of what was read last. */
  let rowBefore: string | null = listFingerprint(opened)
  let detailBefore: string | null = null
  let shownBefore: string | null = null
  let contentBefore: string | null = null
  /** Of the version that the card itself has made by changing files. */
  let ownEtag: string | undefined
  /** Of the row for which the provider has been asked already. */
  let refreshedRow: string | null = null
  /** Of the row as it was before the card saved the event, until the list has caught up. */
  let staleRow: string | null = null
  let isListAhead = false

  /** Whichever has changed is the newer one. */
  const isRowNewer = (rowNow: string | null, detailNow: string): boolean => {
    if (rowNow === detailNow) return false
    if (rowNow !== null && rowNow !== rowBefore) return true
    if (detailBefore !== null) return detailNow === detailBefore && isListAhead
    return rowNow !== null || isListAhead
  }

  return {
    /** The server's own copy is as old as the row may have been. */
    needsProvider: (row: CalendarEvent | undefined): boolean =>
      row !== undefined && listFingerprint(row) !== refreshedRow,

    noteFileChange({ etag }: CalendarEvent): void {
      ownEtag = etag
    },

    takeReading({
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
      // At first the card shows what a list has told.
      const hasSameContent = contentBefore
        ? contentNow === contentBefore
        : saysTheSame(event, opened) && hasSameDescription(event, opened)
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

/** The event alone has the formatting and the attachments, and often how it repeats. */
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
    // A guest may have answered since the list was read, and only the event itself has the `etag` of that.
    ...(hasSameText && saysTheSame(row, detail) && { etag: detail.etag ?? row.etag }),
    attachments,
  })
}
