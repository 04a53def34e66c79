// Lists the files of the other messages of the open conversation. For some files the cache lacks the id by which they
// are fetched: a click on such a row asks the server for it.

import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { formatMailRowTime } from '#renderer/core/formats/mail-time.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { senderLabel } from '#shared/mail/recipients.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import type { ThreadEntryHydration } from '../store/email/reading/thread-attachments.ts'
import type { ThreadAttachmentEntry } from '../store/email/state.ts'
import { classifyThreadPart, selectOtherThreadAttachments, threadEntryDedupeKey } from '../thread-files.ts'
import type { AttachmentSource, useAttachmentActions } from './attachment-actions.ts'
import { linkQuotedAttachments, parseQuotedAttachmentHref } from './body/quoted-attachment-links.ts'
import type { OpenEmail } from './detail-types.ts'

type Entries = readonly ThreadAttachmentEntry[]

/**
 * One message with its listed files. The sender and time come from the first of them.
 */
export type ThreadFileGroup = Readonly<{
  messageId: string
  sender: string
  time: string
  entries: Entries
}>

/**
 * 'ready' is derived from the id and is not stored. 'pending' means that the id is missing and no
 * request is running.
 */
export type ThreadRowState = 'ready' | 'hydrating' | 'unavailable' | 'draft-pending' | 'pending'

/** Reads the missing id of a file from the server. */
export type HydrateThreadEntry = (entry: ThreadAttachmentEntry) => Promise<ThreadEntryHydration>

/**
 * The email and the files are getters, so computed values follow their changes. The hydration
 * function is read once, at setup; without it, a click on a file that lacks an id does nothing.
 */
type Needs = Readonly<{
  openEmail: () => OpenEmail
  threadAttachments: () => Entries
  hydrateThreadEntry: HydrateThreadEntry | undefined
  onAttachmentClick: ReturnType<typeof useAttachmentActions>['onAttachmentClick']
}>

/**
 * The NUL character keeps the two parts apart: 'a' with 'bc' and 'ab' with 'c' give different
 * keys.
 */
export const threadRowKey = ({ messageId, attachment }: ThreadAttachmentEntry): string =>
  `${messageId}\0${threadEntryDedupeKey(attachment)}`

/**
 * Groups stand in the order in which their messages first appear, and files keep their order
 * within a group: Ben, Eve, Ben becomes Ben with two files, then Eve.
 */
export const groupThreadEntriesByOwner = (
  entries: Entries,
  dateLocale: string,
  today: Date,
): readonly ThreadFileGroup[] =>
  [...Map.groupBy(entries, ({ messageId }) => messageId)].map(([messageId, own]) => ({
    messageId,
    sender: senderLabel(own[0]?.from),
    time: formatMailRowTime(own[0]?.date, dateLocale, today),
    entries: own,
  }))

/** Handles the files for one open message, as long as it is shown. */
export const useThreadFiles = ({
  openEmail,
  threadAttachments,
  hydrateThreadEntry,
  onAttachmentClick,
}: Needs) => {
  const { track } = useTracking()
  const isPopoverOpen = ref(false)
  const rowStates = shallowRef<ReadonlyMap<string, ThreadRowState>>(new Map())
  // Lets an answer that arrives after the end of the scope be recognised.
  let isGone = false
  onScopeDispose(() => {
    isGone = true
  })

  const otherThreadAttachments = computed(() =>
    selectOtherThreadAttachments(threadAttachments(), openEmail()),
  )
  // Computed again when the body or the files change, so a quoted name can become a link once its
  // file has an id.
  const quotedAttachmentLinks = computed(() =>
    linkQuotedAttachments(openEmail().htmlBody, otherThreadAttachments.value, openEmail().id),
  )

  // The id outranks the stored state: a row marked 'unavailable' becomes 'ready' as soon as its
  // entry arrives with an id.
  const threadRowState = (entry: ThreadAttachmentEntry): ThreadRowState =>
    entry.attachment.id ? 'ready' : (rowStates.value.get(threadRowKey(entry)) ?? 'pending')

  const setRowState = (entry: ThreadAttachmentEntry, state: ThreadRowState): void => {
    // Copies the map, because the shallow ref notices only a new one.
    rowStates.value = new Map(rowStates.value).set(threadRowKey(entry), state)
  }

  /** Opens a file in the preview, together with the other files of its message that can be shown. */
  const showFile = (
    { messageId, accountId }: ThreadAttachmentEntry,
    attachment: EmailAttachment,
    siblings: readonly EmailAttachment[],
    source: AttachmentSource,
  ): void => {
    isPopoverOpen.value = false
    const tier = classifyThreadPart(attachment)
    // Leaves out files that have no id yet and files of another tier than the clicked one. With
    // the ids 'a', '' and 'b' in one tier, 'a' and 'b' remain.
    const attachments = siblings.filter(({ id }) => id).filter(part => classifyThreadPart(part) === tier)
    onAttachmentClick({ id: messageId, accountId, attachments }, attachment, source, tier)
  }

  const onThreadAttachmentClick = (
    entry: ThreadAttachmentEntry,
    source: AttachmentSource = 'thread_strip',
  ): void => {
    // Does not wait for the request. The source is not passed on, so a file opened this way is
    // reported as 'thread_strip'.
    if (!entry.attachment.id) return void hydratePendingThreadEntry(entry)
    // Taken from the full list; `showFile` then drops what cannot be shown beside the clicked
    // file.
    const siblings = threadAttachments().filter(({ messageId }) => messageId === entry.messageId)
    showFile(
      entry,
      entry.attachment,
      siblings.map(({ attachment }) => attachment),
      source,
    )
  }

  // Asks for the missing id, and opens the file if the answer brings it. The row's state shows the
  // progress, and every outcome reports how long the request took.
  const hydratePendingThreadEntry = async (entry: ThreadAttachmentEntry): Promise<void> => {
    // Kept so that an answer that settles nothing can restore it: a row that was 'unavailable'
    // before a retry is 'unavailable' again after a stale answer.
    const stateBefore = threadRowState(entry)
    // A running request blocks a second one. Rows that are 'unavailable' or 'draft-pending' can be
    // asked for again.
    if (stateBefore === 'hydrating' || !hydrateThreadEntry) return
    const startMs = performance.now()
    const provider = providerKindFromAccountId(entry.accountId)
    const tier = classifyThreadPart(entry.attachment)
    // Ends a request without opening anything: sets the state that the row keeps and reports the
    // reason.
    const fail = (reason: string, state: ThreadRowState): void => {
      setRowState(entry, state)
      const durationMs = performance.now() - startMs
      mailTelemetry.threadFilesHydrationFailed({ reason, durationMs, provider, tier })
    }

    // Set before waiting, so that a second click already finds the row busy.
    setRowState(entry, 'hydrating')
    mailTelemetry.threadFilesHydrationStarted({ trigger: 'click', provider, tier })
    const answer = await hydrateThreadEntry(entry)
    // Comes before the answer is looked at: even a found file must not open a preview once the
    // message is no longer shown.
    if (isGone) return fail('unmounted', stateBefore)
    switch (answer.disposition) {
      case 'stale':
        return fail('stale', stateBefore)
      case 'draft-pending':
        return fail('draft_pending', 'draft-pending')
      case 'unavailable':
        return fail(answer.reason === 'email-gone' ? 'not_found' : 'unavailable', 'unavailable')
      case 'opened': {
        const { attachment } = answer.entry
        // Ends the busy state. The row turns 'ready' once the list supplies the entry with its id;
        // until then it can be clicked again.
        setRowState(entry, 'pending')
        // Uses the entry and the files from the answer, as the clicked entry still has an empty
        // id.
        showFile(answer.entry, attachment, answer.committedAttachments, 'thread_strip')
        mailTelemetry.threadFilesHydrationSucceeded({
          durationMs: performance.now() - startMs,
          idsFilled: answer.committedAttachments.length,
          provider,
          tier: classifyThreadPart(attachment),
        })
      }
    }
  }

  const onBodyThreadFileClick = (href: string): void => {
    const link = parseQuotedAttachmentHref(href)
    // The link names the message for which it was made. One left over from another message is
    // ignored, and so is an address that does not parse.
    if (link?.openMessageId !== openEmail().id) return
    // Looks among the current links, so a link whose file has left the list opens nothing.
    const entry = quotedAttachmentLinks.value.links.find(
      ({ messageId, attachment }) => messageId === link.messageId && attachment.id === link.attachmentId,
    )
    if (entry) onThreadAttachmentClick(entry, 'quoted_header')
  }

  // Counts are sent as strings: files from Ben, Ben and Eve give a count of '3' and a group count
  // of '2'.
  const threadAttachmentsTrackingProps = (): Readonly<Record<string, string>> => {
    const others = otherThreadAttachments.value
    const { links, labelCount, unresolvedCount } = quotedAttachmentLinks.value
    const counts = {
      count: others.length,
      // The name that older reports use.
      files_count: others.length,
      group_count: new Set(others.map(({ messageId }) => messageId)).size,
      pending_count: others.filter(({ attachment }) => !attachment.id).length,
      quoted_label_count: labelCount,
      quoted_linked_count: links.length,
      quoted_unresolved_count: unresolvedCount,
    }
    return {
      ...Object.fromEntries(Object.entries(counts).map(([name, count]) => [name, String(count)])),
      provider: providerKindFromAccountId(openEmail().accountId),
    }
  }

  const openPopover = (): void => {
    isPopoverOpen.value = true
    // The counts describe the moment of opening; files that arrive later are not reported here.
    track('mail_thread_files_opened', threadAttachmentsTrackingProps())
  }

  return {
    isPopoverOpen,
    otherThreadAttachments,
    quotedAttachmentLinks,
    threadRowState,
    onThreadAttachmentClick,
    onBodyThreadFileClick,
    openPopover,
  }
}
