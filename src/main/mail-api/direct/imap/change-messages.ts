// Changes flags, moves and deletes mail on the IMAP server.

import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { FOLDER_READ_WATERMARK_SLACK_MS } from '#shared/mail/limits.ts'
import { messageIdentity, messageRef } from '../message-ref.ts'
import type { CopyNotes, NativeImap, NativeMailAction, NativeMoveResult } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { findDestinationIds } from './copy-uid.ts'
import { _fetchUids, readStrictly } from './fetch-messages.ts'
import { IMAP_LOG_TAG } from './imap-connect.ts'
import { COPY_QUERY, InterruptedMoves, readFolderEnd } from './interrupted-moves.ts'
import { _select, isMissingFolder } from './open-folder.ts'
import { carryOut } from './refused-command.ts'
import { findRenumbered, hasLostFolder } from './renumbered-mail.ts'
import { _withinBounds, imapSearchBound, imapWireDays } from './search-dates.ts'
import { findPresent, searchUids, searchUidsByRange } from './search-uids.ts'
import type { ImapContext } from './session-context.ts'
import { deleteForGood, type FlagChange, offers, storeFlag } from './uid-commands.ts'
import { splitUidSets } from './uid-sets.ts'

/** Messages of one folder. */
type Group = Readonly<{
  accountId: string
  folder: string
  /**
   * The UIDVALIDITY under which the uids of the messages were issued. With another value the same
   * numbers can stand for other messages.
   */
  validity: number
  /**
   * May contain a message twice if the caller passed its reference twice; uidsOf removes such
   * duplicates for the commands.
   */
  messages: readonly Readonly<{ ref: string; uid: number }>[]
}>

/**
 * What stays the same for a whole call of mutate, whichever folder its messages turn out to be in.
 */
type Change = Readonly<{
  credentials: MailCredentials
  action: NativeMailAction
  /** Target folder of a move. */
  target: string | undefined
  interrupted: InterruptedMoves
  copyNotes: CopyNotes | undefined
}>

/**
 * Also tells the kinds of action apart: an action without an entry here is a deletion or a move.
 */
const FLAG_CHANGES: Readonly<Partial<Record<NativeMailAction, FlagChange>>> = {
  mark_read: { flag: '\\Seen', command: 'messageFlagsAdd' },
  mark_unread: { flag: '\\Seen', command: 'messageFlagsRemove' },
  star: { flag: '\\Flagged', command: 'messageFlagsAdd' },
  unstar: { flag: '\\Flagged', command: 'messageFlagsRemove' },
}

/**
 * The target of these actions is looked up by role in the account. For other actions the
 * destination given by the caller is used.
 */
const MOVES_TO_ROLE: readonly NativeMailAction[] = ['archive', 'trash', 'junk', 'inbox']

const log = getLogger('main')

export const changeMessages = (context: ImapContext): Pick<NativeImap, 'mutate' | 'markFolderRead'> => {
  const { credentials } = context
  // Lives as long as the returned methods, because a move that broke off in one call is completed
  // or followed by a later one.
  const interrupted = new InterruptedMoves()

  // Runs a change in the given folder with foreground priority, and turns a missing folder into
  // not_found for both public methods.
  const runChange = <Result>(op: string, folder: string, change: (client: ImapFlow) => Promise<Result>) =>
    context._afterMailChange(context._run(op, folder, 'foreground', change)).catch(cause => {
      // If this counted as an outage of the server, the change would be tried again for a day.
      if (isMissingFolder(cause))
        throw new NativeMailError('not_found', 'The folder no longer exists', { cause })
      throw cause
    })

  // Groups the references by folder and handles one folder at a time. Within a folder, each
  // message is accounted for before the first is changed. References b (inbox), t (Trash) and a
  // (inbox) give the groups [b, a] and [t], and the results come in that order.
  const mutate: NativeImap['mutate'] = async (refs, action, folderHint, destination, copyNotes) => {
    const refsByFolder = new Map<string, string[]>()
    for (const ref of refs) {
      const folder = await context.resolveFolder(ref, folderHint)
      refsByFolder.getOrInsert(folder, []).push(ref)
    }
    const target = MOVES_TO_ROLE.includes(action) ? await context.destination(action) : destination
    const results: NativeMoveResult[] = []
    // An error ends the loop, with the changes to earlier folders already made.
    for (const [folder, refsOfFolder] of refsByFolder) {
      const group = parseGroup(credentials.account_id, folder, refsOfFolder)
      const moved = await runChange(`mutate_${action}`, folder, async client => {
        // Opened for writing, since flags cannot be stored in a folder that is open read-only. The
        // group's UIDVALIDITY goes along because its UIDs mean nothing without it.
        await _select(client, folder, group.validity, { readOnly: false })
        // A fetch silently skips UIDs that do not exist, so comparing its rows with the request
        // shows what is missing. Flag changes need no more than that; moves and deletions also
        // need the data by which copies are recognised later.
        const rows = await _fetchUids(
          client,
          credentials,
          uidsOf(group),
          FLAG_CHANGES[action] ? {} : COPY_QUERY,
        )
        const present = new Set(rows.map(({ uid }) => uid))
        // If UIDs 4 and 5 were requested and only 4 came back, this holds the message with UID 5.
        const gone = group.messages.filter(({ uid }) => !present.has(uid))
        // If this counted as a refusal, the change would be given up.
        if ((await findPresent(client, uidsOf({ ...group, messages: gone }))).size > 0)
          throw new NativeMailError('provider_unavailable', 'The server left out a message')
        // Missing messages are accepted only if an interrupted move explains them. Otherwise the
        // error comes before any message of this folder is changed.
        if (!interrupted.has(gone)) throw new NativeMailError('not_found', 'A message no longer exists')
        const change = { credentials, action, target, interrupted, copyNotes }
        const messages = group.messages.filter(({ uid }) => present.has(uid))
        const changed =
          messages.length > 0 ? await applyAction(client, { ...group, messages }, change, rows) : []
        // Comes after the change to the messages that are still here, because following the moved
        // ones opens other folders on the same connection.
        return [...changed, ...(await changeMoved(client, { ...group, messages: gone }, change))]
      })
      results.push(...moved)
    }
    return results
  }

  return {
    async mutate(refs, action, folderHint, destination, copyNotes) {
      try {
        return await mutate(refs, action, folderHint, destination, copyNotes)
      } catch (error) {
        // A second attempt needs three things: notes that supply the Message-IDs, an error that
        // means the folder was lost, and messages found again. If one is missing, the original
        // error is passed on.
        const present =
          copyNotes && hasLostFolder(error) && (await findRenumbered(context, refs, copyNotes.messageIdOf))
        if (!present) throw error
        // Turns the map round, from present to former reference, because the results of the second
        // attempt name the present ones.
        const formerRefs = new Map([...present].map(([former, ref]) => [ref, former]))
        const presentRefs = [...present.values()]
        // The folder hint is left out since it names the folder that was lost.
        const results = await mutate(presentRefs, action, undefined, destination, copyNotes)
        // A flag change returns no results of its own, so this is the only place where the caller
        // can learn the new ids.
        if (FLAG_CHANGES[action]) {
          const destinationFolder = await context.resolveFolder(presentRefs[0] ?? '')
          const moved = { destinationFolder, didMove: true }
          // Leaves out mail that has kept its ids: a folder that was not listed yet also counts as lost.
          const renumbered = [...present].filter(([former, ref]) => former !== ref)
          return renumbered.map(([sourceId, destinationId]) => ({ sourceId, destinationId, ...moved }))
        }
        // The caller knows only the former references, so the results have to carry those as their
        // source.
        return results.map(result => ({
          ...result,
          sourceId: formerRefs.get(result.sourceId) ?? result.sourceId,
        }))
      }
    },

    markFolderRead: (folder, clickedAtMs) =>
      runChange('mark_folder_read', folder, async client => {
        // No UIDVALIDITY is needed here, as the UIDs come from a search in this same session.
        await client.mailboxOpen(folder)
        // The unread messages arrive in portions, and each portion is marked before the next is
        // requested. Without a click time, none is left out.
        for await (const unread of searchUidsByRange(client, { seen: false })) {
          const uids =
            clickedAtMs === undefined
              ? unread
              : await dropLaterArrivals(client, credentials, unread, clickedAtMs)
          for (const set of splitUidSets(uids))
            await carryOut(client, 'IMAP folder mark-read failed', () =>
              client.messageFlagsAdd(set, ['\\Seen'], { uid: true, silent: true }),
            )
        }
        // Reached only if all portions were marked; an error before that leaves this state as it
        // was.
        context._forgetHiddenUnread(folder)
      }),
  }
}

/**
 * Reads UID and UIDVALIDITY out of each reference and requires one shared UIDVALIDITY. An empty
 * list has none and fails with the same error.
 */
const parseGroup = (accountId: string, folder: string, refs: readonly string[]): Group => {
  const messages = refs.map(ref => ({ ref, ...messageIdentity(accountId, folder, ref) }))
  const [validity, ...others] = new Set(messages.map(message => message.validity))
  if (validity === undefined || others.length > 0)
    throw new NativeMailError('history_expired', 'Mixed IMAP UIDVALIDITY values')
  return { accountId, folder, validity, messages }
}

/**
 * Duplicates would otherwise be sent twice, and the order of first occurrence is kept.
 */
const uidsOf = ({ messages }: Group): readonly number[] => [...new Set(messages.map(({ uid }) => uid))]

/** Changes messages that an earlier, interrupted move has taken out of their folder. */
const changeMoved = async (
  client: ImapFlow,
  { accountId, messages: gone }: Group,
  change: Change,
): Promise<readonly NativeMoveResult[]> => {
  const { credentials, target, interrupted } = change
  const results: NativeMoveResult[] = []
  // Yields one folder at a time with the messages found there. The unnamed ones are known to have
  // gone to that folder, but their new UID is not known.
  for await (const { folder, validity, messages, unnamed } of interrupted.follow(client, credentials, gone)) {
    // The messages are already where this move would put them, so it only has to be reported.
    // Repeating an interrupted move therefore sends no second one.
    if (folder === target) {
      const moved = { destinationFolder: folder, didMove: true }
      for (const { ref, uid } of messages) {
        const destinationId = messageRef(accountId, folder, validity, uid)
        results.push({ sourceId: ref, destinationId, ...moved })
      }
      results.push(...unnamed.map(({ ref }) => ({ sourceId: ref, ...moved })))
      // The move is now reported as done, so a further call with the old references ends in
      // not_found.
      interrupted.forget([...messages, ...unnamed])
    } else {
      // Without a UID there is nothing to address a command to, so this fails before the others in
      // the folder are changed.
      if (unnamed.length > 0) throw new NativeMailError('not_found', 'A moved message was not found again')
      // Applies the action at the new place, with the UIDs and the UIDVALIDITY of that folder.
      results.push(...(await applyAction(client, { accountId, folder, validity, messages }, change)))
    }
  }
  return results
}

/**
 * Expects the group's folder to be open for writing and its messages to be present. Only moves
 * return results; flag changes and deletions give an empty list.
 */
const applyAction = async (
  client: ImapFlow,
  group: Group,
  change: Change,
  rows: readonly FetchMessageObject[] = [],
): Promise<readonly NativeMoveResult[]> => {
  const { credentials, action, target, interrupted, copyNotes } = change
  const flagChange = FLAG_CHANGES[action]
  if (flagChange) {
    await storeFlag(client, uidsOf(group), flagChange)
    return []
  }
  // Clears away what an earlier broken attempt may have left in its target before acting again.
  // Otherwise a repeated move would leave two copies, and a deletion would leave one behind.
  await interrupted.removeCopies(client, { ...group, credentials, rows, earlier: copyNotes?.earlier })
  if (action === 'delete') await deleteForGood(client, uidsOf(group))
  else if (target === group.folder)
    return group.messages.map(({ ref }) => ({ sourceId: ref, destinationFolder: target, didMove: false }))
  else if (target) return await moveMessages(client, { ...group, target }, change, rows)
  else throw new NativeMailError('invalid_request', 'Unknown IMAP mutation')
  return []
}

const moveMessages = async (
  client: ImapFlow,
  { target, ...group }: Group & Readonly<{ target: string }>,
  { credentials, interrupted, copyNotes }: Change,
  rows: readonly FetchMessageObject[],
): Promise<readonly NativeMoveResult[]> => {
  const { messages } = group
  // Without MOVE, a move consists of a copy and a deletion, and can stop between the two. The end
  // of the target folder is read beforehand so that copies added after it can be told from older
  // mail.
  const end = offers(client, 'MOVE') ? undefined : await readFolderEnd(client, target)
  // Has to be noted before the command is sent: if the connection breaks, the client cannot learn
  // afterwards what the server did.
  interrupted.note(messages, rows, { target, end })
  if (end) await copyNotes?.note({ folder: target, ...end })
  try {
    const results = await moveGroup(client, group, target)
    interrupted.forget(messages)
    return results
  } catch (error) {
    // The server may have copied the messages before it refused to delete them. A copy that cannot be
    // removed now is removed with the next change of its message.
    if (client.usable)
      await interrupted.removeCopies(client, { ...group, credentials, rows, earlier: undefined }).then(
        () => interrupted.forget(messages),
        cause => log.warn(`${IMAP_LOG_TAG} Copies of a refused move not removed`, cause),
      )
    // The caller gets the reason why the move failed, even if removing the copies failed as well;
    // that second error is only logged.
    throw error
  }
}

const moveGroup = async (client: ImapFlow, group: Group, target: string): Promise<NativeMoveResult[]> => {
  const { accountId, validity, messages } = group
  if (!offers(client, 'MOVE') && !offers(client, 'UIDPLUS'))
    throw new NativeMailError('unsupported', 'Safe message move requires MOVE or UIDPLUS')
  // Maps old UIDs to new references. A UID without an entry was still moved, but its result has no
  // destinationId.
  const newIds = new Map<number, string>()
  // Each set is a command of its own, so a failure can come after earlier sets have already been
  // moved.
  for (const set of splitUidSets(uidsOf(group))) {
    const answer = await carryOut(client, 'IMAP move failed', () =>
      client.messageMove(set, target, { uid: true }),
    )
    const moved = await findDestinationIds(client, { accountId, target, sourceValidity: validity }, answer)
    for (const [uid, id] of moved) newIds.set(uid, id)
  }
  return messages.map(({ ref, uid }) => {
    const destinationId = newIds.get(uid)
    return {
      sourceId: ref,
      ...(destinationId && { destinationId }),
      destinationFolder: target,
      didMove: true,
    }
  })
}

/**
 * Leaves out mail that arrived after the click. `unread` is in ascending order. The server finds the few
 * that may be too new, so that only their dates are fetched.
 */
const dropLaterArrivals = async (
  client: ImapFlow,
  credentials: MailCredentials,
  unread: readonly number[],
  clickedAtMs: number,
): Promise<readonly number[]> => {
  // The extra millisecond makes the limit inclusive: mail that arrived exactly at click time plus
  // tolerance is still marked read, and lateness starts one millisecond after that.
  const firstLateInstant = new Date(clickedAtMs + FOLDER_READ_WATERMARK_SLACK_MS + 1)
  const bounds = { since: imapSearchBound(firstLateInstant.toISOString(), 'since') }
  // Limits the search to the current portion. For UIDs 3, 8 and 20 the range is 3 to 20, and an
  // empty portion gives 1 to 0, which contains nothing.
  const range = { lower: unread[0] ?? 1, upper: unread.at(-1) ?? 0 }
  // IMAP searches by whole days, so this also finds mail that came earlier on the day of the
  // limit.
  const recent = await searchUids(client, { seen: false, ...imapWireDays(bounds) }, range)
  // Compares the exact arrival times and keeps only what is really late. Infinity means that the
  // number of matches is not limited.
  const late = new Set(await _withinBounds(readStrictly(client, credentials), recent, Infinity, bounds))
  return unread.filter(uid => !late.has(uid))
}
