// Messages that the user writes while a turn is running. Each waits above the composer until the turn accepts it. Those that
// are left when the turn ends become the next message.

import { shallowRef } from 'vue'
import type { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { InjectPill, InjectQueue, PrivateFileRef } from './types.ts'
import { joinMessages } from './user-parts.ts'

/**
 * What the queue needs from its session. `isTurnLive` and `isIdle` are not opposites: while a turn
 * is starting both are false, and messages are then neither sent nor combined.
 */
type Conversation = Readonly<{
  /** Returns whether the message was sent. */
  inject(
    injectId: string,
    prompt: string,
    clientMessageId: string,
    images: readonly string[],
    files: readonly PrivateFileRef[],
  ): Promise<boolean>
  /** A turn is running, and the agent has accepted it. */
  isTurnLive(): boolean
  /** No turn is running or starting. */
  isIdle(): boolean
  /**
   * While this is false, a flush sends nothing and sets no new timer, so `onReady` must be called
   * when the connection is back.
   */
  isAttached(): boolean
  /** Starts the next turn. */
  sendAsAsk(
    prompt: string,
    images: readonly string[],
    files: readonly PrivateFileRef[],
    clientMessageId: string,
  ): void
  hasMessage(messageId: string): boolean
  markInjected(messageId: string): void
  track: typeof track
}>

/** A message that is no longer on screen, but whose confirmation or repetition may still arrive. */
type Ghost = Readonly<Pick<InjectPill, 'key' | 'injectId' | 'mintedId'>>

/**
 * Each new message restarts this delay, so messages written in quick succession leave together.
 */
const FLUSH_DELAY_MS = 800
/**
 * Counted from the moment `inject` reports success, not from the start of the attempt.
 */
const ACK_TIMEOUT_MS = 10_000
/**
 * Retries come on top of the first attempt, so a message is sent at most four times before it is
 * parked.
 */
const MAXIMUM_RETRIES = 3
/**
 * Beyond this number the oldest is forgotten, and its repetition would then no longer be
 * recognised.
 */
const MAXIMUM_GHOSTS = 20
/** Errors that would occur again during the same turn. */
const PARK_CODES: readonly string[] = ['inject_disabled']

export const useInjectQueue = (conversation: Conversation): InjectQueue => {
  const { isTurnLive, hasMessage, markInjected, track } = conversation
  const pills = shallowRef<readonly InjectPill[]>([])
  let ghosts: readonly Ghost[] = []
  let flushTimer: ReturnType<typeof setTimeout> | undefined
  // Keyed by the id of the attempt, not of the message, so that each attempt has its own timeout.
  const ackTimers = new Map<string, ReturnType<typeof setTimeout>>()
  let lastAskId: string | null = null

  const findByInjectId = (injectId: string): InjectPill | undefined =>
    pills.value.find(pill => pill.injectId === injectId)

  // Builds a new list and a new object, because a shallowRef reacts only when its value is
  // replaced. Does nothing if the message has gone.
  const change = (key: string, changes: Partial<InjectPill>): void => {
    pills.value = pills.value.map(pill => (pill.key === key ? { ...pill, ...changes } : pill))
  }

  const clearAckTimer = (injectId: string | null): void => {
    clearTimeout(ackTimers.get(injectId ?? ''))
    ackTimers.delete(injectId ?? '')
  }

  /** Keeps the timer running. */
  const hide = (key: string): void => {
    pills.value = pills.value.filter(pill => pill.key !== key)
  }

  const remove = ({ key, injectId }: InjectPill): void => {
    clearAckTimer(injectId)
    hide(key)
  }

  const addGhost = (ghost: Ghost): void => {
    ghosts = [...ghosts, ghost].slice(-MAXIMUM_GHOSTS)
  }

  const dropGhost = (ghost: Ghost): void => {
    ghosts = ghosts.filter(other => other !== ghost)
  }

  const scheduleFlush = (delayMs = FLUSH_DELAY_MS): void => {
    clearTimeout(flushTimer)
    flushTimer = setTimeout(flush, delayMs)
  }

  const flush = (): void => {
    // The turn may have ended while the connection was lost.
    if (!isTurnLive()) return void settle()
    // The filtered list is fixed before the loop starts, so the changes that `send` makes to the
    // pills do not disturb it.
    if (conversation.isAttached()) for (const pill of pills.value.filter(isReady)) void send(pill)
  }

  // Each attempt gets a new `injectId`, while the key stays the same and identifies the message in
  // its repetition. The phase changes before the first wait, so another flush cannot send the
  // message twice.
  const send = async ({ key, prompt, images, files, retries }: InjectPill): Promise<void> => {
    const injectId = crypto.randomUUID()
    change(key, { phase: 'sending', injectId, sentAt: Date.now() })
    track('agent_inject_started', { attempt: retries + 1 })
    const hasLeft = await conversation.inject(injectId, prompt, key, images, files).catch(() => false)
    if (!hasLeft) return giveUp(injectId, 'send_failed')
    // The answer can arrive before `inject` has returned.
    if (isAwaited(injectId))
      ackTimers.set(injectId, setTimeout(giveUp, ACK_TIMEOUT_MS, injectId, 'ack_timeout'))
  }

  // False if the attempt was answered or the queue was reset meanwhile. A timer set then would
  // have nothing to wait for.
  const isAwaited = (injectId: string): boolean =>
    findByInjectId(injectId)?.phase === 'sending' ||
    ghosts.some(ghost => ghost.injectId === injectId && ghost.mintedId === null)

  /** Also needed for a dismissed message: while one is unconfirmed, repeated messages without our ids cannot be assigned. */
  const giveUp = (injectId: string, code: string): void => {
    clearAckTimer(injectId)
    ghosts = ghosts.filter(ghost => ghost.injectId !== injectId)
    const pill = findByInjectId(injectId)
    // Without a pill the message was dismissed. It may have been the last one on its way, so the
    // remaining ones can perhaps be combined now.
    if (pill?.phase === 'sending') fail(pill, code)
    else settle()
  }

  const fail = ({ key, injectId, retries: earlierRetries }: InjectPill, code: string): void => {
    clearAckTimer(injectId)
    const retries = earlierRetries + 1
    // With three earlier failures, the fourth gives 4 > 3 and parks the message.
    const parked = PARK_CODES.includes(code) || retries > MAXIMUM_RETRIES
    track('agent_inject_failed', { code, attempt: retries, parked })
    // Without its `injectId`, the message can no longer be changed by a late answer to this
    // attempt.
    change(key, { phase: 'unsent', injectId: null, retries, parked })
    // After the turn, parking no longer matters: parked messages are combined with the others.
    if (!isTurnLive()) settle()
    else if (!parked) scheduleFlush()
  }

  /** When the turn is over and no message is on its way, combines all remaining ones into a single message. */
  const settle = (): void => {
    // A message on its way blocks the rest, because only its answer tells whether it belongs in
    // the combined message.
    if (isTurnLive() || !conversation.isIdle() || pills.value.some(({ phase }) => phase === 'sending')) return
    const unsent = pills.value.filter(isUnsent)
    const [first] = unsent
    if (!first) return
    // Empties the queue before sending, so that a further call during `sendAsAsk` finds nothing to
    // send again.
    unsent.forEach(remove)
    track('agent_inject_converted', { reason: 'turn_ended', count: unsent.length })
    const { text, images, files } = joinMessages(unsent)
    // The server may have received the message after all, and recognises it by the same id.
    conversation.sendAsAsk(text, images, files, unsent.length === 1 ? first.key : crypto.randomUUID())
  }

  const acceptPill = (pill: InjectPill, mintedId: string): void => {
    const { key } = pill
    // If the server returns no id, or our own key, there is no second id to wait for and the
    // message is simply removed.
    const hasOwnId = mintedId !== '' && mintedId !== key
    // The repetition came first, so it only needs its mark. Otherwise the message waits for it, on
    // screen during the turn and as a ghost afterwards.
    if (hasOwnId && hasMessage(mintedId)) markInjected(mintedId)
    else if (hasOwnId && isTurnLive()) return void change(key, { phase: 'delivered', mintedId })
    else if (hasOwnId) addGhost({ key, injectId: null, mintedId })
    remove(pill)
  }

  const acceptGhost = (ghost: Ghost, mintedId: string): void => {
    const isExpected = mintedId !== '' && mintedId !== ghost.key
    // The ghost now knows the server's id, so it no longer counts as in flight. An empty id, as
    // after a rejection, drops it instead.
    if (isExpected && !hasMessage(mintedId)) {
      ghosts = ghosts.map(other => (other === ghost ? { ...ghost, mintedId } : other))
      return
    }
    if (isExpected) markInjected(mintedId)
    dropGhost(ghost)
  }

  const reset = (): readonly InjectPill[] => {
    // Must be read before the list is emptied. Delivered messages are left out, because the agent
    // has them.
    const unconfirmed = pills.value.filter(({ phase }) => phase !== 'delivered')
    clearTimeout(flushTimer)
    for (const injectId of [...ackTimers.keys()]) clearAckTimer(injectId)
    ghosts = []
    pills.value = []
    return unconfirmed
  }

  return {
    pills,

    enqueue(prompt, images = [], files = []) {
      const key = crypto.randomUUID()
      // Copies the lists, so that later changes by the caller do not reach a waiting message.
      const copies = { images: [...images], files: files.map(file => ({ ...file })) }
      pills.value = [...pills.value, { ...NEW_PILL, key, prompt, ...copies }]
      track('agent_inject_queued', {
        has_images: images.length > 0,
        has_files: files.length > 0,
        queue_size: pills.value.length,
      })
      scheduleFlush()
      return key
    },

    onReady: flush,

    onTurnStarted(askId) {
      // The same turn can be announced twice, and must not release parked messages again. A call
      // without an id counts as a new turn.
      if (askId && askId === lastAskId) return
      lastAskId = askId ?? null
      if (!pills.value.some(isUnsent)) return
      pills.value = pills.value.map(pill => (pill.parked ? { ...pill, parked: false, retries: 0 } : pill))
      scheduleFlush(0)
    },

    onTurnEnded() {
      clearTimeout(flushTimer)
      // Delivered messages leave the screen with the turn, but their repetition may still come and
      // must not create a second message.
      for (const pill of pills.value.filter(({ phase }) => phase === 'delivered')) {
        addGhost({ key: pill.key, injectId: null, mintedId: pill.mintedId })
        remove(pill)
      }
      settle()
    },

    onAck({ injectId, accepted, messageId = '', code }) {
      if (!injectId) return
      clearAckTimer(injectId)
      const pill = findByInjectId(injectId)
      const ghost = ghosts.find(one => one.injectId === injectId)
      if (pill && !accepted) return fail(pill, code || 'rejected')
      if (pill) {
        track('agent_inject_succeeded', {
          code: code || 'queued',
          latency_ms: Date.now() - pill.sentAt,
          attempt: pill.retries + 1,
        })
        acceptPill(pill, messageId)
      } else if (ghost) acceptGhost(ghost, accepted ? messageId : '')
      // The answered message may have been the last one that held back the others after the end of
      // the turn.
      settle()
    },

    claimEcho(messageId, clientMessageId) {
      // A message with key k1, confirmed as s1, matches a repetition with the id s1 even if k1 is
      // missing. Before the confirmation, only k1 matches.
      const isOf = ({ key, mintedId }: Ghost): boolean =>
        key === messageId || key === clientMessageId || (mintedId !== null && mintedId === messageId)
      const pill = pills.value.find(isOf)
      const ghost = pill ? undefined : ghosts.find(isOf)
      if (pill) remove(pill)
      else if (ghost) dropGhost(ghost)
      else return false
      markInjected(messageId)
      return true
    },

    // Delivered messages count until they are repeated. A ghost counts only until the server's id
    // is known, because it can be recognised by that id afterwards.
    hasInFlight: () =>
      ghosts.some(({ mintedId }) => mintedId === null) || pills.value.some(({ phase }) => phase !== 'unsent'),

    dismiss(key) {
      const pill = pills.value.find(one => one.key === key)
      if (!pill) return
      track('agent_inject_cancelled', { via: 'dismiss' })
      // A message that was sent cannot be called back, so its ids are kept. `hide` is used instead
      // of `remove`, because the timeout must still end the wait for a confirmation.
      if (!isUnsent(pill)) addGhost({ key, injectId: pill.injectId, mintedId: pill.mintedId })
      hide(key)
    },

    takeForEdit(key) {
      const pill = pills.value.find(one => one.key === key)
      // Only the text is handed back, so a message with attachments is refused rather than losing
      // them.
      if (!pill || !isUnsent(pill) || pill.images.length + pill.files.length > 0) return null
      track('agent_inject_cancelled', { via: 'edit' })
      remove(pill)
      return pill.prompt
    },

    takeForStop() {
      const count = pills.value.length
      // The count includes delivered messages, although they are not among those returned.
      if (count > 0) track('agent_inject_cancelled', { via: 'stop', count })
      return reset()
    },

    reset,
  }
}

const NEW_PILL = {
  phase: 'unsent',
  injectId: null,
  mintedId: null,
  parked: false,
  retries: 0,
  sentAt: 0,
} as const

/**
 * Also true for parked messages, which therefore can be edited, dismissed and combined. Only
 * sending leaves them out.
 */
const isUnsent = ({ phase }: InjectPill): boolean => phase === 'unsent'

const isReady = (pill: InjectPill): boolean => isUnsent(pill) && !pill.parked
