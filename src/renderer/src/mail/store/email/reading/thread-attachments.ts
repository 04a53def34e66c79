// Fills the attachment strip of the open conversation. A cached message may lack the ids that its files are
// downloaded by: the strip reads a few such messages from the server in the background, and any other when its file
// is clicked.

import { watch } from 'vue'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { isEmailGoneError } from '../../../mail-error.ts'
import type { EmailContext } from '../context.ts'
import type { ThreadAttachmentEntry } from '../state.ts'
import { groupReadParamsOf } from './message-reads.ts'
import {
  collectThreadAttachments,
  hasOpenableAttachment,
  hasProviderId,
  recoverThreadEntry,
  sortNewestFirst,
} from './strip-entries.ts'

const THREAD_ATTACHMENT_HYDRATE_LIMIT = 12

/** The strip of one load. A load writes only while its strip is the present one. */
type Strip = Readonly<{
  accountId: string
  threadId: string
  /** The best record of each message so far. */
  members: Map<string, EmailRow>
}>

type MemberRead = Readonly<{ full: EmailRow | null; reason: 'ok' | 'email-gone' | 'error' }>

export type ThreadEntryHydration =
  | Readonly<{ disposition: 'stale' }>
  | Readonly<{ disposition: 'draft-pending' | 'unavailable'; reason: MemberRead['reason'] }>
  | Readonly<{
      disposition: 'opened'
      reason: 'ok'
      entry: ThreadAttachmentEntry
      /** All attachments of the message that can be opened. */
      committedAttachments: readonly EmailAttachment[]
    }>

type Work = {
  strip: Strip | null
  /** The running load of the present strip. */
  load: Promise<void> | null
  runningReads: Map<string, Promise<MemberRead>>
  /** Messages that were read once, also without success. Only a click or a returning network reads them again. */
  askedMembers: Set<string>
}

export const threadAttachments = (store: EmailContext) => {
  const { state, user, mail } = store
  const work = user.state<Work>(() => ({
    strip: null,
    load: null,
    runningReads: new Map(),
    askedMembers: new Set(),
  }))

  /** Loads the strip of a conversation, or empties it without a thread id. The store calls it for the open message. */
  const loadThreadAttachments = async (
    threadId?: string | null,
    accountId?: string | null,
  ): Promise<void> => {
    const isSameOwner = work.strip?.threadId === threadId && work.strip?.accountId === accountId
    if (!isSameOwner) state.threadAttachments = []
    if (!threadId || !accountId) return setStrip(null)
    if (isSameOwner && work.load) return work.load
    return setStrip({ accountId, threadId, members: new Map(isSameOwner ? work.strip?.members : []) })
  }

  const setStrip = async (strip: Strip | null): Promise<void> => {
    work.strip = strip
    state.threadAttachmentsThreadId = strip?.threadId ?? null
    state.threadAttachmentsAccountId = strip?.accountId ?? null
    state.threadAttachmentsLoading = strip !== null
    // After a failure the strip keeps what it shows.
    work.load = strip && fillStrip(strip).catch(() => {})
    await work.load
    if (work.strip !== strip) return
    work.load = null
    state.threadAttachmentsLoading = false
  }

  const fillStrip = async (strip: Strip): Promise<void> => {
    const { threadId, accountId, members } = strip
    const folderId = store.viewedFolder()
    const cached = await mail.getLocalThreadMembers({ threadId, accountId, folderId, headersOnly: true })
    if (work.strip !== strip) return
    mergeCachedMembers(members, cached)
    const { detail } = state
    if (detail?.threadId === threadId && detail.accountId === accountId && detail.attachments?.length)
      members.set(detail.id, detail)
    state.threadAttachments = collectThreadAttachments(members.values())

    const incomplete = sortNewestFirst([...members.values()].filter(isWorthReading))
    for (const { id } of incomplete.slice(0, THREAD_ATTACHMENT_HYDRATE_LIMIT)) {
      // A click may have completed it meanwhile.
      const member = members.get(id)
      if (member && !hasOpenableAttachment(member)) await completeMember(strip, member)
      if (work.strip !== strip) return
    }
  }

  const isWorthReading = (member: EmailRow): boolean =>
    Boolean(member.hasAttachments && member.accountId) &&
    member.id !== state.detail?.id &&
    !hasOpenableAttachment(member) &&
    (!work.askedMembers.has(keyOf(member)) || work.runningReads.has(keyOf(member)))

  const completeMember = async (strip: Strip, member: EmailRow): Promise<MemberRead> => {
    const read = await readMemberOnce(member)
    const present = work.strip
    if (isOfSameThread(present, strip) && read.full?.attachments) {
      present.members.set(member.id, { ...member, ...read.full })
      state.threadAttachments = collectThreadAttachments(present.members.values())
    }
    return read
  }

  const readMemberOnce = (member: EmailRow): Promise<MemberRead> => {
    const { runningReads, askedMembers } = work
    const key = keyOf(member)
    const read =
      runningReads.get(key) ?? readFromServer(store, member).finally(() => runningReads.delete(key))
    runningReads.set(key, read)
    askedMembers.add(key)
    return read
  }

  /** Reads the ids of a file that the user has clicked. Never rejects. */
  const hydrateThreadEntryForOpen = async (wanted: ThreadAttachmentEntry): Promise<ThreadEntryHydration> => {
    const { strip } = work
    const member = strip?.accountId === wanted.accountId && strip.members.get(wanted.messageId)
    if (!strip || !member) return { disposition: 'stale' }
    const { reason } = await completeMember(strip, member)
    const present = work.strip
    if (!isOfSameThread(present, strip)) return { disposition: 'stale' }

    const { attachments = [], isDraft } = present.members.get(member.id) ?? member
    const entry = recoverThreadEntry(state.threadAttachments, wanted)
    if (entry && hasProviderId(entry.attachment))
      return {
        disposition: 'opened',
        reason: 'ok',
        entry,
        committedAttachments: attachments.filter(hasProviderId),
      }
    return { disposition: isDraft ? 'draft-pending' : 'unavailable', reason }
  }

  /** Waits until the strip is complete. False when it takes too long, or another conversation was opened. */
  const waitForThreadAttachmentsSettled = async (maxMs: number): Promise<boolean> => {
    if (!state.threadAttachmentsLoading) return true
    const ownerOf = () => `${state.threadAttachmentsAccountId}\0${state.threadAttachmentsThreadId}`
    const owner = ownerOf()
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const timer = setTimeout(resolve, maxMs, false)
    const stopWatching = watch([ownerOf, () => state.threadAttachmentsLoading], ([present, isLoading]) => {
      if (present !== owner || !isLoading) resolve(present === owner)
    })
    return promise.finally(() => {
      clearTimeout(timer)
      stopWatching()
    })
  }

  // A scheduled send has no conversation yet.
  const openEmail = () => (store.isScheduledView.value ? null : state.detail)
  watch([() => openEmail()?.threadId, () => openEmail()?.accountId], ([threadId, accountId]) => {
    void loadThreadAttachments(threadId, accountId)
  })

  return {
    loadThreadAttachments,
    hydrateThreadEntryForOpen,
    waitForThreadAttachmentsSettled,

    /**
     * Reads again what is missing when the network is back. Where the device does not know the files of a message,
     * there is none to click.
     */
    completeThreadAttachments(): void {
      work.askedMembers = new Set()
      if (work.strip) void setStrip({ ...work.strip })
    },
  }
}

/** Compares the conversations: a new load of the same one must not end a click that waits for its file. */
const isOfSameThread = (present: Strip | null, strip: Strip): present is Strip =>
  present?.threadId === strip.threadId && present.accountId === strip.accountId

const keyOf = ({ accountId, id }: EmailRow): string => `${accountId}\0${id}`

/** Merges cached messages into the known ones. An empty answer changes nothing, and records with provider ids win. */
const mergeCachedMembers = (known: Map<string, EmailRow>, cached: readonly EmailRow[]): void => {
  if (cached.length === 0) return
  const cachedIds = new Set(cached.map(({ id }) => id))
  for (const id of known.keys()) if (!cachedIds.has(id)) known.delete(id)
  for (const member of cached)
    if (hasOpenableAttachment(member) || !hasOpenableAttachment(known.get(member.id)))
      known.set(member.id, member)
}

/** Names the message's own folder and group: a forced read that finds nothing deletes the cached message. */
const readFromServer = async (store: EmailContext, member: EmailRow): Promise<MemberRead> => {
  try {
    const full = await store.mail.readEmail({
      emailId: member.id,
      accountId: member.accountId,
      folderId: member.folderId || member.folders?.[0],
      ...groupReadParamsOf(store, member),
      forceRemote: true,
      skipSilentRefresh: true,
    })
    return { full, reason: full ? 'ok' : 'error' }
  } catch (error) {
    return { full: null, reason: isEmailGoneError(error) ? 'email-gone' : 'error' }
  }
}
