// Everything that can happen during a random day: actions of the user, with the same calls as the window,
// changes from another device, and network failures.

import type { EmailRow } from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { UndoRemovalRequest } from '#shared/types/op-queue.ts'
import { type SeededRandom, seededRandom } from '#tests/support/seeded-random.ts'
import { failEverything } from '../fail-everything.ts'
import type { Day } from './open-day.ts'
import { PLACES, type Place } from './servers.ts'
import { createWriting, nameOf, type Writing } from './writing.ts'

/** One action. The same seed gives the same choices, whatever happened before. */
export type Step = Readonly<{ name: keyof typeof ACTIONS; seed: number; pauseMs: number }>

/**
 * Carries the state from one step to the next. The actions change it in place, so the same object
 * has to go through all steps of a day, in order.
 */
export type Progress = {
  /** The number of messages that were created so far. */
  count: number
  /**
   * Takes back the latest change that recorded a way back. Changes without one, such as star or
   * moveThread, leave an older entry in place, so an undo can reach past them.
   */
  undo: (() => Promise<unknown>) | undefined
  /**
   * Is set exactly while the network is off, so it also tells the network action which way to
   * switch.
   */
  mendNetwork: (() => void) | undefined
  /** Whether mail was snoozed. Snoozed mail is in none of the compared places. */
  hasPutOff: boolean
  /**
   * The expected result of the user's writing: the latest subject of each draft by its name, and
   * the subjects of sent mail. Actions change it only after a call has succeeded.
   */
  writing: Writing
  /**
   * Holds one line for each finished step. During a step, its details are separate entries at the
   * end, which takeStep then joins.
   */
  notes: string[]
}

type Doing = Readonly<{ day: Day; random: SeededRandom; progress: Progress }>

export const createProgress = (): Progress => ({
  count: 0,
  undo: undefined,
  mendNetwork: undefined,
  hasPutOff: false,
  writing: createWriting(),
  notes: [],
})

/**
 * Turns a failed call into undefined, so that callers can go on with optional chaining and record
 * nothing.
 */
const dataOf = <Data>(result: IpcResult<Data>): Data | undefined => (result.success ? result.data : undefined)

/**
 * Picks a message from a list as the window shows it, and returns undefined if that list is empty.
 * The whole list is returned too, along with the id of the folder, which the removals use as the
 * place to restore to.
 */
const choose = async ({ day, random, progress }: Doing) => {
  const place = random.chance(0.6) ? 'inbox' : random.pick(PLACES)
  const rows = await day.list(place)
  // The number is drawn before the length of the list matters, so a list of another length does
  // not shift the later random choices of the step.
  const number = random.below(1000)
  // With 5 rows, 437 gives row 2. With none, the divisor is 1 instead of 0, the index is 0 and the
  // row is undefined.
  const row = rows[number % Math.max(1, rows.length)]
  if (row) progress.notes.push(`${place} ${row.subject}`)
  return row && { place, row, rows, folderId: day.server.folderIds[place] }
}

/**
 * Picks a target that differs from the current place. Gmail's archive is left out, because its
 * folder id there is a synthetic one and not that of a folder in the mailbox.
 */
const otherPlace = ({ day, random }: Doing, place: Place) => {
  const places = PLACES.filter(other => other !== place && !(day.provider === 'gmail' && other === 'archive'))
  const target = random.pick(places)
  return { target, targetFolderId: day.server.folderIds[target] }
}

const recordRemoval = (
  { day, progress }: Doing,
  kind: UndoRemovalRequest['kind'],
  rows: readonly EmailRow[],
  restoreFolderId: string,
  opIds: readonly string[] | undefined,
) => {
  // After a failed removal there is nothing to undo, and the undo of an earlier change stays
  // available.
  if (!opIds) return
  const items = rows.map(({ id }) => ({ emailId: id, restoreFolderId }))
  progress.undo = () => day.call.undoRemoval({ kind, opIds, items })
}

/** Chooses the message that a new one answers, and returns the fields that put it into that conversation. */
const chooseOrigin = async ({ day, random }: Doing, draft: EmailRow | undefined) => {
  // A draft that exists already keeps its conversation; only a new one can choose a message to
  // answer.
  if (draft) {
    const { threadId, conversationId, inReplyTo, references, replyToMessageId } = draft
    return { threadId, conversationId, inReplyTo, references: references ?? [], replyToMessageId }
  }
  const rows = await day.list('inbox')
  const number = random.below(1000)
  // Half of the new messages answer nothing. An empty inbox has the same result, because the index
  // then finds no row.
  const answered = random.chance(0.5) ? rows[number % Math.max(1, rows.length)] : undefined
  if (!answered) return undefined
  const { id, threadId, conversationId, messageId, references } = answered
  // The answered message goes to the end of the chain: references a and b with message id c become
  // a, b, c. Without a message id, the chain is passed on unchanged.
  return {
    threadId,
    conversationId,
    inReplyTo: messageId,
    references: [...(references ?? []), ...(messageId ? [messageId] : [])],
    replyToMessageId: id,
  }
}

/** Writes on one of the listed drafts, or starts a new one. */
const write = async ({ day, random, progress }: Doing) => {
  const { accountId } = day
  const rows = await day.list('drafts')
  const number = random.below(1000)
  const draft = random.chance(0.7) ? rows[number % Math.max(1, rows.length)] : undefined
  // The counter rises for the name and again for the version, so no two subjects are equal. From a
  // count of 4, a new draft is called d5 and its subject is "d5 version 6"; a later save of it at
  // a count of 9 has "version 10".
  const name = draft ? nameOf(draft.subject ?? '') : `d${++progress.count}`
  // The word "version" must stay in the subject, because isWritten in servers.ts recognizes the
  // user's own mail by it.
  const subject = `${name} version ${++progress.count}`
  const origin = await chooseOrigin({ day, random, progress }, draft)
  progress.notes.push(subject, ...(origin?.replyToMessageId ? ['as an answer'] : []))
  // For a new draft, emailId and draftId are undefined, and without an origin the spread adds no
  // fields.
  const message = {
    ...origin,
    accountId,
    to: ['Grace <grace@elsewhere.example>'],
    subject,
    body: `<p>${subject}</p>`,
    contentType: 'html',
    emailId: draft?.id,
    draftId: draft?.draftId,
  } as const
  return { name, subject, message }
}

const inMs = (ms: number) => new Date(Date.now() + ms).toISOString()

const DAY_MS = 86_400_000
const SOON_MS = 1000

/**
 * The keys are the names that a step can have. An action whose chosen message does not suit it
 * returns without a change, so a step may do nothing but still leaves its line in the notes.
 */
const ACTIONS = {
  async star(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen) return
    const { id, isStarred } = chosen.row
    await doing.day.call.toggleStar({ emailId: id, accountId: doing.day.accountId, isStarred: !isStarred })
  },
  async read(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen) return
    const { id, unread } = chosen.row
    // Switches the state: an unread message is marked as read, and any other one as unread.
    await doing.day.call.markRead({ emailId: id, accountId: doing.day.accountId, isRead: Boolean(unread) })
  },
  /** Opening a message also makes the application ask the server and store the answer soon afterwards. */
  async open(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen) return
    const { call, accountId, silentRefreshClock } = doing.day
    const { id: emailId, threadId } = chosen.row
    const opened = await call.openEmail({
      emailId,
      accountId,
      threadId: threadId ?? undefined,
      folderId: chosen.folderId,
    })
    // A failure is only noted and does not end the day, since the network may be off at this
    // moment.
    if (!opened.success) doing.progress.notes.push(`fails: ${opened.error.message}`)
    await silentRefreshClock.advance(SOON_MS)
  },
  async archive(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen || ['archive', 'trash', 'spam'].includes(chosen.place)) return
    const { accountId, call } = doing.day
    const { row, folderId } = chosen
    const items = [{ emailId: row.id, accountId, folderId }]
    recordRemoval(doing, 'archive', [row], folderId, dataOf(await call.archiveBatch({ items }))?.opIds)
  },
  async remove(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen || chosen.place === 'trash') return
    const { accountId, call } = doing.day
    const { row, folderId } = chosen
    const items = [{ emailId: row.id, accountId, folderId }]
    recordRemoval(doing, 'delete', [row], folderId, dataOf(await call.deleteBatch({ items }))?.opIds)
  },
  async move(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen) return
    const { accountId, call } = doing.day
    const { row, folderId, place } = chosen
    const { target, targetFolderId } = otherPlace(doing, place)
    doing.progress.notes.push(`to ${target}`)
    const items = [{ emailId: row.id, accountId, folderId }]
    const moved = await call.moveToFolderBatch({ items, targetFolderId })
    if (!moved.success) return
    // The way back starts in the target folder, so source and target are exchanged. Unlike archive
    // and remove, a move is undone by a second move and not by undoRemoval.
    const back = [{ emailId: row.id, accountId, folderId: targetFolderId }]
    doing.progress.undo = () =>
      call.moveToFolderBatch({ items: back, targetFolderId: folderId, isUndo: true })
  },
  async moveThread(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen?.row.threadId) return
    const { target, targetFolderId } = otherPlace(doing, chosen.place)
    doing.progress.notes.push(`to ${target}`)
    const { accountId, call, provider: platform } = doing.day
    const { threadId } = chosen.row
    await call.threadMove({ accountId, threadId, platform, sourceFolderId: chosen.folderId, targetFolderId })
  },
  async removeThread(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen?.row.threadId || chosen.place === 'trash') return
    const { accountId, call, provider: platform } = doing.day
    const { threadId } = chosen.row
    const change = { accountId, threadId, platform, sourceFolderId: chosen.folderId }
    const opIds = dataOf(await call.threadTrash(change))?.opIds
    // A whole conversation is restored by its thread id, where recordRemoval names single
    // messages.
    const thread = { threadId, restoreFolderId: chosen.folderId }
    if (opIds) doing.progress.undo = () => call.undoRemoval({ kind: 'delete', opIds, thread })
  },
  async archiveThread(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen?.row.threadId || chosen.place !== 'inbox') return
    const { accountId, call, provider: platform } = doing.day
    const { threadId } = chosen.row
    const change = { accountId, threadId, platform, sourceFolderId: chosen.folderId }
    const opIds = dataOf(await call.threadArchive(change))?.opIds
    const thread = { threadId, restoreFolderId: chosen.folderId }
    if (opIds) doing.progress.undo = () => call.undoRemoval({ kind: 'archive', opIds, thread })
  },
  async spam(doing: Doing) {
    const chosen = await choose(doing)
    if (!chosen) return
    const { accountId, call } = doing.day
    const message = { emailId: chosen.row.id, accountId, folderId: chosen.folderId }
    if (chosen.place === 'spam') await call.markNotSpam(message)
    else if (chosen.place !== 'trash') await call.markSpam(message)
  },
  async putOff(doing: Doing) {
    const { random } = doing
    const chosen = await choose(doing)
    const { accountId, call, provider: platform } = doing.day
    if (!chosen?.row.threadId || chosen.place !== 'inbox' || platform === 'imap') return
    const { threadId } = chosen.row
    // Is set before the call and not taken back by the undo, so it says that a snooze was tried at
    // some time in the day.
    doing.progress.hasPutOff = true
    // About half of the snoozes end after a second, so mail can come back while the day still
    // runs; the others last a day.
    const snoozedUntil = inMs(random.chance() ? SOON_MS : DAY_MS)
    await call.snoozeThread({ accountId, platform, threadId, snoozedUntil })
    doing.progress.undo = () => call.unsnoozeThread({ accountId, platform, threadId })
  },
  async markFolderRead({ day, random }: Doing) {
    const place = random.pick(['inbox', 'own'] as const)
    await day.call.markFolderRead({ accountId: day.accountId, folderId: day.server.folderIds[place] })
  },
  async undo({ progress }: Doing) {
    const { undo } = progress
    // Is cleared before it runs, so that an undo is used once at most, even if its call fails.
    progress.undo = undefined
    if (!undo) return
    progress.notes.push('something')
    await undo()
  },
  async saveDraft(doing: Doing) {
    const { name, subject, message } = await write(doing)
    const saved = await doing.day.call.upsertDraft(message)
    // A draft that is saved again replaces its older subject, because the map is keyed by the name
    // and not by the version.
    if (saved.success) doing.progress.writing.drafts.set(name, subject)
  },
  async send(doing: Doing) {
    const { name, subject, message } = await write(doing)
    const { drafts, sent } = doing.progress.writing
    if (!(await doing.day.call.send(message)).success) return
    drafts.delete(name)
    sent.add(subject)
  },
  /** Saves and sends at the same time, as the composer does. */
  async saveAndSend(doing: Doing) {
    const { name, subject, message } = await write(doing)
    const { drafts, sent } = doing.progress.writing
    // The save is awaited before the send starts, and its answer is spread over the message, so
    // the send refers to the saved draft. If only the send fails, the new version is still
    // expected among the drafts.
    const saved = await doing.day.call.upsertDraft(message)
    if (!saved.success) return
    drafts.set(name, subject)
    if (!(await doing.day.call.send({ ...message, ...saved.data })).success) return
    drafts.delete(name)
    sent.add(subject)
  },
  async sendHeld(doing: Doing) {
    const { day, progress } = doing
    const { name, subject, message } = await write(doing)
    const { drafts, sent } = progress.writing
    // The delay holds for this one send. It goes back to 0 before the result is looked at, so that
    // a failed send does not leave later ones waiting.
    await day.config.setUndoSendDelaySeconds(5)
    const held = await day.call.send(message)
    await day.config.setUndoSendDelaySeconds(0)
    if (!held.success) return
    // The message counts as sent while it is still held, because it leaves unless the undo below
    // stops it.
    drafts.delete(name)
    sent.add(subject)
    progress.undo = async () => {
      // Without data from the discard, the message still counts as sent. Otherwise it moves back
      // from the sent subjects to the drafts.
      if (!dataOf(await day.call.opsDiscardHeldSend(held.data.opId))) return
      sent.delete(subject)
      drafts.set(name, subject)
    }
  },
  async sendLater(doing: Doing) {
    const { day, progress } = doing
    if (day.provider === 'imap') return
    const { name, subject, message } = await write(doing)
    const { drafts, sent } = progress.writing
    const saved = await day.call.upsertDraft(message)
    if (!saved.success) return
    drafts.set(name, subject)
    // The time is taken after the save, so a slow save does not use up the second.
    const scheduledTime = inMs(SOON_MS)
    if (!(await day.call.scheduleSend({ ...message, ...saved.data, scheduledTime })).success) return
    drafts.delete(name)
    sent.add(subject)
  },
  async discardDraft({ day, random, progress }: Doing) {
    const rows = await day.list('drafts')
    const draft = rows[random.below(1000) % Math.max(1, rows.length)]
    if (!draft) return
    progress.notes.push(draft.subject ?? '')
    const { id: emailId, draftId } = draft
    const discarded = await day.call.deleteDraft({ accountId: day.accountId, emailId, draftId })
    if (discarded.success) progress.writing.drafts.delete(nameOf(draft.subject ?? ''))
  },
  async look({ day }: Doing) {
    await day.visit()
  },
  async lookAtInbox({ day: { call, accountId, server } }: Doing) {
    await call.updateFolder({ accountId, folderId: server.folderIds.inbox })
  },
  async arrive({ day, random, progress }: Doing) {
    // Chooses only where the answered message is looked for; the new one is delivered to the inbox
    // either way.
    const place = random.chance(0.6) ? 'inbox' : 'archive'
    const subjects = (await day.server.read(place)).map(({ subject }) => subject)
    // The length is checked first, so that nothing is picked from an empty list.
    const answered = subjects.length > 0 && random.chance(0.4) ? random.pick(subjects) : undefined
    const subject = `m${++progress.count}`
    progress.notes.push(answered ? `${subject} answers ${answered}` : subject)
    await day.server.deliver(subject, answered)
  },
  async otherDevice({ day, random, progress }: Doing) {
    const place = random.pick(PLACES)
    const messages = await day.server.read(place)
    // Reads the server and not the window, because another device does not know what this one
    // shows. An empty folder gives undefined, and the step ends.
    const subject = messages[random.below(1000) % Math.max(1, messages.length)]?.subject
    if (!subject) return
    const isSet = random.chance()
    const target = random.pick(PLACES.filter(other => other !== place))
    const kind = random.below(4)
    // Kinds 0 and 1 find their word in the list; 2 and 3 find none and are noted as moves, which
    // matches the branches below.
    progress.notes.push(`${place} ${subject} ${['star', 'unread'][kind] ?? `to ${target}`}`)
    if (kind === 0) await day.server.mark(subject, { starred: isSet })
    else if (kind === 1) await day.server.mark(subject, { unread: isSet })
    else await day.server.move(subject, target)
  },
  async network({ day, progress }: Doing) {
    progress.notes.push(progress.mendNetwork ? 'on' : 'off')
    if (progress.mendNetwork) {
      // The connection is mended before the application hears that it is online, so that what it
      // then sends can get through.
      progress.mendNetwork()
      progress.mendNetwork = undefined
      await day.call.sendOpsNavigatorStatus(true)
      return
    }
    // Mail servers are reached in two ways: requests to the backend fail, and the line of an IMAP
    // account is cut. For other providers, cutLine does nothing.
    const removers = [failEverything(day.backend, { drop: 'before-effect' }), day.cutLine()]
    progress.mendNetwork = () => {
      for (const remove of removers) remove()
    }
    await day.call.sendOpsNavigatorStatus(false)
  },
  async loseAnswer({ day }: Doing) {
    day.backend.faults.plan('POST /api/vu-zodar/{...path}', { drop: 'after-effect' })
  },
  async slowAnswer({ day, random }: Doing) {
    day.backend.faults.plan(
      'POST /api/vu-zodar/{...path}',
      { delayMs: 100 + random.below(900) },
      1 + random.below(3),
    )
  },
  async restart({ day, random, progress }: Doing) {
    // An undo from before the restart is not offered afterwards.
    progress.undo = undefined
    // The note follows the returned value and not the drawn one, because restart closes the
    // service properly while a message or draft is waiting.
    if (await day.restart({ isCrash: random.chance(0.3) })) progress.notes.push('after a crash')
  },
} as const

/**
 * A repeated name is drawn more often; the lists are weights as well as choices.
 */
const COMMON = [
  'star',
  'read',
  'archive',
  'remove',
  'move',
  'moveThread',
  'undo',
  'undo',
  'otherDevice',
] as const
/**
 * Of the 36 entries, 4 are undo, 4 are open and 2 are star, while send has 1.
 */
const USUAL = [
  ...COMMON,
  ...COMMON,
  'open',
  'open',
  'open',
  'open',
  'removeThread',
  'archiveThread',
  'spam',
  'putOff',
  'saveDraft',
  'saveDraft',
  'saveDraft',
  'send',
  'saveAndSend',
  'sendHeld',
  'sendLater',
  'discardDraft',
  'look',
  'lookAtInbox',
] as const
/**
 * The network action is listed twice, because one draw switches the network off and it takes
 * another to switch it on.
 */
const RARE = [
  'markFolderRead',
  'network',
  'network',
  'arrive',
  'loseAnswer',
  'slowAnswer',
  'restart',
] as const
const PAUSES_MS = [0, 0, 0, 5, 30, 150, 600] as const

/**
 * Each step gets a seed of its own in advance, so that steps can be left out of a plan without
 * changing the random numbers of the others. The pause is for the caller; takeStep does not wait.
 */
export const planSteps = (random: SeededRandom, count: number): readonly Step[] =>
  Array.from({ length: count }, () => ({
    name: random.pick(random.chance(0.8) ? USUAL : RARE),
    seed: random.below(2 ** 30),
    pauseMs: random.pick(PAUSES_MS),
  }))

export const takeStep = async (day: Day, progress: Progress, { name, seed }: Step): Promise<void> => {
  const before = progress.notes.length
  await ACTIONS[name]({ day, progress, random: seededRandom(seed) })
  // Replaces the entries of this step with a single line that starts with its name: star with the
  // note "inbox m4" becomes "star inbox m4". If the action throws, this is not reached and its
  // notes stay separate.
  progress.notes.splice(before, Infinity, [name, ...progress.notes.slice(before)].join(' '))
}
